import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProfileField } from '../../../shared/sdk/index.ts';
import { extractPiiFromFields } from './pii-entries.ts';
import { PiiMap } from './pii-map.ts';

const field = (
  label: string,
  piiType: ProfileField['piiType'],
  value: unknown,
  fieldType: ProfileField['fieldType'] = 'text',
): ProfileField => ({ id: label, profileId: '1', label, fieldType, value, piiType, sortOrder: 0 });

const phone = field('Phone', 'phone', { countryCode: '+1', number: ' 212 555 0142 ' }, 'phone');
const city = field('Address', 'location', { city: 'Berlin', state: 5, postalCode: '94105' }, 'address');
const names = [field('First Name', 'name', 'Ann'), field('Last Name', 'name', 'Lee')];
const isFalse = field('Requires Sponsorship', 'work_auth', 'false', 'boolean');

function mapOf(fields: readonly ProfileField[]): PiiMap {
  const map = new PiiMap();
  map.buildFromFields(fields);
  return map;
}

test('each field gives the entries of its type', () => {
  const fields = [
    ...names,
    phone,
    city,
    field('Education', 'school', [{}, { school: ' MIT ' }], 'education'),
    field('Experience', 'employer', [{ company: 'Acme' }, 'Acme'], 'experience'),
    isFalse,
    field('Race/Ethnicity', 'demographic', ' '),
    field('Phone 2', 'phone', { countryCode: '+1', number: '' }, 'phone'),
    field('Broken', 'phone', 'no record', 'phone'),
    field('Pronouns', null, 'they'),
  ];
  assert.deepEqual(
    extractPiiFromFields(fields).map((it) => Object.values(it).join(' | ')),
    [
      'First Name | Ann | __PII_FIRST_NAME__ | PERSON',
      'Last Name | Lee | __PII_LAST_NAME__ | PERSON',
      'Phone | +1212 555 0142 | __PII_PHONE__ | PHONE',
      'Phone / Number | 212 555 0142 | __PII_PHONE_NUMBER__ | PHONE',
      'Address / City | Berlin | __PII_CITY__ | ADDRESS',
      'Address / Postal Code | 94105 | __PII_POSTAL_CODE__ | ADDRESS',
      'Education / 2 | MIT | __PII_SCHOOL_2__ | SCHOOL',
      'Experience / 1 | Acme | __PII_EMPLOYER_1__ | EMPLOYER',
      'Requires Sponsorship | false | __PII_REQUIRES_SPONSORSHIP__ | WORK_AUTH',
      'Phone 2 | +1 | __PII_PHONE_2__ | PHONE',
      'Full Name | Ann Lee | __PII_FULL_NAME__ | PERSON',
    ],
  );
});

const cases = [
  { name: 'the longest value first', text: 'Ann Lee, Ann', redacted: '__PII_FULL_NAME__, __PII_FIRST_NAME__' },
  { name: 'whole words in any case', text: 'berlin BERLIN Berliner', redacted: '__PII_CITY__ __PII_CITY__ Berliner' },
  { name: 'an underscore ends a word', text: 'Berlin_Office', redacted: '__PII_CITY___Office' },
  {
    name: 'values between underscores',
    text: 'Ann_Berlin_Ann',
    redacted: '__PII_FIRST_NAME_____PII_CITY_____PII_FIRST_NAME__',
  },
  { name: 'letters of other scripts end a word', text: 'éAnn', redacted: 'é__PII_FIRST_NAME__' },
  { name: 'numbers are words, too', text: 'zip 94105, not 941050', redacted: 'zip __PII_POSTAL_CODE__, not 941050' },
  { name: 'a plain word that is a value', text: 'It is false.', redacted: 'It is __PII_REQUIRES_SPONSORSHIP__.' },
  {
    name: 'a phone in other spellings',
    text: '+1 212 555 0142 or 212-555-0142',
    redacted: '__PII_PHONE__ or __PII_PHONE__',
  },
  { name: 'a phone without its area code', text: 'Call 555-0142', redacted: 'Call __PII_PHONE__' },
  { name: 'a phone in brackets', text: '(212) 555-0142', redacted: '(__PII_PHONE__' },
  { name: 'a phone and a year', text: '212 555 0142 2024', redacted: '__PII_PHONE_NUMBER__ 2024' },
  { name: 'digits at an underscore', text: 'id_2125550142', redacted: 'id_2125550142' },
  { name: 'a whole value is that value', text: '212 555 0142\n', redacted: '__PII_PHONE_NUMBER__\n' },
  { name: 'a number over two lines', text: 'Call 212\n555.0142', redacted: 'Call __PII_PHONE__' },
  {
    name: 'placeholders stay',
    text: '__PII_CITY__ __PII_ANN_LEE__ __PII_ANSWER_2125550142__',
    redacted: '__PII_CITY__ __PII_ANN_LEE__ __PII_ANSWER_2125550142__',
  },
  {
    name: 'a value between placeholders',
    text: '__PII_X__Ann__PII_Y__',
    redacted: '__PII_X____PII_FIRST_NAME____PII_Y__',
  },
  { name: 'nothing', text: '', redacted: '' },
];
for (const { name, text, redacted } of cases) {
  test(`redacts: ${name}`, () => {
    assert.equal(mapOf([...names, phone, city, isFalse]).redact(text), redacted);
  });
}
