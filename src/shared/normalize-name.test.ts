/*
 * Checks the folding of names with rows of spellings and the one text that a row's spellings must
 * all give, and then with one huge name under a time limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeName } from './normalize-name.ts';

/**
 * In the longest spelling, no-break spaces and the line break count as white space, so it becomes
 * "FULL name * :＊∗" before the end is cut to "FULL name".
 */
const cases: { folded: string; names: string[] }[] = [
  {
    folded: 'full name',
    names: ['Full name', 'Full name ✱', 'Full name *', 'Full name:', ' FULL\u00a0\n name\u00a0* :＊∗'],
  },
  { folded: 'self identify', names: ['Self-Identify', 'self identify', 'Self-identify-'] },
  { folded: 'name (required)', names: ['Name (required)'] },
  { folded: '✱ name', names: ['✱ Name'] },
  { folded: 'name：', names: ['Name：'] },
  { folded: 'a–b', names: ['A–B'] },
  { folded: 'école', names: ['ÉCOLE'] },
  { folded: 'straße', names: ['Straße'] },
  { folded: 'οδος', names: ['ΟΔΟΣ'] },
  { folded: '', names: ['*', '', ' - '] },
];

for (const { folded, names } of cases) {
  test(`names that fold to ${JSON.stringify(folded)}`, () => {
    for (const name of names) assert.equal(normalizeName(name), folded);
  });
}

test('a long run of marks inside a name costs no more than its length', { timeout: 2000 }, () => {
  // The x is no mark, so nothing may be cut.
  const name = `${'*'.repeat(1_000_000)}x`;
  assert.equal(normalizeName(name), name);
});
