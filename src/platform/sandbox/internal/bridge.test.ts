/*
 * Runs the text of the bridge script in Node and checks what it posts to main and what it hands on
 * to the app. `startBridge` gives each test a fresh script: posted messages gather in `said` as
 * parsed objects, failures of the app's listeners in `reported`, and `tell` plays main's answers.
 * Apart from promises and one queued microtask everything runs synchronously, so a test can count
 * messages right after a step.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';

const SCRIPT = readFileSync(new URL('./bridge.page.js', import.meta.url), 'utf8');

// biome-ignore lint/suspicious/noExplicitAny: the script is plain JavaScript
type Loose = any;

/** The script with a road to main that the test plays. */
function startBridge({ isJoined = true } = {}) {
  const page: Loose = {};
  const said: Loose[] = [];
  const reported: unknown[] = [];
  let join: Loose;
  let hear: Loose;
  const shell = {
    method(owner: object, name: string) {
      // `encode` is a plain method but the `length` of typed arrays is a getter, so the function
      // may sit in either field.
      const { value, get } = Object.getOwnPropertyDescriptor(owner, name)!;
      return (self: unknown, ...values: unknown[]) => (value ?? get).apply(self, values);
    },
    expose: (name: string, api: unknown) => Object.assign(page, { [name]: api }),
    listenForPort(_channel: string, listener: Loose) {
      join = listener;
      return () => {};
    },
  };
  new Function('shell', 'reportError', SCRIPT)(shell, (error: unknown) => reported.push(error));
  const port = {
    post: (text: string) => said.push(JSON.parse(text)),
    listen(listener: Loose) {
      hear = listener;
    },
  };
  const binding = 'own';
  // Joining has to wait until the script has run, since its listener calls the function that
  // `listenForPort` returned.
  if (isJoined) join(port, { binding, initialization: {} });
  const tell = (message: object) => hear(JSON.stringify({ binding, ...message }));
  return { ...page, said, reported, tell };
}

test('a call that cannot be sent is refused at once', async () => {
  const { zivra, said, tell } = startBridge();
  // 524,288 characters of two bytes fill the 1,048,576 bytes before the rest of the message is
  // added. The refusal comes before a slot is taken, so sixteen calls still fit afterwards.
  await assert.rejects(zivra.cap.call('a', { text: 'é'.repeat(512 * 1024) }), { message: 'invalid_args' });
  const calls = Array.from({ length: 16 }, () => zivra.cap.call('a'));
  await assert.rejects(zivra.platform.call('a'), { message: 'rate_limited' });
  assert.equal(said.length, 16);
  const reply = { ok: false, code: 'denied' };
  tell({ id: said[0].id, reply, binding: 'another' });
  tell({ id: said[0].id, reply });
  assert.deepEqual(await calls[0], reply);
  zivra.cap.call('a');
  assert.equal(said.length, 17);
  await assert.rejects(startBridge({ isJoined: false }).zivra.cap.call('a'), { message: 'unavailable' });
});

test('a stream tells its values in order and acknowledges each once it was taken in', () => {
  const { zivra, said, reported, tell } = startBridge();
  const heard: unknown[] = [];
  const onEvent = (value: string) => {
    heard.push(value, said.length);
    if (value === 'first') throw new Error('of the app');
  };
  zivra.cap.watch('a', {}, onEvent, (code: string) => heard.push(code));
  const { id, watchId } = said[0];
  // This event overtakes the reply: it is acknowledged on arrival but held back until the first
  // value is told. Hence the acknowledgements run 2, 1, 3, 4, and `first` is heard when two
  // messages are out.
  tell({ event: { id: watchId, data: 'second', sequence: 2, generation: 0 } });
  tell({ id, reply: { ok: true, result: 'first', sequence: 1, generation: 0 } });
  tell({ event: { id: watchId, data: 'third', sequence: 3, generation: 0 } });
  tell({ event: { id: watchId, end: 'access' } });
  tell({ event: { id: watchId, data: 'late', sequence: 4, generation: 0 } });
  assert.deepEqual(heard, ['first', 2, 'second', 3, 'third', 3, 'access']);
  assert.deepEqual(
    said.slice(1).map(({ kind, sequence }: Loose) => [kind, sequence]),
    [2, 1, 3, 4].map((sequence) => ['ack', sequence]),
  );
  assert.equal(reported.length, 1);
});

test('a stream that is refused ends with the reason, and a closed one without a word', async () => {
  const { zivra, said, tell } = startBridge();
  const ends: string[] = [];
  const watch = (args: object = {}) => zivra.cap.watch('a', args, assert.fail, (code: string) => ends.push(code));
  watch();
  tell({ id: said[0].id, reply: { ok: false, code: 'unauthorized' } });
  // Too long to send, so nothing is posted, and the end comes in a microtask after `watch` has
  // returned.
  watch({ text: 'x'.repeat(1024 * 1024) });
  assert.deepEqual(ends, ['unauthorized']);
  await Promise.resolve();
  const stop = watch();
  stop();
  stop();
  tell({ id: said[1].id, reply: { ok: true, result: 'late' } });
  assert.deepEqual(ends, ['unauthorized', 'internal']);
  assert.deepEqual(
    said.slice(1).map(({ kind }: Loose) => kind),
    ['watch', 'unwatch'],
  );
});
