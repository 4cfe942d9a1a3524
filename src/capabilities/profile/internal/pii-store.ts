/*
 * Keeps what the map of a profile needs in two tables. The numbers of list entries are read or
 * given first, as the placeholders are made with them; the finished entries are saved afterwards.
 * Entries are replaced as a whole, while numbers are only added.
 */
import { randomUUID } from 'node:crypto';
import { type Connection, transaction } from '../../../platform/db/index.ts';
import { createLogger } from '../../../platform/logging/index.ts';
import type { ProfileField } from '../../../shared/sdk/index.ts';
import { type EntryNumbers, member, type PiiEntry } from './pii-entries.ts';

const log = createLogger('profile-db');

/** Replaces the stored map of a profile. */
export function saveEntries(db: Connection, profileId: string, entries: readonly PiiEntry[]): void {
  const now = new Date().toISOString();
  // If an insert fails, the delete is undone too, and the former map stays stored.
  transaction(db, () => {
    db.prepare('DELETE FROM pii_entries WHERE profile_id = ?').run(profileId);
    const insert = db.prepare(`INSERT INTO pii_entries
      (id, profile_id, label, original_value, replacement, pii_type, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)`);
    for (const { label, original, replacement, piiType } of entries) {
      insert.run(randomUUID(), profileId, label, original, replacement, piiType, now, now);
    }
  });
  // Only the count, as the values are private.
  log.debug(`PII entries saved: ${entries.length}`);
}

/**
 * The numbers of all jobs and schools. Chats keep the placeholders with them, so each stays with its entry, and that of a
 * removed one is never given again.
 */
export function numberEntries(db: Connection, profileId: string, fields: readonly ProfileField[]): EntryNumbers {
  const known = db.prepare<[string, string], { entryId: string; number: number }>(
    'SELECT entry_id AS entryId, number FROM pii_numbers WHERE profile_id = ? AND field_id = ?',
  );
  const insert = db.prepare('INSERT INTO pii_numbers (profile_id, field_id, entry_id, number) VALUES (?, ?, ?, ?)');
  return transaction(db, () => {
    const lists = fields.filter(({ value }) => Array.isArray(value));
    return new Map(
      lists.map(({ id, value }) => {
        const numbers = new Map(known.all(profileId, id).map(({ entryId, number }) => [entryId, number]));
        for (const entry of value as unknown[]) {
          // An entry without an id gets no number here, as nothing could find it again.
          const entryId = member(entry, 'id');
          if (!entryId || numbers.has(entryId)) continue;
          // Counts removed entries, too: after 1, 2 and 3 comes 4, even if none of them is left in
          // the list. The 0 lets an empty list begin at 1.
          const number = Math.max(0, ...numbers.values()) + 1;
          // Must be set before the next round, or the next new entry would get the same number.
          numbers.set(entryId, number);
          insert.run(profileId, id, entryId, number);
        }
        return [id, numbers];
      }),
    );
  });
}
