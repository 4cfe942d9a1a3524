import { type Connection, keptStatement, transaction } from '../../../../db/index.ts';

// The keys of phones that were ever approved. A removed one stays, revoked, so that it is never taken for a new phone.

export interface PhonePin {
  phoneInstallationId: string;
  publicKey: string;
}

export interface PhoneRecord {
  fingerprint: string;
  phoneInstallationId: string;
  status: 'active' | 'revoked';
  approvedAt: string;
  activation: 'pending' | 'activated' | 'expired' | null;
  cloudRevoke: 'none' | 'pending' | 'done' | 'not_needed';
}

export function isActivePeer(db: Connection, environment: string, fingerprint: string): boolean {
  return peerBinding(db, environment, fingerprint) !== null;
}

export function peerBinding(
  db: Connection,
  environment: string,
  fingerprint: string,
): { phoneInstallationId: string; accountId: string } | null {
  // Asked before everything that a phone gets.
  const row = keptStatement<[string, string], { phone_installation_id: string; account_id: string }>(
    db,
    `SELECT * FROM remote_paired_phones WHERE environment = ? AND peer_fingerprint = ? AND status = 'active'`,
  ).get(environment, fingerprint);
  return row ? { phoneInstallationId: row.phone_installation_id, accountId: row.account_id } : null;
}

export function activePhonePins(db: Connection, environment: string): PhonePin[] {
  return db
    .prepare(
      `SELECT phone_installation_id AS phoneInstallationId, public_key AS publicKey FROM remote_paired_phones
       WHERE environment = ? AND status = 'active' ORDER BY approved_at`,
    )
    .all(environment) as PhonePin[];
}

/**
 * Refuses the phone from now on, and has the cloud withdraw its grant later. False when no active phone has this key.
 * A grant that was never given, or is withdrawn already, needs nothing more.
 */
export function revokePairedPhone(db: Connection, environment: string, fingerprint: string, now: string): boolean {
  return transaction(db, () => {
    const { changes } = db
      .prepare(
        `UPDATE remote_paired_phones SET status = 'revoked', revoked_at = ?, policy_version = policy_version + 1
         WHERE environment = ? AND peer_fingerprint = ? AND status = 'active'`,
      )
      .run(now, environment, fingerprint);
    if (changes === 0) return false;
    db.prepare(
      `UPDATE remote_phone_grants SET cloud_revoke_state = 'pending', updated_at = ?
       WHERE environment = ? AND peer_fingerprint = ? AND cloud_revoke_state = 'none'`,
    ).run(now, environment, fingerprint);
    return true;
  });
}

/** Those that are active, and those that the service in the cloud still knows. */
export function listPhones(db: Connection, environment: string): PhoneRecord[] {
  return db
    .prepare(
      `SELECT phone.peer_fingerprint AS fingerprint, phone.phone_installation_id AS phoneInstallationId, phone.status,
         phone.approved_at AS approvedAt, pairing.activation_state AS activation,
         COALESCE(cloud.cloud_revoke_state, 'none') AS cloudRevoke
       FROM remote_paired_phones phone
       LEFT JOIN remote_phone_grants cloud
         ON cloud.environment = phone.environment AND cloud.peer_fingerprint = phone.peer_fingerprint
       LEFT JOIN remote_pairing_commits pairing
         ON pairing.environment = cloud.environment AND pairing.invitation_id = cloud.invitation_id
       WHERE phone.environment = ? AND (phone.status = 'active' OR cloud.cloud_revoke_state = 'pending')
       ORDER BY phone.approved_at, phone.rowid`,
    )
    .all(environment) as PhoneRecord[];
}
