/*
 * Compares the placeholders of Latin, accented, Cyrillic, Japanese and empty labels with their
 * exact texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { piiToken } from './pii-token.ts';

/**
 * "Телефон 2" leaves the slug "2", which has no letter from A to Z, so DETAIL stands before the
 * hash. "Café" gets no hash, as é is a Latin letter too.
 */
const cases = [
  { label: 'Full name', token: '__PII_FULL_NAME__' },
  { label: 'E-mail address', token: '__PII_E_MAIL_ADDRESS__' },
  { label: '  Phone (mobile)  ', token: '__PII_PHONE_MOBILE__' },
  { label: 'Address_2', token: '__PII_ADDRESS_2__' },
  { label: 'Straße', token: '__PII_STRASSE__' },
  { label: 'ﬁn', token: '__PII_FIN__' },
  { label: 'Café', token: '__PII_CAF__' },
  { label: '氏名', token: '__PII_DETAIL_95319a89__' },
  { label: 'Телефон 2', token: '__PII_DETAIL_a10d18ef__' },
  { label: 'Телефон Number', token: '__PII_NUMBER_f3c39c26__' },
  { label: '', token: '__PII___' },
];

for (const { label, token } of cases) {
  test(`placeholder of ${JSON.stringify(label)}`, () => assert.equal(piiToken(label), token));
}
