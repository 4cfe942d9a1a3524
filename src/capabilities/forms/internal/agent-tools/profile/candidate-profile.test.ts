/*
 * Checks what a profile adds to the user's answers, what of it the model may read, and how a name
 * from the model turns into a value. The first tests go through the class, whose constructor fills
 * in the derived answers, and the last calls the resolver on a plain record.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CandidateProfile, isValueVisible, type ProfileRecord, resolveProfileValue } from './candidate-profile.ts';

/**
 * `adds` holds just what the constructor derives, so an empty one means that the record stays as
 * it was. It is spread last and thus also replaces an empty answer, as with `authorizedToWork`.
 */
const enriched: { name: string; record: ProfileRecord; adds: ProfileRecord }[] = [
  { name: 'a full name', record: { firstName: ' Ada ', lastName: 'King' }, adds: { fullName: 'Ada King' } },
  { name: 'a first name alone', record: { 'First Name': 'Ada', 'Last Name': '' }, adds: { 'Full Name': 'Ada' } },
  { name: 'a full name of its own', record: { 'First Name': 'Ada', 'Full Name': 'Ada B.' }, adds: {} },
  {
    name: 'who needs sponsorship may have leave to work all the same',
    record: { 'Work Authorization': 'OPT', 'Requires Sponsorship': 'Yes' },
    adds: {},
  },
  {
    name: 'who needs none may work',
    record: { requiresSponsorship: ' NO ', authorizedToWork: '' },
    adds: { authorizedToWork: 'Yes' },
  },
  { name: 'an answer of its own', record: { 'Requires Sponsorship': 'No', 'Authorized to Work': 'No' }, adds: {} },
  { name: 'no answer', record: { 'Requires Sponsorship': 'N/A' }, adds: {} },
];

for (const { name, record, adds } of enriched) {
  test(`completes a profile: ${name}`, () => {
    // The copy shows that the derived answers go into the profile's own record and not into the
    // caller's.
    const given = structuredClone(record);
    assert.deepEqual(new CandidateProfile(record).enriched(), { ...record, ...adds });
    assert.deepEqual(record, given);
  });
}

test('the model learns all names, but only the values that identify nobody', () => {
  const candidate = new CandidateProfile({
    'First Name': 'Ada',
    Email: '',
    Phone: '+44 20 7946 0000',
    Languages: ['English', '', ' French '],
    work_authorization: true,
    Education: ['Mathematics', 2019],
    Pronouns: 'she',
    Gender: 'Female',
    'Race/Ethnicity': null,
  });
  // "Email" is empty and "Race/Ethnicity" is null, so neither is named. "Full Name" comes last
  // because the constructor adds it after the given keys.
  const names = ['First Name', 'Phone', 'Languages', 'work_authorization', 'Education', 'Pronouns', 'Gender'];
  assert.deepEqual(candidate.attributeNames(), [...names, 'Full Name']);
  const visible = { work_authorization: 'true', Education: 'Mathematics, 2019', Pronouns: 'she' };
  assert.deepEqual(candidate.visibleValues(), visible);
  // A list gives one entry for each element, trimmed and without the empty one.
  assert.deepEqual(
    candidate.hiddenEntries().map(({ attribute, value }) => [attribute, value]),
    [
      ['First Name', 'Ada'],
      ['Phone', '+44 20 7946 0000'],
      ['Languages', 'English'],
      ['Languages', 'French'],
      ['Gender', 'Female'],
      ['Full Name', 'Ada'],
    ],
  );
  // An attribute that is not on the list of visible ones is hidden, even if it resembles one that
  // is.
  assert.equal(isValueVisible('Visa Status'), false);
});

test('a name in any spelling stands for its value, and everything else for itself', () => {
  const record = {
    'First Name': 'Ada',
    Address: { city: 'London' },
    Skills: ['Maths', '', 7],
    '--': 'dashes',
    Отчество: 'Ильич',
  };
  const tokens = {
    'First Name': 'Ada',
    first_name: 'Ada',
    отчество: 'Ильич',
    Skills: 'Maths, 7',
    Address: '',
    '-': '',
    '': '',
    Yes: 'Yes',
  };
  // Both "--" and "..." fold to an empty name. The first is found as an exact key, and the second
  // must not match it by folding. "constructor" is inherited by every plain object and must not
  // count as a key.
  for (const [token, value] of Object.entries({
    ...tokens,
    '--': 'dashes',
    '...': '...',
    constructor: 'constructor',
  })) {
    assert.equal(resolveProfileValue(token, record), value, token);
  }
});
