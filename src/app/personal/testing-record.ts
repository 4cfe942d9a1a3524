/*
 * Stores the answers in a fresh in-memory database and reads them back, so tests cover the way
 * through the repository too. Fields without an answer keep their initial value, and an answer
 * whose label the profile doesn't have is ignored.
 */
import { randomUUID } from 'node:crypto';
import Database from 'better-sqlite3-multiple-ciphers';
import { profileRepo } from '../../capabilities/profile/index.ts';
import { PROFILE_SCHEMA } from '../../capabilities/profile/schema.ts';
import type { ProfileField } from '../../shared/sdk/index.ts';
import { profileRecord } from './profile-record.ts';

/** What forms get of a new profile with these answers, by label, and with more fields. */
export function recordOf(answers: Record<string, unknown>, more: Partial<ProfileField>[] = []): Record<string, string> {
  const db = new Database(':memory:').exec(PROFILE_SCHEMA);
  const profile = profileRepo.ensureProfileExists(db);
  const fields = profile.fields.map((it) => ({ ...it, value: answers[it.label] ?? it.value }));
  // Takes what the test leaves out from the first field, but with a new id, so the two stay
  // distinct.
  for (const field of more) fields.push({ ...fields[0]!, id: randomUUID(), ...field } as ProfileField);
  const edit = { profile: { ...profile, fields }, expectedVersion: 0, requestKey: randomUUID() };
  profileRepo.updateProfile(db, edit, new Date());
  return profileRecord(db);
}
