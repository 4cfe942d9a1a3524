/*
 * Checks how placeholders in texts are counted and named, and that a text which is still growing
 * shows no broken one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { countHiddenDetails, hiddenDetailCounts, withoutCutPlaceholder } from './hidden-details.ts';

/**
 * Hidden is the number of different placeholders, and counts splits them by label. The two can
 * differ: a value hidden for good adds to hidden but has no label. A suffix such as _2 or _a1f is
 * dropped before naming, so EMAIL and EMAIL_2 give Email 2. CAPACITY ends in the letters CITY but
 * is no address.
 */
const cases: { name: string; texts: string[]; hidden: number; counts: Record<string, number> }[] = [
  {
    name: 'the same value counts once, in whichever text it stands',
    texts: ['__PII_EMAIL__ and __PII_HOME_CITY__', 'again __PII_EMAIL__'],
    hidden: 2,
    counts: { Email: 1, Address: 1 },
  },
  {
    name: 'a value that was hidden for good has no kind',
    texts: ['__PII_REDACTED__ __PII_EMAIL__'],
    hidden: 2,
    counts: { Email: 1 },
  },
  {
    name: 'a numbered value is of the same kind as the first',
    texts: ['__PII_EMAIL__ __PII_EMAIL_2__ __PII_PHONE_a1f__'],
    hidden: 3,
    counts: { Email: 2, Phone: 1 },
  },
  {
    name: 'only a whole name is a name',
    texts: ['__PII_FIRST_NAME__ __PII_SCHOOL_NAME__'],
    hidden: 2,
    counts: { Name: 1, 'School name': 1 },
  },
  { name: 'a part must be a whole word', texts: ['__PII_CAPACITY__'], hidden: 1, counts: { Capacity: 1 } },
  {
    name: 'values that follow each other closely are apart',
    texts: ['__PII_EMAIL__to__PII_CITY__'],
    hidden: 2,
    counts: { Email: 1, Address: 1 },
  },
  { name: 'a label without Latin letters says nothing', texts: ['__PII___'], hidden: 1, counts: {} },
  { name: 'a text without placeholders hides nothing', texts: ['__PII__', 'PII_EMAIL'], hidden: 0, counts: {} },
];

for (const { name, texts, hidden, counts } of cases) {
  test(name, () => {
    assert.equal(countHiddenDetails(texts), hidden);
    // Turned into an object, so the order of the labels is not checked here.
    assert.deepEqual(Object.fromEntries(hiddenDetailCounts(texts).map(({ label, count }) => [label, count])), counts);
  });
}

test('a growing text never shows a piece of a placeholder', () => {
  const text = 'To __PII_CITY__';
  // Cuts the text after each character, as if it arrived piece by piece.
  const shown = Array.from(text, (_, index) => withoutCutPlaceholder(text.slice(0, index + 1)));
  // From "To __P" to "To __PII_CITY_" each step falls back to "To ", which the set already holds;
  // the last character brings the whole text.
  assert.deepEqual([...new Set(shown)], ['T', 'To', 'To ', 'To _', 'To __', text]);
  assert.equal(withoutCutPlaceholder(`${text} __init__`), `${text} __init__`);
});
