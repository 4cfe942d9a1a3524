/*
 * Runs both report tools through their `execute`, with no harness around them. One test expects a
 * sound report back as its own JSON text. The table below makes one test per row, each expecting
 * the call to be rejected with an exact message.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reportTools } from './report-tools.ts';

/**
 * Written out again, not imported, so a new wording in the tools has to be made here too.
 */
const PLAN = 'Enter a bounded plan with a title and state for each step.';
const SOURCES = 'Enter bounded answer phrases, page quotes and safe source URLs.';

function report(name: string, args: unknown, appId = 'chat') {
  const { tool } = reportTools.find((it) => it.tool.name === name)!;
  return tool.execute('call', args, () => {}, { appId }, undefined, { abortSignal: undefined });
}

/**
 * Sound as they stand. Most rows below spoil one field of a copy, so that the refusal can be put
 * down to that field.
 */
const step = { step: 'Read the page', status: 'pending' };
const source = { answer: 'It costs 40', sourceUrl: 'https://shop.example/chair', quote: 'Price: 40' };

test('a sound report is recorded as it was sent', async () => {
  // An empty list of citations is sound, while an empty plan is refused below.
  for (const [name, args] of [
    ['update_plan', { explanation: 'Two ways', plan: [step, { ...step, status: 'in_progress' }] }],
    ['cite_sources', { citations: [source] }],
    ['cite_sources', { citations: [] }],
  ] as const) {
    assert.deepEqual((await report(name, args)).content, [{ type: 'text', text: JSON.stringify(args) }]);
  }
});

// Rows without an `appId` leave it undefined, so `report` falls back to 'chat'. The row for
// another app sends a sound plan, so only the app can be the reason.
for (const { what, name, args, refusal, appId } of [
  { what: 'no step', name: 'update_plan', args: { plan: [] }, refusal: PLAN },
  { what: '21 steps', name: 'update_plan', args: { plan: Array(21).fill(step) }, refusal: PLAN },
  { what: 'a step of blanks', name: 'update_plan', args: { plan: [{ ...step, step: ' \n' }] }, refusal: PLAN },
  { what: 'an unknown state', name: 'update_plan', args: { plan: [{ ...step, status: 'done' }] }, refusal: PLAN },
  {
    what: 'a quote of blanks',
    name: 'cite_sources',
    args: { citations: [{ ...source, quote: '   ' }] },
    refusal: SOURCES,
  },
  {
    what: 'a private value in an address',
    name: 'cite_sources',
    args: { citations: [{ ...source, sourceUrl: 'https://a.example/__PII_EMAIL__' }] },
    refusal: SOURCES,
  },
  {
    what: 'a login in an address',
    name: 'cite_sources',
    args: { citations: [{ ...source, sourceUrl: 'https://me@a.example/' }] },
    refusal: SOURCES,
  },
  {
    what: 'another app',
    name: 'update_plan',
    args: { plan: [step] },
    refusal: 'This tool is for Chat only.',
    appId: 'notes',
  },
]) {
  test(`${name} refuses ${what}`, () => assert.rejects(report(name, args, appId), { message: refusal }));
}
