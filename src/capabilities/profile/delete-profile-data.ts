import type { Connection } from '../../platform/db/index.ts';

/** Part of a larger deletion, whose transaction the caller holds. */
export function deleteProfileData(db: Connection): void {
  for (const table of [
    'profile_fields',
    'user_profiles',
    'pii_entries',
    'profile_edit_versions',
    'profile_edit_receipts',
  ]) {
    db.exec(`DELETE FROM ${table}`);
  }
}
