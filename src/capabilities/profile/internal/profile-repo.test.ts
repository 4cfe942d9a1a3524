/*
 * Runs the profile repository against a real SQLite database in memory, made anew with the profile
 * schema before each test. Most tests make a profile, change a copy of it and send it through one
 * helper that adds the version and a new request key, then look at what is read back. Two tables
 * drive further tests: one lists what reading makes of a saved field, the other which forms of a
 * value are refused.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import type { Connection } from '../../../platform/db/index.ts';
import type { ProfileField, UserProfile } from '../../../shared/sdk/index.ts';
import { PROFILE_SCHEMA } from '../schema.ts';
import { saveAllFields } from './profile-fields.ts';
import { ensureProfileExists, getProfile, getProfileVersion, updateProfile } from './profile-repo.ts';
import { deleteProfileData } from './whole-profile.ts';

let db: Connection;
beforeEach(() => {
  db = new Database(':memory:');
  // SQLite keeps this setting for a connection and not in the database, so each new one needs it.
  db.pragma('foreign_keys = ON');
  db.exec(PROFILE_SCHEMA);
});

/**
 * Later than the real clock that stamps a new profile, so the first edit gets exactly this time.
 */
const NOW = new Date('2030-01-01T00:00:00.000Z');
/**
 * Both refusals have the same code. Only the message shows which check refused the edit.
 */
const USED = { code: 'invalid_args', userMessage: 'This request was already used for another edit.' };
const CHANGED = { code: 'invalid_args', userMessage: 'Profile changed. Reload before saving.' };

/**
 * The version is that of the profile passed in, so passing an older object is enough to send an
 * outdated edit. What stands in rest wins over the values before it.
 */
const edit = (profile: UserProfile, rest: { expectedVersion?: number; requestKey?: string } = {}) =>
  updateProfile(db, { profile, expectedVersion: profile.version, requestKey: randomUUID(), ...rest }, NOW);
const valueIn = (profile: UserProfile | null, label: string) => fieldOf(profile, label)?.value;
const fieldOf = (profile: UserProfile | null, label: string) => profile?.fields.find((it) => it.label === label);
/**
 * Leaves the given profile as it was, so that a test can send it again later.
 */
const withField = (profile: UserProfile, label: string, change: Partial<ProfileField>) => ({
  ...profile,
  fields: profile.fields.map((it) => (it.label === label ? { ...it, ...change } : it)),
});
/**
 * Counts the rows changed since the connection was opened. An equal number before and after a call
 * proves that it wrote nothing.
 */
const writes = () => db.prepare('SELECT total_changes()').pluck().get();

test('a new profile has its empty fields and is made once', () => {
  assert.equal(getProfile(db), null);
  const profile = ensureProfileExists(db);
  assert.deepEqual(
    profile.fields.map((it) => it.sortOrder),
    Array.from({ length: 23 }, (_, index) => index),
  );
  // No version is stored before the first edit, which reads as 0.
  assert.equal(profile.version, 0);
  assert.equal(valueIn(profile, 'Requires Sponsorship'), 'false');
  assert.deepEqual(valueIn(profile, 'Phone'), { countryCode: '', number: '' });
  assert.deepEqual(valueIn(profile, 'Education'), []);
  const before = writes();
  // The second call also reconciles the default fields, so this shows that freshly seeded fields
  // need no correction.
  assert.deepEqual(ensureProfileExists(db), profile);
  assert.equal(writes(), before);
});

