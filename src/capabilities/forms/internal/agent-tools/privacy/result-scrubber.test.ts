/*
 * Checks that private profile values in tool results turn into placeholder tokens while everything
 * around them stays as it was. A single scrubber, built from one list of values, serves a table of
 * texts with their exact expected output. The remaining tests cover the way back from tokens to
 * values, the entries used to mask pictures, and a result with nothing to hide. List and
 * expectations belong together: an added or moved value can change several rows as well as the
 * positions read from `maskEntries`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ToolResult } from '../../../../../platform/tool-base/index.ts';
import { CandidateProfile } from '../profile/candidate-profile.ts';
import { ResultScrubber, restoreHidden } from './result-scrubber.ts';

/**
 * Several values are here to be left alone: a single letter, plain answers such as `Yes`, and one
 * made only of zero-width spaces. `MARIA` repeats `Maria` in another case, and the earlier
 * attribute gives the token. `Grant`, `IN` and `Li` can also be ordinary words, so how they are
 * written or where they stand decides whether they are hidden.
 */
const scrubber = new ResultScrubber([
  { attribute: 'First Name', value: 'Maria' },
  { attribute: 'Full Name', value: 'Maria Lopez' },
  { attribute: 'Nickname', value: 'MARIA' },
  { attribute: 'Phone', value: '+1 415 555 0137' },
  { attribute: 'Email', value: 'maria+jobs@example.com' },
  { attribute: 'resumePath', value: '/home/maria/cv (1).pdf' },
  { attribute: 'LinkedIn URL', value: 'https://example.com/in/ml' },
  { attribute: 'City', value: 'İzmir' },
  { attribute: 'Site', value: 'task' },
  { attribute: 'Address', value: '12 Main St\n Berlin' },
  { attribute: 'Middle Initial', value: 'J' },
  { attribute: 'Nothing', value: '\u200b\u200b\u200b' },
  { attribute: 'Relocates', value: 'True' },
  { attribute: 'Has a car', value: 'Yes' },
  { attribute: 'Birthday', value: '1990-05-02' },
  { attribute: 'Mentor', value: 'Grant' },
  { attribute: 'State', value: 'IN' },
  { attribute: 'Nickname', value: 'Li' },
  { attribute: 'Alias', value: 'Анна' },
]);

const texts: { name: string; text: string; scrubbed: string }[] = [
  { name: 'the longest value wins', text: 'maria lopez!', scrubbed: '__PII_FULL_NAME__!' },
  { name: 'only whole words', text: 'Maria Lopezz, Mariachi', scrubbed: '__PII_FIRST_NAME__ Lopezz, Mariachi' },
  {
    name: 'characters with a meaning in patterns',
    text: '"/home/maria/cv (1).pdf"',
    scrubbed: '"__PII_RESUME_PATH__"',
  },
  {
    name: 'whole words of any script',
    text: 'странная Анна, 私はMariaです',
    scrubbed: 'странная __PII_ALIAS__, 私は__PII_FIRST_NAME__です',
  },
  { name: 'next to punctuation', text: '<MARIA+jobs@example.com>', scrubbed: '<__PII_EMAIL__>' },
  { name: 'words in a label', text: 'https://example.com/in/ml', scrubbed: '__PII_LINKED_IN_URL__' },
  { name: 'a letter that is longer in lower case', text: 'in İzmir', scrubbed: 'in __PII_CITY__' },
  { name: 'a match without a name', text: 'ta\u017fk', scrubbed: '__PII_REDACTED__' },
  { name: 'lines that a page shows as one', text: 'at 12 Main St Berlin', scrubbed: 'at __PII_ADDRESS__' },
  { name: 'a street in full', text: 'at 12 Main Street Berlin', scrubbed: 'at __PII_ADDRESS__' },
  {
    name: 'texts that markup parts',
    text: '- StaticText "Ma" [ref=e1]\n- StaticText "ria+jobs@" [ref=e2]\n  - StaticText "example.com 7" [ref=e3]',
    scrubbed: '- StaticText "__PII_EMAIL__" [ref=e1]\n- StaticText "" [ref=e2]\n  - StaticText " 7" [ref=e3]',
  },
  {
    name: 'a number that markup parts, and nothing beside a whole one',
    text: '"415 " [ref=e1]\n- StaticText "5550137", "2" [ref=e1]\n- StaticText "415 555 0137"',
    scrubbed: '"__PII_PHONE__" [ref=e1]\n- StaticText "", "2" [ref=e1]\n- StaticText "__PII_PHONE__"',
  },
  {
    name: 'values that may break across lines',
    text: 'Ma\u00adria, maria+jobs@ example.com, 415\u2011555\u20130137',
    scrubbed: '__PII_FIRST_NAME__\u00ad, __PII_EMAIL__, __PII_PHONE__',
  },
  {
    name: 'accents that are characters of their own, and marks for the direction of a text',
    text: 'I\u0307zmir, \u2066maria\u200e+jobs@example.com\u2069',
    scrubbed: '__PII_CITY__, \u2066__PII_EMAIL__\u200e\u2069',
  },
  { name: 'neither short values nor plain answers', text: 'J is true: yes', scrubbed: 'J is true: yes' },
  {
    name: 'two letters only where they are no word',
    text: 'In Gary, IN, we live in; Li, LI, li',
    scrubbed: 'In Gary, __PII_STATE__, we live in; __PII_NICKNAME__, __PII_NICKNAME__, li',
  },
  {
    name: 'a word that is a name in a mail address',
    text: 'a grant, grant@a.example',
    scrubbed: 'a grant, __PII_MENTOR__@a.example',
  },
  {
    name: 'a date in other forms',
    text: 'born 02/05/1990, 5/2/1990 or May 2, 1990, not 3 May 1990',
    scrubbed: 'born __PII_BIRTHDAY__, __PII_BIRTHDAY__ or __PII_BIRTHDAY__, not 3 May 1990',
  },
  { name: 'a number in another spelling', text: 'Call 415.555.0137 today', scrubbed: 'Call __PII_PHONE__ today' },
  {
    name: 'a number beside others, which stay',
    text: '2027-02-03 (415) 555-0137 2',
    scrubbed: '2027-02-03 __PII_PHONE__ 2',
  },
  { name: 'a number without its country code', text: '(415) 555-0137', scrubbed: '__PII_PHONE__' },
  { name: 'other numbers', text: '2019-2024, 12/05/2024, 555 0137', scrubbed: '2019-2024, 12/05/2024, 555 0137' },
];

