import { randomUUID } from 'node:crypto';
import { type Connection, transaction } from '../../../platform/db/index.ts';
import { createLogger } from '../../../platform/logging/index.ts';
import type { PiiEntry } from './pii-entries.ts';

const log = createLogger('profile-db');

/** Replaces the stored map of a profile. */
export function saveEntries(db: Connection, profileId: string, entries: readonly PiiEntry[]): void {
  const now = new Date().toISOString();
  transaction(db, () => {
    db.prepare('DELETE FROM pii_entries WHERE profile_id = ?').run(profileId);
    const insert = db.prepare(`INSERT INTO pii_entries
      (id, profile_id, label, original_value, replacement, pii_type, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?)`);
    for (const { label, original, replacement, piiType } of entries) {
      insert.run(randomUUID(), profileId, label, original, replacement, piiType, now, now);
    }
  });
  log.debug(`PII entries saved: ${entries.length}`);
}
