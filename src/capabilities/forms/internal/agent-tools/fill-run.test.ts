/*
 * Checks that private values of a profile are masked in the texts of nested details, while keys
 * and other kinds of values pass through.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { startTestRun } from './testing-calls.ts';

test('details lose private values, and keep their keys and whatever is no plain record', () => {
  const profile = { Email: 'maria@example.com', Phone: '4155550137' };
  const { privacy } = startTestRun({} as BrowserBridge, profile);
  // Only strings, arrays and plain objects are walked, so the number stays although its digits are
  // the phone's.
  const kept = { bytes: Buffer.from('maria@example.com'), map: new Map([['maria@example.com', 1]]), count: 4155550137 };
  const details = { ...kept, 'maria@example.com': ['Write to maria@example.com', '{"phone":4155550137}'] };
  assert.deepEqual(privacy.scrubDetails(details), {
    ...kept,
    'maria@example.com': ['Write to __PII_EMAIL__', '{"phone":"__PII_PHONE__"}'],
  });
});
