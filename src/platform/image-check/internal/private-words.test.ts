import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testRedactor } from '../../../capabilities/profile/testing.ts';
import { nameInitials, privateChanges, redactLines } from './private-words.ts';

const NAME = '__PII_FULL_NAME__';

const lines: { name: string; line: string; redacted: string; changed: string[]; initials?: (string | null)[] }[] = [
  { name: 'nothing private', line: 'See you soon', redacted: 'See you soon', changed: [] },
  {
    name: 'a name of two words is one detail',
    line: 'Mara Tollin called',
    redacted: `${NAME} called`,
    changed: ['Mara Tollin'],
    initials: ['MT'],
  },
  {
    name: 'two values apart are two details',
    line: 'Mara lives in Delft',
    redacted: '__PII_FIRST_NAME__ lives in __PII_CITY__',
    changed: ['Mara', 'Delft'],
    initials: [null, null],
  },
  {
    name: 'a value inside a word takes the whole word',
    line: 'mail:mara@example.org now',
    redacted: 'mail:__PII_EMAIL__ now',
    changed: ['mail:mara@example.org'],
    initials: [null],
  },
  {
    name: 'a name of four words has no initials',
    line: 'Mara van der Tollin',
    redacted: NAME,
    changed: ['Mara van der Tollin'],
    initials: [null],
  },
  {
    name: 'only names have initials',
    line: 'in Den Haag',
    redacted: 'in __PII_CITY__',
    changed: ['Den Haag'],
    initials: [null],
  },
  {
    name: 'a word that stands twice is kept where it is not private',
    line: 'May met May Tollin',
    redacted: `May met ${NAME}`,
    changed: ['May Tollin'],
    initials: ['MT'],
  },
];
for (const { name, line, redacted, changed, initials = [] } of lines) {
  test(name, () => {
    const words = line.split(' ');
    const changes = privateChanges(words, redacted);
    assert.deepEqual(
      changes.map((change) => change.words.map((index) => words[index]).join(' ')),
      changed,
    );
    assert.deepEqual(
      changes.map((change) => nameInitials(change, words)),
      initials,
    );
  });
}

test('asks once for all lines, and line by line only when a value reached over the end of one', async () => {
  const asked: string[] = [];
  const detect = (text: string) => {
    asked.push(text);
    return text.replace('Mara\nTollin', NAME).replace('Delft', '__PII_CITY__');
  };
  assert.deepEqual(await redactLines([], detect), []);
  assert.deepEqual(await redactLines(['in', 'Delft'], detect), ['in', '__PII_CITY__']);
  assert.deepEqual(await redactLines(['Mara', 'Tollin', 'Delft'], detect), ['Mara', 'Tollin', '__PII_CITY__']);
  assert.deepEqual(asked, ['in\nDelft', 'Mara\nTollin\nDelft', 'Mara', 'Tollin', 'Delft']);
});

test('a phone number is found beside other numbers, in its line and in the next one', async () => {
  const lines = ['(415) 555-0132 12:30', '415.555.0132', '2 missed calls'];
  const redacted = await redactLines(lines, (text) => testRedactor().redact(text));
  const changed = lines.map((line, index) => privateChanges(line.split(' '), redacted[index]!).map((it) => it.words));
  assert.deepEqual(changed, [[[0, 1]], [[0]], []]);
});
