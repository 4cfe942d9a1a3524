/*
 * Checks the text that a message is put together into, the rule that a chip replaces the one with
 * its key, and how profile values become rows.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProfileField } from '../../../src/shared/sdk/index.ts';
import { profileDetailRows } from './profile-details.ts';
import { addChip, composeMessage, type SourceChip } from './source-chips.ts';

const tabs = (...titles: string[]): SourceChip => ({
  kind: 'tabs',
  tabs: titles.map((title) => ({ id: title, title, detail: 'Record' })),
});

test('a message is its text, then a line for each chip and each file', () => {
  const profile: SourceChip = { kind: 'profile', fields: [{ id: '1', label: 'Email', hidden: true }] };
  // The name and the path differ on purpose: the line must use "a_b.txt", the last part of the
  // path.
  const file = { name: 'a%b.txt', path: '/references/attachments/1/a_b.txt' };
  assert.equal(
    composeMessage('  Hello \n', [tabs('A', 'B'), profile], [file]),
    [
      'Hello',
      'Use these workspace tabs: A (Record); B (Record)',
      'Use these saved profile details: Email.',
      'Attached file: a_b.txt at /references/attachments/1/a_b.txt',
    ].join('\n'),
  );
  // Blank text is trimmed to nothing and dropped, so no empty line comes first.
  assert.equal(composeMessage(' ', [{ kind: 'web' }], []), 'Search the web for this request.');
});

test('a chip takes the place of its kind, and each mini app has its own', () => {
  const app = (id: string): SourceChip => ({ kind: 'app', id, name: id });
  const chips = [tabs('A'), app('x'), app('y'), tabs('B')].reduce(addChip, []);
  // The second tabs chip stands where the first one was, not at the end.
  assert.deepEqual(chips, [tabs('B'), app('x'), app('y')]);
});

test('the filled details of a profile, in its order', () => {
  const values = [
    '  Ada ',
    false,
    [],
    [1, 2],
    { countryCode: '+44', number: ' ' },
    { countryCode: '+44', number: '20 7946' },
    { city: 'London', state: '', country: 'UK' },
    null,
  ];
  // The falling sortOrder turns the list round, so the rows are expected from last to first. Null,
  // the phone with a blank number and the empty list drop out, which leaves 5 of 8.
  const fields = values.map(
    (value, index) => ({ id: `${index}`, label: '', value, sortOrder: -index }) as ProfileField,
  );
  assert.deepEqual(
    profileDetailRows(fields).map(({ value }) => value),
    ['London, UK', '+44 20 7946', '2 entries', 'No', 'Ada'],
  );
});
