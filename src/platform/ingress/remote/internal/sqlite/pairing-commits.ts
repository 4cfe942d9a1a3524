/*
 * Records approved pairings and follows each until the cloud has given its grant or refused it. A
 * commit first retires what the same phone had before, then stores the key, the invitation and an
 * entry for the grant to come, all in one transaction. A caller then works through the pending
 * activations and reports each as activated or expired. The grant entry is shared with the
 * withdrawal of older grants, so each step here takes care not to lose an id that the cloud still
 * has to withdraw.
 */
import { type Connection, transaction } from '../../../../db/index.ts';
import { MAX_PINS } from '../connector/port-contract.ts';
import { activePhonePins, revokePairedPhone } from './paired-phones.ts';

// An approved phone is trusted here first. The grant with which the cloud lets it reach this desktop follows.

export interface PairingCommit {
  environment: string;
  invitationId: string;
  fingerprint: string;
  accountId: string;
  phoneInstallationId: string;
  /** As base64url. */
  publicKey: string;
  approvedAt: string;
  expiresAt: string;
}

export interface PendingActivation {
  invitationId: string;
  fingerprint: string;
  phoneInstallationId: string;
}

export interface CloudGrant {
  grantId: string;
  grantVersion: number;
}

/**
 * The last two fields come from an outer join and are null when the key has no grant entry. The
 * grant id is also null while a grant is still awaited.
 */
interface KnownKey {
  status: 'active' | 'revoked';
  phone_installation_id: string;
  grant_id: string | null;
  cloud_revoke_state: string | null;
}

/** Stores all of it or nothing. Of one phone, only the newest key and the newest invitation count from now on. */
export function commitPairing(db: Connection, commit: PairingCommit): void {
  transaction(db, () => {
    // Has to come first: it turns the phone's own key to revoked, so that pairing again with it
    // passes the next check, and it frees the phone's place before the count.
    retireEarlierPairings(db, commit);
    const known = knownKey(db, commit);
    // A key that is still active here belongs to another phone or another account.
    if (known?.status === 'active') throw new Error('this key is already paired');
    // A pending withdrawal without an id does not hold the key back, as no grant is stored that
    // could be lost. The same phone may go on in any case, because its next grant replaces the old
    // one.
    const awaitsRemoval = known?.cloud_revoke_state === 'pending' && known.grant_id !== null;
    if (awaitsRemoval && known.phone_installation_id !== commit.phoneInstallationId) {
      throw new Error('the old grant of this key awaits cloud removal');
    }
    storePhone(db, commit, known !== undefined);
    // Counted with the new phone already stored, so the limit itself is allowed and one more is
    // not. The error undoes everything above, the retired pairings included.
    if (activePhonePins(db, commit.environment).length > MAX_PINS) throw new Error('too many phones are paired');
    storeCommit(db, commit);
  });
}

/**
 * Revokes the phone's active keys and then expires its pending invitations. The second search is
 * needed on its own, since a phone that was removed earlier has no active key but may still have
 * an invitation waiting. The time of the new approval serves as the time of both changes.
 */
function retireEarlierPairings(
  db: Connection,
  { environment, accountId, phoneInstallationId, approvedAt }: PairingCommit,
): void {
  const earlier = db
    .prepare(
      `SELECT peer_fingerprint FROM remote_paired_phones
       WHERE environment = ? AND account_id = ? AND phone_installation_id = ? AND status = 'active'`,
    )
    .pluck()
    .all(environment, accountId, phoneInstallationId) as string[];
  for (const fingerprint of earlier) revokePairedPhone(db, environment, fingerprint, approvedAt);
  const pending = db
    .prepare(
      `SELECT invitation_id FROM remote_pairing_commits
       WHERE environment = ? AND phone_installation_id = ? AND activation_state = 'pending'`,
    )
    .pluck()
    .all(environment, phoneInstallationId) as string[];
  for (const invitationId of pending) expireActivation(db, environment, invitationId, approvedAt);
}

/**
 * Finds revoked keys as well, and gives undefined only for a key that has no row in this
 * environment.
 */
function knownKey(db: Connection, { environment, fingerprint }: PairingCommit): KnownKey | undefined {
  return db
    .prepare(
      `SELECT phone.status, phone.phone_installation_id, cloud.grant_id, cloud.cloud_revoke_state
       FROM remote_paired_phones phone
       LEFT JOIN remote_phone_grants cloud
         ON cloud.environment = phone.environment AND cloud.peer_fingerprint = phone.peer_fingerprint
       WHERE phone.environment = ? AND phone.peer_fingerprint = ?`,
    )
    .get(environment, fingerprint) as KnownKey | undefined;
}

function storePhone(db: Connection, commit: PairingCommit, isKnown: boolean): void {
  const { environment, fingerprint, accountId, phoneInstallationId, publicKey, approvedAt } = commit;
  // Both statements take their values in this one order, so a change to the columns of one must be
  // made in the other and here.
  const values = [accountId, phoneInstallationId, publicKey, approvedAt, environment, fingerprint];
  // A known key keeps its row, and its version goes on counting instead of starting at 1 again.
  // Capabilities are emptied, so nothing granted under the earlier pairing carries over.
  const sql = isKnown
    ? `UPDATE remote_paired_phones SET account_id = ?, phone_installation_id = ?, public_key = ?, approved_at = ?,
         capabilities = '[]', status = 'active', revoked_at = NULL, policy_version = policy_version + 1
       WHERE environment = ? AND peer_fingerprint = ?`
    : `INSERT INTO remote_paired_phones (account_id, phone_installation_id, public_key, approved_at, environment,
         peer_fingerprint, capabilities, status, policy_version) VALUES (?, ?, ?, ?, ?, ?, '[]', 'active', 1)`;
  db.prepare(sql).run(...values);
}

