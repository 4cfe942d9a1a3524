/*
 * Checks which arguments of a call are named to the user, and where a long text is cut.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { beginningOf, requestTexts } from './request-texts.ts';

test('a request names what it is about in words, without what only guards the call', () => {
  // The last three names must yield no label, while the empty `content` must still yield one.
  const args = ['path', 'url', 'fieldLabel', 'field_type', 'requestKey', 'expectedRevision', 'expected_version'];
  const texts = requestTexts([...args.map((name) => ({ name, text: 'x' })), { name: 'content', text: '' }]);
  assert.deepEqual(
    texts.map(({ label }) => label),
    ['Path', 'Address', 'Field label', 'Field type', 'Content'],
  );
});

test('a request says which private details it hides', () => {
  // Three placeholders make two kinds: city and zip both count as "Address", which is named once.
  const url = { name: 'url', text: 'https://a.example/__PII_CITY__?tel=__PII_PHONE__&zip=__PII_ZIP__' };
  assert.deepEqual(requestTexts([url]), [
    { label: 'Private details', text: 'Address, Phone' },
    { label: 'Address', text: url.text },
  ]);
});

const LINES = 'a\nb\nc\nd\ne\nf';
/**
 * In the last case the cut at 400 would leave five characters of the placeholder after 395 of "x",
 * so these go as well. In the first, the final line break doesn't count as hidden text.
 */
const cases: { name: string; text: string; beginning: string | null }[] = [
  { name: 'six lines are short', text: `${LINES}\n`, beginning: null },
  { name: 'the seventh line waits', text: `${LINES}\ng`, beginning: `${LINES}…` },
  { name: 'empty lines hide nothing', text: '\n \n\n\n\n\n\nx', beginning: 'x…' },
  { name: 'a long line is cut', text: 'x'.repeat(401), beginning: `${'x'.repeat(400)}…` },
  { name: 'a placeholder is not cut', text: `${'x'.repeat(395)}__PII_NAME__`, beginning: `${'x'.repeat(395)}…` },
];
for (const { name, text, beginning } of cases) test(name, () => assert.equal(beginningOf(text), beginning));
