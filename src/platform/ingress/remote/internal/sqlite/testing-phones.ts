/*
 * Builds an in-memory database with a bound desktop, and pairing commits that fit it. The row has
 * to be switched on before it is bound, because binding only updates an existing row. The exported
 * constants let a test name the same environment, account and installation.
 */
import { createHash, randomUUID } from 'node:crypto';
import { type Connection, openConnection } from '../../../../db/index.ts';
import { REMOTE_ACCESS_GRANTS_SCHEMA, REMOTE_ACCESS_SCHEMA } from '../../schema.ts';
import type { PairingCommit } from './pairing-commits.ts';
import { bindRemoteAccount, setRemoteEnabled } from './remote-state.ts';

export const ENVIRONMENT = 'development';
export const ACCOUNT = randomUUID();
export const DESKTOP = randomUUID();
export const START = '2030-01-01T00:00:00.000Z';

/** A database of a desktop that is bound and turned on. */
export function boundDatabase(): Connection {
  const db = openConnection(':memory:', null).exec(REMOTE_ACCESS_SCHEMA + REMOTE_ACCESS_GRANTS_SCHEMA);
  setRemoteEnabled(db, ENVIRONMENT, true, START);
  bindRemoteAccount(db, ENVIRONMENT, { accountId: ACCOUNT, installationId: DESKTOP }, START);
  return db;
}

/** The approval of a phone with this key. */
export function approval(key: string, phoneInstallationId: string, more: Partial<PairingCommit> = {}): PairingCommit {
  // The same key text gives the same public key and fingerprint in each call, while the invitation
  // id is new unless given in more. SHA-256 in hex has 64 characters, the length that
  // remote_paired_phones checks for.
  const publicKey = createHash('sha256').update(key).digest();
  return {
    ...{ environment: ENVIRONMENT, invitationId: randomUUID(), accountId: ACCOUNT, phoneInstallationId },
    ...{
      publicKey: publicKey.toString('base64url'),
      fingerprint: createHash('sha256').update(publicKey).digest('hex'),
    },
    ...{ approvedAt: START, expiresAt: '2030-01-01T00:05:00.000Z', ...more },
  };
}
