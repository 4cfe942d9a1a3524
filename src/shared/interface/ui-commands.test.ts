/*
 * Checks which settings `checkUiSetting` accepts, and the exact text with which it refuses the
 * others.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { checkUiSetting } from './ui-commands.ts';

test('an agent changes only the settings it may, to values they have', () => {
  // Needs no assertion: a refusal would throw and fail the test.
  checkUiSetting('theme', 'dark');
  checkUiSetting('keep_awake', false);
});

const refused: { key: unknown; value: unknown; message: string }[] = [
  { key: 'language', value: 'de', message: "Zivra cannot change 'language'" },
  { key: '__proto__', value: {}, message: "Zivra cannot change '__proto__'" },
  { key: undefined, value: 'dark', message: "Zivra cannot change 'undefined'" },
  { key: 'theme', value: 'blue', message: 'The theme is one of: light, dark, system' },
  { key: 'keep_awake', value: 'true', message: 'Keep awake is true or false' },
];

for (const { key, value, message } of refused) {
  // With an `Error` object, `assert.throws` compares the message and the name, so a changed
  // wording fails here.
  test(`${key} = ${value} is refused`, () => assert.throws(() => checkUiSetting(key, value), new Error(message)));
}
