/*
 * Checks that hex, UUID and base64url texts turn into bytes and back without loss, and that other
 * spellings throw a ProtocolError with the code of their format.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bytesToUuid, fromBase64Url, fromHex, toBase64Url, toHex, uuidToBytes } from './bytes.ts';

const UUID = '00112233-4455-6677-8899-aabbccddeeff';
const HEX = '00112233445566778899aabbccddeeff';

test('each byte string has one text', () => {
  assert.equal(toHex(uuidToBytes(UUID)), HEX);
  assert.equal(bytesToUuid(fromHex(HEX)), UUID);
  assert.equal(fromHex('').length, 0);
  assert.equal(fromBase64Url('').length, 0);
  assert.deepEqual([...fromBase64Url('AA')], [0]);
  // Three bytes of 0xfb are written `-_v7`, so both letters in which base64url differs from plain
  // base64 occur.
  const key = new Uint8Array(32).fill(0xfb);
  assert.equal(toBase64Url(key).length, 43);
  // Copied into a plain Uint8Array, because strict equality also compares prototypes and a Buffer
  // has another.
  assert.deepEqual(new Uint8Array(fromBase64Url(toBase64Url(key), 32)), key);
});

test('every other text is refused', () => {
  const key = toBase64Url(new Uint8Array(32));
  // `AB` decodes to the byte 0 just as `AA` does, but sets a spare bit; the key that ends in `B`
  // misses in the same way.
  const refused = {
    invalid_hex: ['abc', 'AB', 'zz', 'ab\n'].map((it) => () => fromHex(it)),
    invalid_uuid: [
      ...[UUID.toUpperCase(), HEX, `${UUID}\n`, `{${UUID}}`].map((it) => () => uuidToBytes(it)),
      ...[15, 17].map((length) => () => bytesToUuid(new Uint8Array(length))),
    ],
    invalid_base64url: [
      ...['A', 'AB', 'AA==', 'AAA=', '+/+/', 'AA A', 'AAAA\n', `${key.slice(0, -1)}B`].map(
        (it) => () => fromBase64Url(it),
      ),
      () => fromBase64Url(key, 16),
      () => fromBase64Url('', 32),
    ],
  };
  for (const [code, calls] of Object.entries(refused)) {
    for (const call of calls) assert.throws(call, { name: 'ProtocolError', code }, String(call));
  }
});
