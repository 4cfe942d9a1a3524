/*
 * Exports a profile and empties its tables, both on the connection the caller passes in. An export
 * without a stored profile has `profile: null` if getProfile finds none.
 */
import type { Connection } from '../../../platform/db/index.ts';
import type { UserProfile } from '../../../shared/sdk/index.ts';
import { getProfile } from './profile-repo.ts';

export function exportProfileData(db: Connection): { profile: UserProfile | null } {
  return { profile: getProfile(db) };
}

/** Part of a larger deletion, whose transaction the caller holds. */
export function deleteProfileData(db: Connection): void {
  // Fields go before the profiles they reference. The pii and edit tables have no foreign key, so
  // no cascade would empty them and each must be named here.
  for (const table of [
    'profile_fields',
    'user_profiles',
    'pii_entries',
    'pii_numbers',
    'profile_edit_versions',
    'profile_edit_receipts',
  ]) {
    db.exec(`DELETE FROM ${table}`);
  }
}
