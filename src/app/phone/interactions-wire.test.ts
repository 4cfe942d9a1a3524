import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shorten } from './fit.ts';
import { wholeOption } from './interactions-wire.ts';

const PATH = `/home/ada/${'folder/'.repeat(100)}`;

test('an answer is the option that it was shown for, and no guess', () => {
  const options = [`${PATH}a`, `${'b'.repeat(90)}`, 'c…'];
  const cases: [answer: string, whole: string][] = [
    [shorten(options[0]!, 125), options[0]!],
    ['c…', 'c…'],
    ['…', '…'], // written by hand
    ['b', 'b'],
  ];
  for (const [answer, whole] of cases) assert.equal(wholeOption(options, answer), whole);
  const alike = [`${PATH}a`, `${PATH}b`];
  assert.throws(() => wholeOption(alike, shorten(PATH, 60)), { userMessage: 'Answer this question on Desktop.' });
});
