/*
 * Checks how profile fields are sorted into sections, judged as filled, read from stored values
 * and turned into tokens, initials and plain text. The functions are called directly with literal
 * values, with no store, client or page behind them. One small factory builds the fields, so a
 * case spells out little more than what it depends on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProfileField } from '../../src/shared/sdk/index.ts';
import { addressValue, bulletsOf, type ExperienceEntry, entriesValue, phoneValue } from './field-values.ts';
import { isFieldFilled, sectionCompleteness, sectionForField } from './profile-sections.ts';
import { formatFieldValue, placeholderTokens, profileInitials } from './profile-texts.ts';

/**
 * The label doubles as the id, so fields in one list need different labels where results are kept
 * by id, as in `placeholderTokens`. `rest` is spread last and so overrides the defaults.
 */
const field = (label: string, rest: Partial<ProfileField> = {}): ProfileField => ({
  id: label,
  profileId: '1',
  label,
  fieldType: 'text',
  value: '',
  sortOrder: 0,
  ...rest,
});

// Fields of one entry may reach their section by different ways. `Jobs` lands in `experience` by
// its field type although its category is `sensitive`, and ` Birthday ` is known by its label
// alone, despite the spaces around it.
for (const { fields, section } of [
  { fields: [field('Site', { piiType: 'url' })], section: 'links' },
  { fields: [field('Jobs', { fieldType: 'experience', piiType: 'sensitive' })], section: 'experience' },
  { fields: [field(' Birthday '), field('x', { piiType: 'phone' })], section: 'personal' },
  { fields: [field('Visa type'), field('Ready', { piiType: 'work_auth' })], section: 'work_auth' },
  { fields: [field('LGBTQIA+')], section: 'demographics' },
  { fields: [field('Shoe size'), field('Secret', { piiType: 'sensitive' })], section: 'other' },
]) {
  test(`fields of the section ${section}`, () => {
    for (const it of fields) assert.equal(sectionForField(it), section);
  });
}

test('what counts as filled', () => {
  const values = [false, 'a', [1], { number: '1' }, { city: '', postalCode: '1' }];
  // A country code without a number does not make a phone filled, and a bare number such as 7 does
  // not count either, whereas `false` above does, being an answer.
  const empty = [null, ' ', [], { countryCode: '+1', number: ' ' }, { city: '' }, 7];
  assert.deepEqual(
    values.map((value) => isFieldFilled({ value })),
    values.map(() => true),
  );
  assert.deepEqual(
    empty.map((value) => isFieldFilled({ value })),
    empty.map(() => false),
  );
  // Sections without fields get an entry too, here 0 of 0 for `other`, which is why the map has
  // seven entries for two fields.
  const counts = sectionCompleteness([field('Name', { value: 'Ada' }), field('Age')]);
  assert.deepEqual(
    [counts.size, counts.get('personal'), counts.get('other')],
    [7, { filled: 1, total: 2 }, { filled: 0, total: 0 }],
  );
});

test('jobs that were stored in another form can be shown', () => {
  // A null entry must come out as a job without bullets, not throw or vanish, and a single text
  // under `bullets` becomes a list of one.
  const jobs = entriesValue<ExperienceEntry>(field('Jobs', { value: [null, { bullets: 'Led the team' }] }));
  assert.deepEqual(jobs.map(bulletsOf), [[], ['Led the team']]);
});

test('a phone and an address that were stored in part are shown', () => {
  const [phone, address] = [{ countryCode: '+65' }, { country: 'Singapore' }];
  assert.deepEqual(phoneValue(field('Phone', { value: phone })), phone);
  assert.deepEqual(addressValue(field('Address', { value: address })), address);
});

test('each private value has a placeholder of its own', () => {
  const fields = [
    field('Email', { piiType: 'email' }),
    field('School', { piiType: 'school' }),
    field('Second email', { piiType: 'email' }),
    field('First name', { piiType: 'name' }),
    field('Nickname', { piiType: 'name' }),
    field('Ethnicity', { piiType: 'demographic' }),
    field('Sponsorship', { piiType: 'work_auth', fieldType: 'boolean' }),
  ];
  // `School` has a category without tokens of its own, and a work authorization field of type
  // boolean gets none, so seven fields give five tokens. `Nickname` is `[NAME_2]` because `First
  // name` was counted before it, even though that one took a token without a number.
  assert.deepEqual(
    [...placeholderTokens(fields).values()],
    ['[EMAIL_1]', '[EMAIL_2]', '[NAME_FIRST]', '[NAME_2]', '[RACE]'],
  );
});

test('initials and values as texts', () => {
  const name = (label: string, value: string) => field(label, { piiType: 'name', value });
  // The first name leads whatever the order of the fields, and the space before `ada` is trimmed.
  // Without the category `name`, as in the next check, a label alone gives no initial.
  assert.equal(profileInitials([name('Last Name', 'lovelace'), name('First Name', ' ada')]), 'AL');
  assert.equal(profileInitials([field('First Name', { value: 'Ada' })]), null);
  const values = [null, 7, { countryCode: '+44', number: '20' }, { city: 'London', state: '', country: 'UK' }];
  assert.deepEqual(values.map(formatFieldValue), ['', '7', '+44 20', 'London, UK']);
});
