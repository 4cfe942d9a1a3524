import assert from 'node:assert/strict';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { PROFILE_SCHEMA } from '../schema.ts';

process.env.LOG_LEVEL = 'trace'; // read when the modules below load
const { setFileWriter } = await import('../../../platform/logging/index.ts');
const { PiiService } = await import('./pii-service.ts');
const { getProfile, updateProfile } = await import('./profile-repo.ts');
const { textsOf } = await import('./stored-texts.ts');
const { resetProfileTestData } = await import('./testing/reset-profile-test-data.ts');

test('no value of the profile is in the log, whatever the level and whatever fails', () => {
  const lines: string[] = [];
  setFileWriter((line) => lines.push(line));
  const db = new Database(':memory:');
  db.exec(PROFILE_SCHEMA);
  resetProfileTestData(db);
  const profile = getProfile(db)!;
  const values = textsOf(profile.fields.map((it) => it.value));

  const pii = new PiiService(db);
  for (const value of values) pii.restore(pii.redact(`It says ${value}.`));
  const edit = { profile, expectedVersion: 0, requestKey: 'first', isFromModel: true };
  updateProfile(db, edit, new Date());
  assert.throws(() => updateProfile(db, { ...edit, requestKey: 'second' }, new Date()), { code: 'invalid_args' });
  const twice = { ...profile, fields: [...profile.fields, ...profile.fields] };
  const failing = { profile: twice, expectedVersion: 1, requestKey: 'third' };
  assert.throws(() => updateProfile(db, failing, new Date()), /UNIQUE/);
  db.exec("UPDATE profile_fields SET value = 'Avery Lindgrove' WHERE label = 'Phone'");
  getProfile(db);

  const log = lines.join('\n');
  assert.match(log, /redacted: First Name/);
  assert.match(log, /the value of Phone is no JSON/);
  const found = values.filter((it) => it.length > 4 && log.includes(it)); // a short one may be part of any word
  assert.deepEqual(found, []);
});
