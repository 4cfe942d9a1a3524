/*
 * Checks the chat schemas for plans, citations, search results and file sending against a table of
 * values. The constants at the top are valid samples, and the rows spread or repeat them. A bad
 * value built from a sample breaks the shape in one place, so its refusal points to the rule that
 * the row is named after. The loop at the end makes one test of each row.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { TSchema } from 'typebox';
import { matchesSchema } from '../sdk/index.ts';
import { chatCitationsSchema } from './citations.ts';
import { fileRetryArgs, fileSendArgs, fileSendView, fileWatchResult } from './file-send.ts';
import { chatPlanSchema } from './plan.ts';
import { webSearchResultSchema } from './search.ts';

/**
 * Holds letters on purpose: the upper-case form that a row below expects to be refused would
 * otherwise be the same text.
 */
const uuid = '0b9c1c3e-7f4a-4d1e-9a55-2f6f0f6f1a2b';
/**
 * 64 hexadecimal digits, the length of a SHA-256 in hex, so one text serves as phone id and as the
 * receipt's `sha256`. `slice(1)` leaves 63, which is refused.
 */
const phone = 'ab'.repeat(32);

const step = { step: 'Read', status: 'pending' };
const citation = { answer: '$5', sourceUrl: 'https://a', quote: '$5' };
/**
 * Empty texts are valid here, as the search schema sets their lower bound to 0. A plan's step
 * needs at least 1.
 */
const hit = { title: '', url: '', snippet: '' };
const search = { provider: 'Bing', query: '', state: 'ok', searchUrl: '', checkedAt: '', results: [hit] };
const send = { path: '/a', expectedRevision: '1', requestKey: uuid };
const receipt = { id: uuid, size: 1, sha256: phone, state: 'queued', createdAt: 1, receivedAt: null };
const view = {
  id: uuid,
  conversationId: uuid,
  messageId: uuid,
  callId: 'call',
  name: 'a.pdf',
  state: 'queued',
  problem: null,
  target: 'iPhone',
  phones: [{ id: phone, label: 'iPhone' }],
  receipt,
};

const cases: { name: string; schema: TSchema; good: unknown[]; bad: unknown[] }[] = [
  {
    name: 'a plan has 1 to 20 steps',
    schema: chatPlanSchema,
    good: [{ plan: [step] }, { explanation: '', plan: Array(20).fill(step) }],
    bad: [
      { plan: [] },
      { plan: Array(21).fill(step) },
      { plan: [{ ...step, status: 'done' }] },
      { plan: [step], a: 1 },
    ],
  },
  {
    name: 'at most 8 citations',
    schema: chatCitationsSchema,
    good: [{ citations: [] }, { citations: Array(8).fill(citation) }],
    bad: [{}, { citations: Array(9).fill(citation) }],
  },
  {
    name: 'a quote has 2 to 500 code units',
    schema: chatCitationsSchema,
    good: ['5%', '\u{1f44d}', '\u{1f44d}'.repeat(250)].map((quote) => ({ citations: [{ ...citation, quote }] })),
    bad: ['5', '\u{1f44d}'.repeat(251)].map((quote) => ({ citations: [{ ...citation, quote }] })),
  },
  {
    name: 'search results come from Bing, 10 at most',
    schema: webSearchResultSchema,
    good: [search, { ...search, issues: ['late'], results: Array(10).fill(hit) }],
    bad: [
      { ...search, provider: 'bing' },
      { ...search, results: Array(11).fill(hit) },
      { ...search, results: [{ ...hit, rank: 1 }] },
    ],
  },
  {
    name: 'a file is sent by revision and request key, to one phone or an open one',
    schema: fileSendArgs,
    good: [send, { ...send, phoneId: null }, { ...send, phoneId: phone }],
    bad: [
      { ...send, requestKey: uuid.toUpperCase() },
      { ...send, phoneId: phone.slice(1) },
      { ...send, bytes: 1 },
    ],
  },
  {
    name: 'a file request shows its state, its problem and a short receipt',
    schema: fileSendView,
    good: [view, { ...view, state: 'failed', problem: 'choose_phone', target: null, phones: [], receipt: null }],
    bad: [
      { ...view, problem: 'lost' },
      { ...view, receipt: { ...receipt, name: 'a.pdf' } },
      { ...view, phones: Array(33).fill(view.phones[0]) },
    ],
  },
  { name: 'a watched request may be gone', schema: fileWatchResult, good: [{ file: null }, { file: view }], bad: [{}] },
  {
    name: 'a retry names its request',
    schema: fileRetryArgs,
    good: [{ conversationId: uuid, requestId: uuid }],
    bad: [{ conversationId: uuid }, { conversationId: uuid, requestId: uuid, phoneId: '' }],
  },
];

for (const { name, schema, good, bad } of cases) {
  test(name, () => {
    // Filtering before comparing makes a failure list the values that were wrongly refused, all at
    // once.
    assert.deepEqual(
      good.filter((value) => !matchesSchema(schema, value)),
      [],
    );
    // The reverse: what is left here was wrongly accepted. It runs only if the good values passed.
    assert.deepEqual(
      bad.filter((value) => matchesSchema(schema, value)),
      [],
    );
  });
}
