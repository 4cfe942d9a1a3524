import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { reasoningSummaryMode, withReasoningSummary } from './reasoning-summary.ts';

const CODEX = 'openai-codex-responses';
const body = { model: 'm', reasoning: { effort: 'low', summary: 'auto' } };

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
    if (mode === undefined) delete process.env.ZIVRA_REASONING_SUMMARY;
    else process.env.ZIVRA_REASONING_SUMMARY = mode;
    assert.deepEqual(
      withReasoningSummary(payload, api, reasoningSummaryMode()),
      summary && { model: 'm', reasoning: { effort: 'low', summary } },
    );
  });
}
