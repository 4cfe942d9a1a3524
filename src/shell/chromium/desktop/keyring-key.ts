import { randomBytes } from 'node:crypto';

/** One secret in the system's keyring. */
export interface KeyringEntry {
  getSecret(): ArrayLike<number> | null;
  setSecret(secret: Uint8Array): void;
  deleteCredential(): boolean;
}

/**
 * The key that everything is sealed with; null when there is none and none may be made. Throws when the keyring stays
 * locked or does not answer. `trial` is an entry that nobody else uses.
 */
export function findKey(entry: KeyringEntry, trial: KeyringEntry, mayMakeKey: boolean): ArrayLike<number> | null {
  const listed = entry.getSecret();
  if (listed) return listed;
  // A locked keyring may list nothing, and a new key would then replace the one in it. Storing something unlocks it.
  trial.setSecret(Uint8Array.of(1));
  trial.deleteCredential();
  if (!entry.getSecret() && mayMakeKey) entry.setSecret(randomBytes(32));
  return entry.getSecret(); // read back, since another start may have stored its own in between
}
