/*
 * Keeps one account session and one onboarding flag in the settings it is given. A session is
 * turned into JSON, encrypted by the secret store and written as base64; loading takes the same
 * steps backwards and ends with a schema check. Loading and saving first ask whether the secret
 * store is usable, while the flag is plain text and does without it. Nothing is cached here, so
 * each call sees what the settings hold at that moment.
 */
import Type, { type Static } from 'typebox';
import { LowerUuid, matchesSchema } from '../../../shared/sdk/index.ts';
import { orNull, text } from '../../../shared/sdk/schemas.ts';
import type { SecretStore } from '../../../shell/types.ts';
import type { ScopedSettings } from '../../db/index.ts';
import { isSecretStoreUsable } from '../../secrets/index.ts';

const SESSION_KEY = 'zivra-account.session';
const DONE_KEY = 'zivra-account.onboarding-done';

const Session = Type.Object({ accountId: LowerUuid, email: orNull(text(0, 254)), refreshToken: text(1, 4_096) });
/**
 * The version exists only in the stored form. A record with another `v` fails the check, and
 * `load` then deletes it.
 */
const StoredSession = Type.Intersect([Type.Object({ v: Type.Literal(1) }), Session]);

export type AccountSession = Static<typeof Session>;

/** The session, sealed by the secret store, and whether the user has been through the first screens. */
export class AccountStore {
  readonly #settings: ScopedSettings;
  readonly #secrets: SecretStore;
  readonly #platform: NodeJS.Platform;

  constructor(settings: ScopedSettings, secrets: SecretStore, platform: NodeJS.Platform = process.platform) {
    this.#settings = settings;
    this.#secrets = secrets;
    this.#platform = platform;
  }

  available(): boolean {
    return isSecretStoreUsable(this.#secrets, this.#platform);
  }

  /** What keeps it from being available. */
  problem(): 'missing' | 'locked' | undefined {
    if (this.available()) return undefined;
    return this.#secrets.isLocked() ? 'locked' : 'missing';
  }

  load(): AccountSession | null {
    const sealed = this.#settings.get(SESSION_KEY);
    if (sealed === null || !this.available()) return null; // a later run may be able to open it
    try {
      return parseSession(this.#secrets.decrypt(Buffer.from(sealed, 'base64')));
    } catch {
      // Reached when decryption, JSON parsing or the schema check throws. The entry goes, so that
      // the next load finds nothing instead of failing again.
      this.#settings.delete(SESSION_KEY);
      return null;
    }
  }

  /** False when nothing was stored, since nothing would protect it. */
  save({ accountId, email, refreshToken }: AccountSession): boolean {
    if (!this.available()) {
      // An earlier session must not stay behind, or a later load could bring back an account that
      // has since been replaced.
      this.#settings.delete(SESSION_KEY);
      return false;
    }
    const sealed = this.#secrets.encrypt(JSON.stringify({ v: 1, accountId, email, refreshToken }));
    this.#settings.set(SESSION_KEY, sealed.toString('base64'));
    return true;
  }

  clear(): void {
    this.#settings.delete(SESSION_KEY);
    this.#settings.delete(DONE_KEY);
  }

  done(): boolean {
    return this.#settings.get(DONE_KEY) === 'true';
  }

  setDone(done: boolean): void {
    if (done) this.#settings.set(DONE_KEY, 'true');
    else this.#settings.delete(DONE_KEY);
  }
}

function parseSession(json: string): AccountSession {
  const stored: unknown = JSON.parse(json);
  if (!matchesSchema(StoredSession, stored)) throw new Error('not a stored session');
  // Picked one by one, so that `v` stays out of the session that callers get.
  const { accountId, email, refreshToken } = stored;
  return { accountId, email, refreshToken };
}
