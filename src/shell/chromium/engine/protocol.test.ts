/*
 * Drives a PipeProtocol over two in-memory streams, with the test playing the engine. Commands are
 * sent first, so they hold the ids 1, 2, 3 in order, and the answers written afterwards name those
 * ids by hand. Events without a session gather in `heard`, in order of arrival.
 */
import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { PipeProtocol, ProtocolError } from './protocol.ts';

/**
 * Counted in bytes for one message, without its closing zero.
 */
const LIMIT = 200;

/** The engine's side of the pipe in the test's hands. */
function openPipe() {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const protocol = new PipeProtocol(input, output, LIMIT);
  const heard: unknown[] = [];
  protocol.listen(undefined, ({ method, params }) => void heard.push([method, params]));
  return { input, protocol, heard, say: (...texts: string[]) => input.write(texts.map((it) => `${it}\0`).join('')) };
}

test('messages are read however the pipe cuts them', async () => {
  const { input, protocol, heard } = openPipe();
  const answer = protocol.relay('A.b');
  const bytes = Buffer.from('{"method":"x","params":"é"}\0{"id":1,"result":"ü"}\0{"method":"y"}\0');
  // Byte by byte, the two bytes of "é" also arrive apart, so text may be decoded only once its
  // message is whole.
  for (const byte of bytes) input.write(Buffer.of(byte));
  assert.equal(await answer, 'ü');
  assert.deepEqual(heard, [
    ['x', 'é'],
    ['y', undefined],
  ]);
});

test('a message that cannot be read stops no other, and a command does not wait for such an answer', async () => {
  const { protocol, heard, say } = openPipe();
  const [broken, long, refused] = [protocol.relay('A.a'), protocol.relay('A.b'), protocol.relay('A.c')];
  // The first text names no id and settles nobody. The second breaks off after its id, which is
  // enough to reject command 1. The third has 220 bytes, 20 over the limit, and is known by its
  // kept beginning.
  say(
    'no JSON',
    '{"id":1,"resu',
    `{"id":2,"result":"${'x'.repeat(LIMIT)}"}`,
    '{"id":3,"error":{"message":"no","code":7}}',
  );
  say('{"method":"x"}');
  await Promise.all([
    assert.rejects(broken, /A\.a: its answer cannot be read/),
    assert.rejects(long, /A\.b: its answer cannot be read/),
    assert.rejects(refused, new ProtocolError('A.c', 'no', 7)),
  ]);
  assert.equal(heard.length, 1);
});

test('an answer comes as text to who asks for that, unless it is a refusal', async () => {
  const { protocol, say } = openPipe();
  const [long, refused] = [protocol.relay('A.a', {}, 'page', true), protocol.relay('A.b', {}, 'page', true)];
  say('{"method":"x"}');
  say('{"id":1,"result":{"error":"é"},"sessionId":"page"}');
  say('{"id":2,"error":{"message":"no","code":7},"sessionId":"page"}');
  // The pieces hold the whole message, envelope included, hence `.result` after parsing. An
  // "error" inside the result does not make it a refusal.
  const text = (await long).text as Uint8Array[];
  assert.deepEqual(JSON.parse(Buffer.concat(text).toString()).result, { error: 'é' });
  await assert.rejects(refused, new ProtocolError('A.b', 'no', 7));
});

test('whoever waits for a page or an engine that is gone is told', async () => {
  const { input, protocol, say } = openPipe();
  const told: string[] = [];
  protocol.onClose(() => told.push('before'));
  protocol.onClose(() => told.push('never'))();
  const [ofPage, ofEngine] = [protocol.relay('A.a', {}, 'page'), protocol.relay('A.b')];
  // Only commands of that session fail here; the other one waits until the input ends.
  say('{"method":"Target.detachedFromTarget","params":{"sessionId":"page"}}');
  await assert.rejects(ofPage, /the page is gone/);
  input.end();
  await assert.rejects(ofEngine, /the engine is gone/);
  await new Promise<void>((resolve) => protocol.onClose(resolve));
  assert.deepEqual(told, ['before']);
  await assert.rejects(protocol.relay('A.c'), /the engine is gone/);
});
