/*
 * Runs `isSamePhone` on a table of shown text, chosen code and wanted number, one test for each
 * row, with no page needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isSamePhone } from './phone-input.ts';

/**
 * A leading 0 is tried both ways: behind 44 it must go to give 447700900123, behind 39 it must
 * stay to give 390669821234.
 */
const phones: [text: string, code: string, wanted: string, isSame: boolean][] = [
  ['+1 503-555-0143', '1', '+15035550143', true],
  ['(503) 555-0143', '1', '+15035550143', true],
  ['07700 900123', '44', '+447700900123', true],
  ['06 6982 1234', '39', '+390669821234', true],
  ['+1 503-555-0143', '1', '(503) 555-0143', true],
  ['', '1', '', true],
  ['07700 900123', '1', '+447700900123', false],
  ['+44 7700 900123', '44', '+17700900123', false],
  ['0143', '1', '+15035550143', false],
];
for (const [text, code, wanted, isSame] of phones) {
  test(`"${text}" in +${code} is ${isSame ? '' : 'not '}"${wanted}"`, () => {
    assert.equal(isSamePhone({ text, code }, wanted), isSame);
  });
}
