/*
 * Runs consentTo over a table of entry, level and origin and compares each answer with the
 * expected one. Some rows differ in a single input and so show what turns the answer: fs.read at
 * ask is given from the page, needed from elsewhere, and refused once the level is off.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccessLevel } from '../../../access/index.ts';
import { type Consent, consentTo } from './consent.ts';

const cases: { name: string; entry: string; level: AccessLevel; isFromPage: boolean; consent: Consent }[] = [
  { name: 'a file that the user opens', entry: 'fs.read', level: 'ask', isFromPage: true, consent: 'given' },
  {
    name: 'a file that an agent or an app reads',
    entry: 'fs.read',
    level: 'ask',
    isFromPage: false,
    consent: 'needed',
  },
  { name: 'the name of an attached file', entry: 'fs.rename', level: 'ask', isFromPage: true, consent: 'given' },
  { name: 'a form that the page submits', entry: 'browser.submit', level: 'ask', isFromPage: true, consent: 'needed' },
  { name: 'a file at Off, for the user too', entry: 'fs.read', level: 'off', isFromPage: true, consent: 'refused' },
  { name: 'the start of a script', entry: 'scripts.run', level: 'ask', isFromPage: false, consent: 'needed' },
  { name: 'the result of a script', entry: 'scripts.get', level: 'ask', isFromPage: false, consent: 'given' },
  { name: 'the result at Off', entry: 'scripts.get', level: 'off', isFromPage: false, consent: 'refused' },
  { name: 'what is allowed', entry: 'browser.submit', level: 'allow', isFromPage: false, consent: 'given' },
];
// Each row becomes a test of its own, so a failure names its case, such as "consent to the start
// of a script is needed".
for (const { name, entry, level, isFromPage, consent } of cases) {
  test(`consent to ${name} is ${consent}`, () => assert.equal(consentTo(entry, level, isFromPage), consent));
}
