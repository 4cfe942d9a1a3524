/*
 * Runs a table of profiles through a real in-memory database and compares the texts that forms
 * would get. Each case sets answers by label and may add fields of its own; the expected record
 * lists just the names that have a text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProfileField } from '../../shared/sdk/index.ts';
import { recordOf } from './testing-record.ts';

/**
 * Some results are derived. "+49" with "0171 5551234" becomes "+49 171 5551234" in full, while the
 * number alone keeps its zero. A number with another country's code keeps that code, whatever the
 * field says. A second address keeps its label for the whole line, but its parts get a suffix, as
 * in "City 2". "May 2022" gives the year 2022. A "No" to sponsorship counts for a US citizen, but
 * is left out with no permit, "H-1B" or "Other"; a "Yes" is kept even without a permit.
 */
const cases: { name: string; answers: object; more?: Partial<ProfileField>[]; record: Record<string, string> }[] = [
  { name: 'nothing of a new profile', answers: {}, record: {} },
  {
    name: 'a phone with and without the code of its country',
    answers: { Phone: { countryCode: '+1', number: '(415) 555-0132' } },
    record: { Phone: '+1 (415) 555-0132', 'Phone Number': '(415) 555-0132' },
  },
  {
    name: 'a phone without the zero that stands for the code of its country',
    answers: { Phone: { countryCode: '+49', number: '0171 5551234' } },
    record: { Phone: '+49 171 5551234', 'Phone Number': '0171 5551234' },
  },
  {
    name: 'a phone once with its code, where the number has it too',
    answers: { Phone: { countryCode: '+1', number: '+1 (415) 555-0132' } },
    more: [
      { label: 'Work', fieldType: 'phone', value: { countryCode: '+44', number: '(0044) 20 7946 0958' } },
      { label: 'Mobile', fieldType: 'phone', value: { countryCode: '+1', number: '+49 171 5551234' } },
    ],
    record: {
      Phone: '+1 (415) 555-0132',
      'Phone Number': '(415) 555-0132',
      Work: '+44 20 7946 0958',
      'Work Number': '20 7946 0958',
      Mobile: '+49 171 5551234',
      'Mobile Number': '+49 171 5551234',
    },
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
    record: { Address: 'Gary', City: 'Gary', Summer: 'Rome, Italy', 'City 2': 'Rome', 'Country 2': 'Italy' },
  },
  {
    name: 'the first school and employer',
    answers: {
      Education: [{ school: 'MIT', degree: 'B.S.', endDate: 'May 2022' }, { school: 'Yale' }],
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
    name: 'no sponsorship that a visa needs',
    answers: { 'Work Authorization': 'H-1B' },
    record: { 'Work Authorization': 'H-1B' },
  },
  {
    name: 'none either where the profile has no name for the permit',
    answers: { 'Work Authorization': 'Other' },
    record: { 'Work Authorization': 'Other' },
  },
  {
    name: 'that sponsorship is needed',
    answers: { 'Requires Sponsorship': 'true' },
    record: { 'Requires Sponsorship': 'Yes' },
  },
];

for (const { name, answers, more, record } of cases) {
  test(`forms get ${name}`, () => {
    // Names without a text are dropped first, as a new profile has many of them. A missing answer
    // thus shows up as a missing name, and an unexpected one as an extra name.
    const given = Object.entries(recordOf({ ...answers }, more)).filter(([, text]) => text !== '');
    assert.deepEqual(Object.fromEntries(given), record);
  });
}
