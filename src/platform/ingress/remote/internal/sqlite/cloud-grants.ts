/*
 * Keeps track of which grants the cloud still has to withdraw. A caller reads the pending ones,
 * has them withdrawn and then marks each as done.
 */
import type { Connection } from '../../../../db/index.ts';

export interface GrantToRemove {
  fingerprint: string;
  grantId: string;
}

/**
 * A removed phone whose grant has not come yet is pending too, but is left out here because there
 * is no id to withdraw. It appears once activation stores one.
 */
export function pendingCloudRevocations(db: Connection, environment: string): GrantToRemove[] {
  return db
    .prepare(
      `SELECT peer_fingerprint AS fingerprint, grant_id AS grantId FROM remote_phone_grants
       WHERE environment = ? AND cloud_revoke_state = 'pending' AND grant_id IS NOT NULL`,
    )
    .all(environment) as GrantToRemove[];
}

/** Only of this grant: the phone may have paired again meanwhile and have another one. */
export function markCloudRevoked(
  db: Connection,
  environment: string,
  { fingerprint, grantId }: GrantToRemove,
  now: string,
): void {
  db.prepare(
    `UPDATE remote_phone_grants SET cloud_revoke_state = 'done', updated_at = ?
     WHERE environment = ? AND peer_fingerprint = ? AND grant_id = ? AND cloud_revoke_state = 'pending'`,
  ).run(now, environment, fingerprint, grantId);
}

/** Every grant that the cloud may still honour. */
export function grantsToRevoke(db: Connection, environment: string): string[] {
  // Grants of active phones are included, whatever their revocation state, so this list can be
  // longer than that of the pending ones.
  return db
    .prepare(
      `SELECT cloud.grant_id FROM remote_phone_grants cloud
       JOIN remote_paired_phones phone
         ON phone.environment = cloud.environment AND phone.peer_fingerprint = cloud.peer_fingerprint
       WHERE cloud.environment = ? AND cloud.grant_id IS NOT NULL
         AND (phone.status = 'active' OR cloud.cloud_revoke_state = 'pending')`,
    )
    .pluck()
    .all(environment) as string[];
}
