/*
 * Checks which required labels `missingRequiredFields` reports, in the order of the required list.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { missingRequiredFields } from './profile-completeness.ts';

const missing = (values: Record<string, unknown>) => {
  const fields = Object.entries(values).map(([label, value]) => ({ label, value }));
  return missingRequiredFields({ fields } as Parameters<typeof missingRequiredFields>[0]);
};

test('a profile lacks what is not there or blank', () => {
  assert.deepEqual(missingRequiredFields(null), ['First Name', 'Last Name', 'Email', 'Phone']);
  // The phone counts by its `number` alone; no country is needed.
  const filled = { 'First Name': 'Sam', 'Last Name': 'Example', Email: 'sam@example.org', Phone: { number: '030 1' } };
  assert.deepEqual(missing(filled), []);
  assert.deepEqual(missing({ ...filled, Email: ' ', Phone: { country: 'DE', number: ' ' } }), ['Email', 'Phone']);
  // Neither `null` nor a number is a text, so both fields count as missing.
  assert.deepEqual(missing({ ...filled, 'First Name': null, 'Last Name': 7 }), ['First Name', 'Last Name']);
});
