import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { profileRepo } from '../../capabilities/profile/index.ts';
import { PROFILE_SCHEMA } from '../../capabilities/profile/schema.ts';
import type { ProfileField } from '../../shared/sdk/index.ts';
import { profileRecord } from './profile-record.ts';

/** What forms get of a new profile with these answers, without what is empty. */
function recordOf(answers: Record<string, unknown>, ...more: Partial<ProfileField>[]): Record<string, string> {
  const db = new Database(':memory:').exec(PROFILE_SCHEMA);
  const profile = profileRepo.ensureProfileExists(db);
  const fields = profile.fields.map((it) => ({ ...it, value: answers[it.label] ?? it.value }));
  for (const field of more) fields.push({ ...fields[0]!, id: randomUUID(), ...field } as ProfileField);
  const edit = { profile: { ...profile, fields }, expectedVersion: 0, requestKey: randomUUID() };
  profileRepo.updateProfile(db, edit, new Date());
  return Object.fromEntries(Object.entries(profileRecord(db)).filter(([, text]) => text !== ''));
}

const cases: { name: string; answers: object; more?: Partial<ProfileField>[]; record: Record<string, string> }[] = [
  { name: 'nothing of a new profile', answers: {}, record: {} },
  {
    name: 'a phone with and without the code of its country',
    answers: { Phone: { countryCode: '+1', number: '(415) 555-0132' } },
    record: { Phone: '+1 (415) 555-0132', 'Phone Number': '(415) 555-0132' },
  },
  { name: 'no code without a number', answers: { Phone: { countryCode: '+1', number: ' ' } }, record: {} },
  {
    name: 'an address as a line and in parts',
    answers: { Address: { city: 'Gary', state: 'IN', country: 'United States', postalCode: '46402' } },
    record: {
      Address: 'Gary, IN, 46402, United States',
      City: 'Gary',
      State: 'IN',
      Country: 'United States',
      'Postal Code': '46402',
    },
  },
  {
    name: 'a second address under names of its own',
    answers: { Address: { city: 'Gary' } },
    more: [{ label: 'Summer', fieldType: 'address', value: { city: 'Rome', country: 'Italy' } }],
    record: { Address: 'Gary', City: 'Gary', Summer: 'Rome, Italy', 'City 2': 'Rome', Country: 'Italy' },
  },
  {
    name: 'the first school and employer',
    answers: {
      Education: [{ school: 'MIT', degree: 'B.S.', endDate: '2022-05' }, { school: 'Yale' }],
      Experience: [{ company: 'Acme', title: 'Engineer', startDate: '2024-01', endDate: null }],
    },
    record: {
      'Education School': 'MIT',
      'Education Degree': 'B.S.',
      'Education Graduation Year': '2022',
      'Experience Company': 'Acme',
      'Experience Title': 'Engineer',
      'Experience Start Date': '2024-01',
    },
  },
  {
    name: 'switches as answers, once the user has answered',
    answers: { 'Work Authorization': 'US Citizen' },
    more: [{ label: 'Relocates', fieldType: 'boolean', value: 'true' }],
    record: { 'Work Authorization': 'US Citizen', 'Requires Sponsorship': 'No', Relocates: 'Yes' },
  },
  {
    name: 'that sponsorship is needed',
    answers: { 'Requires Sponsorship': 'true' },
    record: { 'Requires Sponsorship': 'Yes' },
  },
];

for (const { name, answers, more = [], record } of cases) {
  test(`forms get ${name}`, () => assert.deepEqual(recordOf({ ...answers }, ...more), record));
}
