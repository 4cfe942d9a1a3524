import { profileRepo } from '../../capabilities/profile/index.ts';
import type { Connection } from '../../platform/db/index.ts';

/** Of each label in the user's profile, the value. */
export function profileRecord(zivra: Connection): Record<string, unknown> {
  const fields = profileRepo.getProfile(zivra)?.fields ?? [];
  return Object.fromEntries(fields.map(({ label, value }) => [label, value]));
}
