/*
 * Checks how runScript retries, with a real PipeProtocol on two in-memory streams and prepared
 * answers in place of an engine.
 */
import assert from 'node:assert/strict';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { PipeProtocol, sessionSender } from '../engine/protocol.ts';
import { runScript } from './script.ts';

test('a script whose document is left before it runs is run in the next one, and any other refusal is told', async () => {
  const [input, output] = [new PassThrough(), new PassThrough()];
  const send = sessionSender(new PipeProtocol(input, output), 'page');
  // Used up in order, one for each command. The first run takes four: a world, a refusal because
  // that world is gone, a new world and the value. The second takes the last two and stops, as its
  // error is no DocumentGoneError.
  const answers = [
    { result: { executionContextId: 1 } },
    { error: { code: -32000, message: 'Cannot find context with specified id' } },
    { result: { executionContextId: 2 } },
    { result: { result: { value: 'next' } } },
    { result: { executionContextId: 2 } },
    { error: { code: -32000, message: 'Target crashed' } },
  ];
  // Each message ends in a null character, which is cut off before parsing.
  output.on('data', (command) => {
    const { id } = JSON.parse(String(command).slice(0, -1));
    input.write(`${JSON.stringify({ id, ...answers.shift() })}\0`);
  });
  const run = () => runScript(send, 'frame', 'document.title', { userGesture: false });
  assert.equal(await run(), 'next');
  await assert.rejects(run(), /Target crashed/);
});
