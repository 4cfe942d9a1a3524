/*
 * Holds one small schema against values that lie on, inside and just outside its bounds, then
 * tries schemas with thousands of fields. Each case of the table becomes a test of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchesRecordSchema, type RecordSchema } from './record-schema.ts';

const SCHEMA: RecordSchema = {
  type: 'object',
  properties: {
    text: { type: 'string', minLength: 1, maxLength: 2 },
    number: { type: 'number', minimum: 0, maximum: 1 },
    flag: { type: 'boolean' },
    none: { type: 'null' },
  },
  required: ['text'],
  additionalProperties: false,
};

/**
 * The family and the accented e are seven code points but two characters to a reader, so they fit
 * maxLength 2. The field toString is inherited by ordinary objects, so a lookup that is not
 * limited to own properties would wrongly find it in the schema. NaN fails because each comparison
 * with it is false.
 */
const cases: { name: string; value: unknown; admitted: boolean }[] = [
  { name: 'all fields within their bounds', value: { text: 'ab', number: 1, flag: false, none: null }, admitted: true },
  { name: 'characters as a reader counts them', value: { text: '👩‍👩‍👧e\u0301' }, admitted: true },
  { name: 'a required field is missing', value: { number: 1 }, admitted: false },
  { name: 'a field too many', value: { text: 'a', toString: 'a' }, admitted: false },
  { name: 'a text that is too short', value: { text: '' }, admitted: false },
  { name: 'a text that is too long', value: { text: 'abc' }, admitted: false },
  { name: 'a number out of bounds', value: { text: 'a', number: 1.1 }, admitted: false },
  { name: 'no number', value: { text: 'a', number: Number.NaN }, admitted: false },
  { name: 'another type', value: { text: 'a', flag: null }, admitted: false },
  { name: 'a list', value: ['a'], admitted: false },
];

for (const { name, value, admitted } of cases) {
  test(name, () => assert.equal(matchesRecordSchema(SCHEMA, value), admitted));
}

test('a schema may have thousands of fields', () => {
  const names = Array.from({ length: 9_000 }, (_, index) => `f${index}`);
  const properties = Object.fromEntries(names.map((name) => [name, { type: 'null' as const }]));
  // All 9000 fields are required and f0 alone is given, so f1 already refuses it. The next line
  // requires none and gives the last field.
  assert.equal(matchesRecordSchema({ ...SCHEMA, properties, required: names }, { f0: null }), false);
  assert.equal(matchesRecordSchema({ ...SCHEMA, properties, required: [] }, { f8999: null }), true);
});
