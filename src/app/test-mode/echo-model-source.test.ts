/*
 * Tests the echo source mostly through ask, which wraps it around a scripted model, streams a
 * conversation and gathers the event types and the final message. A table covers the text of the
 * reply, and further tests cover a stop, a failure and a thinking part. The last test skips ask
 * and sends a message through the whole harness in a temporary folder.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Context } from '@earendil-works/pi-ai';
import { scriptedModel } from '../../capabilities/harness/testing.ts';
import { formatModelRef } from '../../shared/models/model-ref.ts';
import { hasEnded, openExecution, until } from '../agents/testing-execution.ts';
import { TEST_APP } from '../agents/testing-harness.ts';
import { createEchoModelSource, type EchoKnobs } from './echo-model-source.ts';

const image = { type: 'image', data: '', mimeType: 'image/png' } as const;
const text = (value: string) => ({ type: 'text', text: value }) as const;
type Content = Extract<Context['messages'][number], { role: 'user' }>['content'];

/**
 * Answers at once unless the knobs say otherwise. It also asserts that the inner model got no
 * request, so each test that calls it proves that the echo stays offline.
 */
async function ask(contents: Content[], knobs: Partial<EchoKnobs> = {}, signal?: AbortSignal) {
  const model = scriptedModel();
  const source = createEchoModelSource(
    { resolve: async () => model, workloadModels: async () => [] },
    { delayMs: 0, fail: false, ...knobs },
  );
  const selection = await source.resolve({ connection: model.connection, modelId: model.modelId });
  const messages = contents.map((content) => ({ role: 'user', content, timestamp: 0 }) as const);
  const stream = selection.models.streamSimple(selection.model, { messages }, signal && { signal });
  const events: string[] = [];
  for await (const { type } of stream) events.push(type);
  const { content, stopReason, errorMessage } = await stream.result();
  assert.equal(model.requests(), 0);
  return { events, content, stopReason, errorMessage };
}

/**
 * Text parts are joined with nothing between them, so "a", an image and "b" give "ab". Only the
 * last user message counts, which is why an earlier image leaves no trace in "Echo: now".
 */
const replies: { name: string; contents: Content[]; reply: string }[] = [
  { name: 'a text', contents: ['first', 'hello'], reply: 'Echo: hello' },
  { name: 'one image', contents: [[text('a'), image, text('b')]], reply: 'Echo: ab [1 image]' },
  { name: 'two images', contents: [[text('hello'), image, image]], reply: 'Echo: hello [2 images]' },
  { name: 'images of an earlier message', contents: [[image], [text('now')]], reply: 'Echo: now' },
  { name: 'no message', contents: [], reply: 'Echo: ' },
];

for (const { name, contents, reply } of replies) {
  test(`the echo of ${name}`, async () => {
    const { events, content, stopReason } = await ask(contents);
    assert.deepEqual(
      { events, content, stopReason },
      { events: ['start', 'done'], content: [text(reply)], stopReason: 'stop' },
    );
  });
}

test('a stop cuts the wait short and leaves the first half of the reply', async () => {
  const stop = new AbortController();
  // The wait of 2 ** 30 ms is about twelve days, so this test can end only if the abort interrupts
  // it.
  const stopped = ask(['abc'], { delayMs: 2 ** 30 }, stop.signal);
  setImmediate(() => stop.abort());
  // The second call has a signal that is aborted from the start and no delay, so it skips the wait
  // and still has to stop. "Echo: abc" has 9 characters, and half of that rounded up is 5, which
  // leaves "Echo:".
  for (const answer of [await stopped, await ask(['abc'], {}, AbortSignal.abort())]) {
    assert.deepEqual(
      [answer.events, answer.content, answer.stopReason],
      [['start', 'error'], [text('Echo:')], 'aborted'],
    );
  }
});

// A failure arrives as an error event and a final message without content, not as an exception.
// The thinking part comes before the text.
test('a provider can fail, and a model can think', async () => {
  const failed = await ask(['hello'], { fail: true });
  assert.deepEqual(failed, {
    events: ['start', 'error'],
    content: [],
    stopReason: 'error',
    errorMessage: 'Test chat service unavailable',
  });
  const { content } = await ask(['hello'], { thinking: true });
  assert.deepEqual(content, [{ type: 'thinking', thinking: 'Considering the request.' }, text('Echo: hello')]);
});

test('a run through the whole harness ends with the echo of its message', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'zivra-echo-'));
  const model = scriptedModel();
  const inner = { resolve: async () => model, workloadModels: async () => [] };
  const { resolve } = createEchoModelSource(inner, { delayMs: 1, fail: false, thinking: true });
  // The block disposes of the execution at its closing brace, before the folder that it works in
  // is removed.
  {
    await using opened = await openExecution(userData, model, {}, resolve);
    const request = { profile: 'main', model: formatModelRef(model), message: 'hello', requestKey: randomUUID() };
    const { runId } = await opened.service.start(TEST_APP.id, request);
    const { state, output } = await until(opened, runId, hasEnded);
    // The model also thinks in this run, yet the output holds only the text of the reply.
    assert.deepEqual({ state, output }, { state: 'completed', output: 'Echo: hello' });
  }
  rmSync(userData, { recursive: true });
});
