/*
 * Checks the texts of interactions in both directions: how a pending call is described to the
 * phone, and how a shortened option that comes back is matched to the whole one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shorten } from './fit.ts';
import { interactionsWire, wholeOption } from './interactions-wire.ts';

/**
 * 710 characters long, so paths that differ only after it look the same once shortened to 500 or
 * fewer.
 */
const PATH = `/home/ada/${'folder/'.repeat(100)}`;

test('the phone tells what a call would change, and where first', () => {
  const view = {
    ...({ id: 'a', execution: { kind: 'harness', runId: 'r' }, appId: 'chat', runId: 'r', kind: 'approval' } as const),
    ...{ title: 'Change files', summary: 'Allow this?', connection: 'Files', options: [], pii: false },
    ...{ createdAt: 1, expiresAt: 2 },
  };
  const args = [
    { name: 'requestKey', text: 'k' },
    { name: 'content', text: 'x'.repeat(5_000) },
    { name: 'path', text: '/references/a.md' },
  ];
  // The path came last but is shown first, and the request key gets no line. The content is cut to
  // 299 characters and an ellipsis, 300 together. The view without a call keeps its summary as it
  // is.
  const { interactions } = interactionsWire([{ ...view, call: { name: 'fs_write', args } }, view]);
  assert.deepEqual(
    interactions.map(({ summary }) => summary),
    [`Allow this?\nPath: /references/a.md\nContent: ${'x'.repeat(299)}…`, 'Allow this?'],
  );
});

test('an answer is the option that it was shown for, and no guess', () => {
  const options = [`${PATH}a`, `${'b'.repeat(90)}`, 'c…'];
  const cases: [answer: string, whole: string][] = [
    [shorten(options[0]!, 125), options[0]!],
    ['c…', 'c…'],
    ['…', '…'], // written by hand
    ['b', 'b'],
  ];
  for (const [answer, whole] of cases) assert.equal(wholeOption(options, answer), whole);
  // Both options shorten to the same text at 60 characters, so two are meant and neither may be
  // chosen.
  const alike = [`${PATH}a`, `${PATH}b`];
  assert.throws(() => wholeOption(alike, shorten(PATH, 60)), { userMessage: 'Answer this question on Desktop.' });
});