test('a profile whose fields cannot be written is not made at all', () => {
  // Fails after the profile row is inserted. ABORT takes back only the failing statement, so the
  // row disappears only if the whole transaction is rolled back.
  db.exec(`CREATE TRIGGER full BEFORE INSERT ON profile_fields WHEN NEW.label = 'Gender'
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  assert.throws(() => ensureProfileExists(db), /disk full/);
  // Reads the profile row alone, so null means that the row itself is gone and not just its
  // fields.
  assert.equal(getProfileVersion(db), null);
  db.exec('DROP TRIGGER full');
  assert.equal(ensureProfileExists(db).fields.length, 23);
});

test('an edit acts once, whatever came after it', () => {
  const first = ensureProfileExists(db);
  const ann = withField(first, 'First Name', { value: 'Ann' });
  const requestKey = randomUUID();
  const saved = edit(ann, { requestKey });
  assert.equal(saved.version, 1);
  assert.equal(valueIn(saved, 'First Name'), 'Ann');

  const later = edit(withField(saved, 'First Name', { value: 'Anna' }));
  const before = writes();
  // The repeat still carries version 0 while the profile is at 2. It is answered all the same,
  // with the present profile and not with the result of the first edit.
  assert.deepEqual(edit(ann, { requestKey }), later);
  assert.equal(writes(), before);
  assert.throws(() => edit(first, { requestKey }), USED);
  // Puts the id last. The content is the same but its JSON text is not, and the digest is made
  // from that text.
  const { id, ...rest } = ann;
  assert.throws(() => edit({ ...rest, id }, { requestKey }), USED, 'the order of the members counts');
});

test('an edit of anything but the present profile is refused', () => {
  const profile = ensureProfileExists(db);
  assert.throws(() => edit({ ...profile, id: 'other' }), CHANGED);
  // Even an edit that changes nothing raises the version, so the same object is outdated on the
  // next line.
  edit(profile);
  assert.throws(() => edit(profile), CHANGED);
  deleteProfileData(db);
  assert.throws(() => edit(profile), CHANGED);
});

test('every edit moves the time of the profile forward', () => {
  const first = edit(ensureProfileExists(db));
  const second = edit(first);
  assert.equal(first.updatedAt, NOW.toISOString());
  // Both edits come at NOW. The second is set one millisecond after the stored time, as equal
  // times would hide the change.
  assert.equal(second.updatedAt, '2030-01-01T00:00:00.001Z');
  assert.deepEqual(getProfileVersion(db), { id: second.id, updatedAt: second.updatedAt });
});

test('an edit that fails leaves no trace, so its key can be used again', () => {
  const profile = ensureProfileExists(db);
  const requestKey = randomUUID();
  // The same id twice fails while the fields are inserted, when the old ones are already deleted
  // and the profile row is updated.
  const twice = { ...profile, fields: [...profile.fields, profile.fields[0]!] };
  assert.throws(() => edit(twice, { requestKey }), /UNIQUE/);
  assert.deepEqual(getProfile(db), profile);
  // Version 1 and not 2: the failed edit did not raise the count either.
  assert.equal(edit(profile, { requestKey }).version, 1);
});

const DECLINED = "I don't wish to answer";

/**
 * What is found lies over what was given, so an empty found means that the field comes back as it
 * was sent.
 */
const read: { name: string; label: string; given: Partial<ProfileField>; found: Partial<ProfileField> }[] = [
  {
    name: 'an old way to decline',
    label: 'Gender',
    given: { value: ' PREFER not to say ' },
    found: { value: DECLINED },
  },
  { name: 'an unknown answer', label: 'Gender', given: { value: 'I do not wish to answer' }, found: {} },
  { name: 'the same words elsewhere', label: 'Pronouns', given: { value: 'Prefer not to say' }, found: {} },
  { name: 'options of a text field', label: 'Pronouns', given: { options: ['a'] }, found: { options: null } },
  { name: 'a wrong category', label: 'Email', given: { piiType: 'name' }, found: { piiType: 'email' } },
  { name: 'a wrong type', label: 'Email', given: { fieldType: 'date' }, found: { fieldType: 'text' } },
  { name: 'a label of its own', label: 'Email', given: { label: 'email', piiType: null, options: ['a'] }, found: {} },
  { name: 'a real boolean', label: 'Requires Sponsorship', given: { value: true }, found: { value: 'true' } },
  { name: 'no value', label: 'Email', given: { value: null }, found: { value: '' } },
];

for (const { name, label, given, found } of read) {
  test(`what is read after a save: ${name}`, () => {
    const saved = edit(withField(ensureProfileExists(db), label, given));
    // A case may change the label itself, so the field is looked up by its new one. Only the
    // members named in the case are compared.
    assert.partialDeepStrictEqual(fieldOf(saved, given.label ?? label), { ...given, ...found });
  });
}

const forms: { name: string; label: string; value: unknown }[] = [
  { name: 'a text', label: 'Education', value: 'Redwood Bay University' },
  { name: 'a list with no record', label: 'Education', value: [null] },
  { name: 'a name that would not be hidden', label: 'Education', value: [{ institution: 'Redwood Bay University' }] },
  { name: 'a text', label: 'Phone', value: '+1 415 555 0199' },
  { name: 'a number', label: 'Phone', value: { countryCode: '+1', number: 4155550199 } },
  { name: 'a street', label: 'Address', value: { street: 'Elm Street 5', city: 'Wien' } },
  { name: 'one text for the bullets', label: 'Experience', value: [{ company: 'Tidepool', bullets: 'Led the team' }] },
];
for (const { name, label, value } of forms) {
  test(`${label} is not replaced by ${name}, which stays where it is stored already`, () => {
    const profile = ensureProfileExists(db);
    const odd = withField(profile, label, { value });
    assert.throws(() => edit(odd), { code: 'invalid_args' });
    // Goes around the check of forms to get the odd value into the database. The version stays the
    // same, since only an edit raises it.
    saveAllFields(db, profile.id, odd.fields);
    const saved = edit(withField(getProfile(db)!, 'First Name', { value: 'Ann' }));
    assert.deepEqual([valueIn(saved, label), valueIn(saved, 'First Name')], [value, 'Ann']);
  });
}

test('the parts that an app leaves out of a phone or address are saved as empty', () => {
  // A part that is null stays null. Only a part that is missing becomes an empty text.
  const address = withField(ensureProfileExists(db), 'Address', { value: { country: 'Singapore', state: null } });
  const saved = edit(withField(address, 'Phone', { value: { countryCode: '+65' } }));
  assert.deepEqual(valueIn(saved, 'Address'), { city: '', state: null, country: 'Singapore', postalCode: '' });
  assert.deepEqual(valueIn(saved, 'Phone'), { countryCode: '+65', number: '' });
});

test('a job or school that an app adds without an id gets one, which it keeps', () => {
  const jobs = [{ id: 'job', company: 'Acme' }, { company: 'Globex' }, { id: null, company: 'Initech' }];
  const saved = edit(withField(ensureProfileExists(db), 'Experience', { value: jobs }));
  const stored = valueIn(saved, 'Experience') as { id: string; company: string }[];
  assert.deepEqual(
    stored.map(({ company }) => company),
    ['Acme', 'Globex', 'Initech'],
  );
  assert.equal(stored[0]!.id, 'job');
  // Two jobs left without an id would both count as '' and the set would hold 2.
  assert.equal(new Set(stored.map(({ id }) => id ?? '')).size, 3);
  // A second save must not give new ids to jobs that have one.
  assert.deepEqual(valueIn(edit(saved), 'Experience'), stored);
});

test('a second address can be added, which begins empty and then takes no plain text', () => {
  const profile = ensureProfileExists(db);
  const added = { ...fieldOf(profile, 'First Name')!, id: 'second', label: 'Address', value: '' };
  const saved = edit({ ...profile, fields: [...profile.fields, added] });
  const street = { ...added, value: 'Elm Street 5, Vienna' };
  const filled = { ...saved, fields: saved.fields.map((field) => (field.id === 'second' ? street : field)) };
  // The version is the current one, so it is the form of the value that is refused here.
  assert.throws(() => edit(filled), { code: 'invalid_args' });
});

test('default fields may be removed and doubled', () => {
  const profile = ensureProfileExists(db);
  const email = fieldOf(profile, 'Email')!;
  const second = { ...email, id: 'second', value: 'b@example.com', piiType: null };
  const saved = edit({ ...profile, fields: [second, email] });
  // The order of the list decides the sort order, the missing category comes back because of the
  // label, and the other default fields stay away.
  assert.deepEqual(saved.fields, [
    { ...second, piiType: 'email', sortOrder: 0 },
    { ...email, sortOrder: 1 },
  ]);
});

test('nothing is left of a deleted profile', () => {
  // The edit leaves a receipt, without which the last check would prove nothing.
  edit(ensureProfileExists(db));
  deleteProfileData(db);
  assert.equal(getProfile(db), null);
  assert.equal(db.prepare('SELECT count(*) FROM profile_edit_receipts').pluck().get(), 0);
});
