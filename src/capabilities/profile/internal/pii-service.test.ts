/*
 * Runs the service against a database in memory that is made anew for each test, and changes the
 * profile through its own repository, as real edits would. The tests follow one map through its
 * life: when it is built again, which numbers its list entries keep, what a failed save leaves
 * behind, and what still works once the database is closed.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import type { Connection } from '../../../platform/db/index.ts';
import { PROFILE_SCHEMA } from '../schema.ts';
import { PiiService } from './pii-service.ts';
import { ensureProfileExists, getProfile, updateProfile } from './profile-repo.ts';
import { deleteProfileData } from './whole-profile.ts';

let db: Connection;
let pii: PiiService;
beforeEach(() => {
  db = new Database(':memory:');
  db.exec(PROFILE_SCHEMA);
  pii = new PiiService(db);
});

function setField(label: string, value: unknown): void {
  const profile = getProfile(db)!;
  const fields = profile.fields.map((it) => (it.label === label ? { ...it, value } : it));
  const edit = { profile: { ...profile, fields }, expectedVersion: profile.version, requestKey: randomUUID() };
  updateProfile(db, edit, new Date());
}
const setFirstName = (value: string) => setField('First Name', value);
/**
 * Counts the rows changed over this connection since it was opened, so two equal readings mean
 * that nothing was written between them.
 */
const writes = () => db.prepare('SELECT total_changes()').pluck().get();
const stored = () => db.prepare('SELECT original_value FROM pii_entries ORDER BY rowid').pluck().all();

test('redacts by the profile as it is now, and reads it only after a change', () => {
  assert.equal(pii.redact('Ann __PII_FIRST_NAME__'), 'Ann __PII_FIRST_NAME__');
  assert.equal(pii.restore('__PII_FIRST_NAME__'), '__PII_FIRST_NAME__');

  ensureProfileExists(db);
  assert.equal(pii.redact('Ann: false'), 'Ann: false');
  // The value false becomes a stored entry, yet the text above keeps the word.
  assert.deepEqual(stored(), ['false']);
  setFirstName('Ann');
  assert.equal(pii.redact('Ann'), '__PII_FIRST_NAME__');
  // A save replaces the rows, so "false" is there once and not twice.
  assert.deepEqual(stored(), ['Ann', 'false']);

  const [map, before] = [pii.getMap(), writes()];
  assert.equal(pii.restore('__PII_FIRST_NAME__'), 'Ann');
  // The same object, not just an equal one: the profile has not changed, so nothing was built
  // again.
  assert.equal(pii.getMap(), map);
  assert.equal(writes(), before);

  deleteProfileData(db);
  assert.equal(pii.redact('Ann'), 'Ann');
});

test('a job keeps its placeholder when others come and go, and nobody else gets it', () => {
  ensureProfileExists(db);
  const [acme, bolt, core] = ['Acme', 'Bolt', 'Core'].map((company) => ({ id: company, company }));
  setField('Experience', [acme, bolt]);
  const letter = pii.redact('Acme, Bolt');
  assert.equal(letter, '__PII_EMPLOYER_1__, __PII_EMPLOYER_2__');
  // Without ids and in the other order: a number must follow its entry, not the position in the
  // list.
  setField('Experience', [{ company: 'Bolt' }, { company: 'Acme' }]); // as an app may save them
  assert.equal(pii.restore(letter), 'Acme, Bolt');
  setField('Experience', [core, bolt]);
  assert.equal(pii.restore(letter), '__PII_EMPLOYER_1__, Bolt');
  // Numbers 1 and 2 were given before, so Core gets 3 although Acme is gone.
  assert.equal(pii.redact('Core'), '__PII_EMPLOYER_3__');
  setField('Experience', []);
  // Has the map built while the list is empty. The numbers 1 to 3 must outlast even that, so Dune
  // gets 4.
  pii.redact('Core');
  setField('Experience', [{ company: 'Dune' }]);
  assert.equal(pii.redact('Dune'), '__PII_EMPLOYER_4__');
});

test('a map that cannot be saved is not kept', () => {
  ensureProfileExists(db);
  db.exec(`CREATE TRIGGER full BEFORE INSERT ON pii_entries BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  assert.throws(() => pii.redact('false'), /disk full/);
  // Fails again because the map is cached only after its save. Had the first call kept it, this
  // one would return a text.
  assert.throws(() => pii.redact('false'), /disk full/);
  db.exec('DROP TRIGGER full');
  assert.equal(pii.redact('false'), 'false');
});

test('goes on after the database has closed, for what fails during the shutdown', () => {
  ensureProfileExists(db);
  setFirstName('Ann');
  // Fills the cache, the only source of a map once the database is closed.
  pii.getMap();
  db.close();
  assert.equal(pii.redact('no room for Ann'), 'no room for __PII_FIRST_NAME__');
});