for (const { name, text, scrubbed } of texts) {
  test(`hides ${name}`, () => {
    // The image data spells a private value on purpose: only text parts are scrubbed, and this one
    // must come through unchanged.
    const image = { type: 'image' as const, data: 'Maria', mimeType: 'image/png' };
    const result: ToolResult = { content: [{ type: 'text', text }, image], details: { kept: true } };
    // Comparing the whole result also proves that `details` and the order of the parts are kept.
    assert.deepEqual(scrubber.scrub(result), { ...result, content: [{ type: 'text', text: scrubbed }, image] });
  });
}

test('what a page shows comes back from its placeholders', () => {
  // The two notice periods lead to the same token name, so the second gets the suffix `_2` and
  // both can be told apart on the way back. `$& more` has to return literally, although `$&` in a
  // replacement string would insert the matched text.
  const profile = {
    'LinkedIn URL': 'https://example.com/in/ml',
    'Notice Period': '2 weeks',
    'Notice-Period': '3 months',
    Offer: '$& more',
    'Postal Code': '2026',
    PIN: '4821',
  };
  const shown = 'In 2026, 4821, see https://example.com/in/ml, 2 weeks, 3 months, $& more, __PII_OTHER__';
  // `2026` stays readable although it is the postal code, while the equally long `4821` is hidden.
  // `__PII_OTHER__` was in the text from the start and belongs to no attribute.
  const hidden =
    'In 2026, __PII_PIN__, see __PII_LINKED_IN_URL__, __PII_NOTICE_PERIOD__, __PII_NOTICE_PERIOD_2__, __PII_OFFER__, __PII_OTHER__';
  const { content } = ResultScrubber.fromProfile(new CandidateProfile(profile)).scrub({
    content: [{ type: 'text', text: shown }],
  });
  assert.deepEqual(content, [{ type: 'text', text: hidden }]);
  // The round trip must give back the exact text, including the unknown token, which stays as it
  // is. The profile is passed as a function rather than as a value.
  assert.equal(
    restoreHidden(hidden, () => profile),
    shown,
  );
});

test('pictures hide the same values', () => {
  const entries = scrubber.maskEntries();
  // A two-letter value lists the spellings that count, here `LI` and `Li`. Plain `li` is not among
  // them, in line with the table above, where it stays visible.
  assert.deepEqual(entries.at(-2), { value: 'li', token: '__PII_NICKNAME__', spellings: ['LI', 'Li'] });
  // Values are in lower case, and `MARIA` has no entry of its own after `maria`. The digit
  // variants are the whole number and the same number without its first one, two or three digits,
  // 11 down to 8 digits long. So `(415) 555-0137` matches the second variant, while `555 0137`
  // with its 7 digits matches none.
  assert.deepEqual(entries.slice(0, 3), [
    { value: 'maria', token: '__PII_FIRST_NAME__' },
    { value: 'maria lopez', token: '__PII_FULL_NAME__' },
    {
      value: '+1 415 555 0137',
      token: '__PII_PHONE__',
      digitVariants: ['14155550137', '4155550137', '155550137', '55550137'],
    },
  ]);
});

test('without anything to hide a result stays the same', () => {
  const result: ToolResult = { content: [{ type: 'text', text: 'J' }] };
  // `J` is too short to hide, so this scrubber has nothing to look for. The strict `equal`
  // compares identity: the very same object must come back, not a copy.
  assert.equal(new ResultScrubber([{ attribute: 'Middle Initial', value: 'J' }]).scrub(result), result);
});