/**
 * The invitation goes in by a plain insert, so one that was used before fails and undoes the whole
 * pairing. The grant entry is updated if the key has one. In that update SQLite reads the old
 * values on the right-hand side, whatever the order of the assignments: an entry pending with an
 * id keeps both, while one that is done loses its id and becomes none.
 */
function storeCommit(db: Connection, commit: PairingCommit): void {
  const { environment, invitationId, fingerprint, phoneInstallationId, approvedAt, expiresAt } = commit;
  db.prepare(
    `INSERT INTO remote_pairing_commits (invitation_id, environment, peer_fingerprint, phone_installation_id,
       activation_state, expires_at, created_at, updated_at) VALUES (?, ?, ?, ?, 'pending', ?, ?, ?)`,
  ).run(invitationId, environment, fingerprint, phoneInstallationId, expiresAt, approvedAt, approvedAt);
  // A grant that still awaits its removal stays known until then.
  db.prepare(
    `INSERT INTO remote_phone_grants (environment, peer_fingerprint, invitation_id, updated_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (environment, peer_fingerprint) DO UPDATE SET
       invitation_id = excluded.invitation_id,
       updated_at = excluded.updated_at,
       grant_id = CASE WHEN cloud_revoke_state = 'pending' THEN grant_id END,
       grant_version = CASE WHEN cloud_revoke_state = 'pending' THEN grant_version END,
       cloud_revoke_state =
         CASE WHEN cloud_revoke_state = 'pending' AND grant_id IS NOT NULL THEN 'pending' ELSE 'none' END`,
  ).run(environment, fingerprint, invitationId, approvedAt);
}

/**
 * Oldest first. The status of the phone is not looked at, so the invitation of a removed phone
 * still appears, and its grant is then stored as one to withdraw.
 */
export function pendingActivations(db: Connection, environment: string): PendingActivation[] {
  return db
    .prepare(
      `SELECT invitation_id AS invitationId, peer_fingerprint AS fingerprint,
         phone_installation_id AS phoneInstallationId FROM remote_pairing_commits
       WHERE environment = ? AND activation_state = 'pending' ORDER BY created_at`,
    )
    .all(environment) as PendingActivation[];
}

/** Null when nothing here wants the grant any more. */
export function markActivated(
  db: Connection,
  environment: string,
  invitationId: string,
  { grantId, grantVersion }: CloudGrant,
  now: string,
): { fingerprint: string; active: boolean } | null {
  return transaction(db, () => {
    // Fits both tables, as each has these two columns; the environment comes before the invitation
    // in the values.
    const ofCommit = 'WHERE environment = ? AND invitation_id = ?';
    db.prepare(
      `UPDATE remote_pairing_commits SET activation_state = 'activated', updated_at = ?
       ${ofCommit} AND activation_state = 'pending'`,
    ).run(now, environment, invitationId);
    // Read back instead of counting changes, so a repeated report of the same activation goes on
    // like the first. An expired invitation or an unknown one ends with null.
    const state = db
      .prepare(`SELECT activation_state FROM remote_pairing_commits ${ofCommit}`)
      .pluck()
      .get(environment, invitationId);
    if (state !== 'activated') return null;
    const phone = db
      .prepare(
        `SELECT phone.peer_fingerprint AS fingerprint, phone.status FROM remote_phone_grants cloud
         JOIN remote_paired_phones phone
           ON phone.environment = cloud.environment AND phone.peer_fingerprint = cloud.peer_fingerprint
         WHERE cloud.environment = ? AND cloud.invitation_id = ?`,
      )
      .get(environment, invitationId) as { fingerprint: string; status: string } | undefined;
    // The entry may belong to a newer invitation by now. If a phone pairs again with its key and
    // the first activation is reported once more, the first invitation matches no entry, and the
    // newer pairing is left alone.
    if (!phone) return null;
    // With the new grant the cloud has ended the phone's older one, whatever was still to be done about that.
    const active = phone.status === 'active';
    // For a removed phone the grant is stored as pending together with its id, which puts it on
    // the list of grants to withdraw. For an active one, a state left over from the older grant is
    // cleared.
    db.prepare(
      `UPDATE remote_phone_grants SET grant_id = ?, grant_version = ?, cloud_revoke_state = ?, updated_at = ?
       ${ofCommit}`,
    ).run(grantId, grantVersion, active ? 'none' : 'pending', now, environment, invitationId);
    return { fingerprint: phone.fingerprint, active };
  });
}

/** The cloud refused the activation for good. */
export function markActivationExpired(db: Connection, environment: string, invitationId: string, now: string): void {
  // The invitation and the grant entry change together or not at all.
  transaction(db, () => expireActivation(db, environment, invitationId, now));
}

/**
 * Opens no transaction of its own, so its callers have to provide one. An invitation that is
 * already activated or expired keeps its state.
 */
function expireActivation(db: Connection, environment: string, invitationId: string, now: string): void {
  db.prepare(
    `UPDATE remote_pairing_commits SET activation_state = 'expired', updated_at = ?
     WHERE environment = ? AND invitation_id = ? AND activation_state = 'pending'`,
  ).run(now, environment, invitationId);
  // Touches only an entry without an id. If a phone paired again while its old grant was pending
  // and the new activation fails, the old id is still there, so the entry stays pending and the
  // withdrawal goes on.
  db.prepare(
    `UPDATE remote_phone_grants SET cloud_revoke_state = 'not_needed', updated_at = ?
     WHERE environment = ? AND invitation_id = ? AND grant_id IS NULL AND cloud_revoke_state IN ('none', 'pending')`,
  ).run(now, environment, invitationId);
}
