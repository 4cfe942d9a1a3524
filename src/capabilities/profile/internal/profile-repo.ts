/*
 * Keeps the one profile of the user in SQLite and takes edits of it. An edit runs in one
 * transaction: its key is looked up, its version compared, its values checked and completed, then
 * the profile is replaced, its version raised and a receipt stored. The version finds editors who
 * saw an older state, and the receipt finds repeats of the same request. Reading a profile first
 * reconciles its default fields, so even a read can write.
 */
import { createHash, randomUUID } from 'node:crypto';
import { type Connection, keptStatement, transaction } from '../../../platform/db/index.ts';
import { createLogger } from '../../../platform/logging/index.ts';
import { EntryError } from '../../../platform/registry/index.ts';
import type { UserProfile } from '../../../shared/sdk/index.ts';

import { getFields, reconcileDefaultFields, saveAllFields, seedDefaultFields } from './profile-fields.ts';
import { keepStoredTexts } from './stored-texts.ts';
import { checkForms, completeValue } from './value-forms.ts';

const log = createLogger('profile-db');

interface ProfileRow {
  id: string;
  created_at: string;
  updated_at: string;
  default_resume_markdown: string | null;
  default_resume_updated_at: string | null;
}

export interface ProfileEdit {
  /** The whole profile as it shall be. */
  profile: UserProfile;
  /** The version that the editor saw. */
  expectedVersion: number;
  /**
   * Chosen by the caller, one for each edit. A repeat must bring the same key and the same
   * content.
   */
  requestKey: string;
  /** The editor saw placeholders in place of the private values. */
  isFromModel?: boolean;
}

/** Tells one state of the profile from another. Every redaction asks, so it reads nothing else. */
export function getProfileVersion(db: Connection): { id: string; updatedAt: string } | null {
  const sql = 'SELECT id, updated_at AS updatedAt FROM user_profiles LIMIT 1';
  return keptStatement<[], { id: string; updatedAt: string }>(db, sql).get() ?? null;
}

export function getProfile(db: Connection): UserProfile | null {
  const row = db.prepare<[], ProfileRow>('SELECT * FROM user_profiles LIMIT 1').get();
  if (!row) return null;
  // Has to come before the fields are read. It changes field rows alone, so the profile row read
  // above stays right.
  reconcileDefaultFields(db, row.id);
  return {
    id: row.id,
    fields: getFields(db, row.id),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    defaultResumeMarkdown: row.default_resume_markdown,
    defaultResumeUpdatedAt: row.default_resume_updated_at,
    version: editVersion(db, row.id),
  };
}

export function ensureProfileExists(db: Connection): UserProfile {
  // As one: a profile row whose fields could not be written would stay without fields for ever.
  return transaction(db, () => {
    const present = getProfile(db);
    if (present) return present;
    const id = randomUUID();
    const now = new Date().toISOString();
    db.prepare('INSERT INTO user_profiles (id, created_at, updated_at) VALUES (?, ?, ?)').run(id, now, now);
    seedDefaultFields(db, id);
    const created = getProfile(db);
    if (created) return created;
    log.error('the new profile cannot be read');
    throw new Error('Profile missing after insert');
  });
}

/** Takes an edit once: a repeat with the same key and content changes nothing and gives the profile as it is now. */
export function updateProfile(db: Connection, edit: ProfileEdit, now: Date): UserProfile {
  const { profile, expectedVersion, requestKey, isFromModel } = edit;
  // Made from the profile as sent, before anything is restored or completed. JSON leaves out
  // undefined members, so the version does not count, but the order of the members does.
  const digest = createHash('sha256')
    .update(JSON.stringify({ ...profile, version: undefined }))
    .digest('hex');
  return transaction(db, () => {
    const stored = getProfile(db);
    // Looked up before the version is compared: a repeat brings the version from before its own
    // first run and would otherwise be refused as outdated.
    const known = receiptDigest(db, requestKey);
    if (known !== undefined && known !== digest) {
      throw new EntryError('invalid_args', 'This request was already used for another edit.');
    }
    if (known !== undefined && stored) return stored;
    // Without a stored profile the id is undefined and differs as well, so an edit never creates a
    // profile.
    if (stored?.id !== profile.id || stored.version !== expectedVersion) {
      throw new EntryError('invalid_args', 'Profile changed. Reload before saving.');
    }

    // The placeholders give way to the stored texts first, so that the check and the save below
    // work with the real values.
    const edited = isFromModel ? keepStoredTexts(profile, stored) : profile;
    checkForms(edited.fields, stored.fields);

    // Always later than before: whoever keeps something made from the profile looks at this time.
    const updatedAt = new Date(Math.max(now.getTime(), Date.parse(stored.updatedAt) + 1)).toISOString();
    // Fields are matched by id and not by label, since a label may occur twice. A new field has no
    // earlier form.
    const before = new Map(stored.fields.map((it) => [it.id, it]));
    const fields = edited.fields.map((it) => completeValue(it, before.get(it.id)));
    const version = upsertProfile(db, { ...edited, fields, updatedAt });
    // In the same transaction as the edit: if anything fails, no receipt stays and the key can be
    // used again.
    db.prepare(`INSERT INTO profile_edit_receipts (request_key, payload_digest, result_version, created_at)
      VALUES (?, ?, ?, ?)`).run(requestKey, digest, version, now.toISOString());
    // Read again and not taken from the edit, since the sort order and the reconciled fields come
    // from the database.
    return getProfile(db)!;
  });
}

/** Replaces the profile and all its fields. Returns the new edit version. */
export function upsertProfile(db: Connection, profile: UserProfile): number {
  // The row, the fields and the version are separate writes. The caller's transaction makes them
  // one, as in updateProfile.
  db.prepare(`INSERT INTO user_profiles
    (id, created_at, updated_at, default_resume_markdown, default_resume_updated_at)
    VALUES (?, ?, ?, ?, ?)
    ON CONFLICT (id) DO UPDATE SET
    created_at = excluded.created_at,
    updated_at = excluded.updated_at,
    default_resume_markdown = excluded.default_resume_markdown,
    default_resume_updated_at = excluded.default_resume_updated_at`).run(
    profile.id,
    profile.createdAt,
    profile.updatedAt,
    profile.defaultResumeMarkdown ?? null,
    profile.defaultResumeUpdatedAt ?? null,
  );
  saveAllFields(db, profile.id, profile.fields);
  return bumpProfileVersion(db, profile.id);
}

export function bumpProfileVersion(db: Connection, profileId: string): number {
  // The first edit finds no row, counts from 0 and stores 1.
  const version = editVersion(db, profileId) + 1;
  db.prepare(`INSERT INTO profile_edit_versions (profile_id, version) VALUES (?, ?)
    ON CONFLICT (profile_id) DO UPDATE SET version = excluded.version`).run(profileId, version);
  return version;
}

/**
 * The count has a table of its own, so replacing the profile row does not set it back.
 */
function editVersion(db: Connection, profileId: string): number {
  const sql = 'SELECT version FROM profile_edit_versions WHERE profile_id = ?';
  return db.prepare<[string], number>(sql).pluck().get(profileId) ?? 0;
}

/**
 * Undefined means that no edit with this key was completed.
 */
function receiptDigest(db: Connection, requestKey: string): string | undefined {
  const sql = 'SELECT payload_digest FROM profile_edit_receipts WHERE request_key = ?';
  return db.prepare<[string], string>(sql).pluck().get(requestKey);
}
