/*
 * Checks which public text an error leads to, whatever its letter case, and that unknown errors
 * get the general one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { publicFailure } from './public-failure.ts';

const LIMIT = 'The AI account reached its usage limit. Pick another model or try later.';
const BUSY = 'The AI service is busy. Try again in a minute.';
const SIGN_IN = 'The AI account must sign in again on your desktop.';
const FAILED = 'The workload failed.';

/**
 * The first row matches both a sign-in code and a used-up quota, and the quota wins. In `14290`
 * the digits 429 are part of a longer number and must not count as a status.
 */
const cases: { error: string | undefined; text: string }[] = [
  { error: '401: your QUOTA is used up', text: LIMIT },
  { error: 'status 429', text: BUSY },
  { error: 'Too many requests', text: BUSY },
  { error: 'request 14290 failed', text: FAILED },
  { error: 'UNAUTHORISED', text: SIGN_IN },
  { error: 'please reauthenticate', text: SIGN_IN },
  { error: 'secret words of the provider', text: FAILED },
  { error: '', text: FAILED },
  { error: undefined, text: FAILED },
];

for (const { error, text } of cases) {
  test(`the public text of ${JSON.stringify(error)}`, () => assert.equal(publicFailure(error), text));
}
