/*
 * Checks which summary a request body ends up asking for, and what happens once the provider
 * refuses summaries. The table sends each mode through the environment variable into the rewriting
 * function, and the last test runs two requests of one `ReasoningSummaries` against a fake
 * provider that records the bodies.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { AssistantMessageEvent, SimpleStreamOptions } from '@earendil-works/pi-ai';
import { ReasoningSummaries, reasoningSummaryMode, withReasoningSummary } from './reasoning-summary.ts';

const CODEX = 'openai-codex-responses';
const body = { model: 'm', reasoning: { effort: 'low', summary: 'auto' } };

/**
 * A row without `summary` expects `undefined`, which means that the body is not replaced.
 */
const cases: { name: string; mode?: string; api?: string; payload?: unknown; summary?: string }[] = [
  { name: 'a detailed summary unless told otherwise', summary: 'detailed' },
  { name: 'a concise one', mode: 'concise', summary: 'concise' },
  { name: 'an unknown mode counts as none', mode: 'long', summary: 'detailed' },
  { name: "the library's own choice", mode: 'auto' },
  { name: 'another API', api: 'openai-responses' },
  { name: 'a model that does not reason', payload: { model: 'm' } },
  { name: 'a reasoning field that is no object', payload: { reasoning: [] } },
  { name: 'a body that is no object', payload: 'text' },
];

after(() => {
  delete process.env.ZIVRA_REASONING_SUMMARY;
});

for (const { name, mode, api = CODEX, payload = body, summary } of cases) {
  test(name, () => {
    // Assigning `undefined` would store the text "undefined" in the environment, so the variable
    // has to be deleted.
    if (mode === undefined) delete process.env.ZIVRA_REASONING_SUMMARY;
    else process.env.ZIVRA_REASONING_SUMMARY = mode;
    assert.deepEqual(
      withReasoningSummary(payload, api, reasoningSummaryMode()),
      summary && { model: 'm', reasoning: { effort: 'low', summary } },
    );
  });
}

test('asks an organisation that may have no summaries again without one, and for none from then on', async () => {
  const requests: unknown[] = [];
  async function* send({ onPayload }: SimpleStreamOptions): AsyncGenerator<AssistantMessageEvent> {
    // The first attempt has no `onPayload` and so sends the body as it is; only the repeated one
    // brings a hook that takes the summary out.
    const sent = ((await onPayload?.(body, {} as never)) ?? body) as typeof body;
    requests.push(sent.reasoning);
    const errorMessage = 'Your organization must be verified to generate reasoning summaries.';
    if (sent.reasoning.summary) yield { type: 'error', reason: 'error', error: { errorMessage } as never };
    else yield { type: 'done', reason: 'stop', message: {} as never };
  }
  const summaries = new ReasoningSummaries();
  // The first round sends twice, the second once, since the same instance remembers the refusal:
  // three bodies.
  for (let request = 0; request < 2; request++) {
    for await (const { type } of summaries.send({}, send)) assert.equal(type, 'done');
  }
  assert.deepEqual(requests, [body.reasoning, { effort: 'low' }, { effort: 'low' }]);
});
