/*
 * Tries isEmailAddress at the edges of its lengths and on misplaced characters, one test for each
 * row of the table.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isEmailAddress } from './zivra-account-contracts.ts';

/**
 * 191 characters: the @, 187 letters and `.co`. With 63 before it an address has 254, the most
 * allowed; with 64 it has 255, though each part alone is within its limit.
 */
const tail = `@${'d'.repeat(187)}.co`;

const cases: { name: string; valid: boolean; value: string }[] = [
  { name: 'the shortest address', valid: true, value: 'a@b.co' },
  { name: 'a domain split at its first dot', valid: true, value: 'a@x.y.z' },
  { name: 'a local part of 64 and 254 in all', valid: true, value: 'a'.repeat(63) + tail },
  { name: '255 in all', valid: false, value: 'a'.repeat(64) + tail },
  { name: 'a local part of 65', valid: false, value: `${'a'.repeat(65)}@b.co` },
  { name: 'a last part of one letter', valid: false, value: 'a@b.c' },
  { name: 'a domain that begins with its only dot', valid: false, value: 'a@.com' },
  { name: 'a blank', valid: false, value: 'a b@c.de' },
  { name: 'a second @', valid: false, value: 'a@b@c.de' },
  { name: 'a line feed at the end', valid: false, value: 'a@b.co\n' },
];

for (const { name, valid, value } of cases) {
  test(`${name} is ${valid ? 'an' : 'no'} e-mail address`, () => assert.equal(isEmailAddress(value), valid));
}
