/*
 * Keeps all accounts as one JSON catalog, sealed and base64-encoded under a version prefix in a
 * single setting. Reading and writing apply the same catalog rules and size limit, so what write
 * accepts list can read back with the same sealer. Each call goes to the settings again. Failures
 * come out as one of three messages: protection is unavailable, storage is unreadable or storage
 * is full.
 */
import Type, { type Static } from 'typebox';
import { holds } from '../../../shared/guarded.ts';
import { matchesSchema } from '../../../shared/sdk/index.ts';
import { closed } from '../../../shared/sdk/schemas.ts';
import type { ScopedSettings } from '../../db/index.ts';
import { EntryError } from '../../registry/index.ts';
import { AccountRecord } from './account.ts';

const KEY = 'accounts.vault';
const PREFIX = 'v1:';
const MAX_CATALOG_BYTES = 1_048_576;
/**
 * Base64 turns 3 bytes into 4 characters, so a full catalog takes about 1.4 million; twice the
 * size leaves room for what the sealer adds.
 */
const MAX_ENVELOPE_LENGTH = 2 * MAX_CATALOG_BYTES;
export const MAX_ACCOUNTS = 100;

const Catalog = closed({ version: Type.Literal(1), accounts: Type.Array(AccountRecord, { maxItems: MAX_ACCOUNTS }) });
type Catalog = Static<typeof Catalog>;

/** Encrypts with a key that only this user of this computer has. */
export interface AccountSealer {
  available(): boolean;
  seal(text: string): Buffer;
  open(sealed: Buffer): string;
}

/**
 * Every account in one sealed setting. Nothing of it stays in memory, and what cannot be read is left as it is until
 * the user deletes all data.
 */
export class AccountVault {
  readonly #settings: ScopedSettings;
  readonly #sealer: AccountSealer;

  constructor(settings: ScopedSettings, sealer: AccountSealer) {
    this.#settings = settings;
    this.#sealer = sealer;
  }

  available(): boolean {
    return holds(() => this.#sealer.available());
  }

  list(): AccountRecord[] {
    const envelope = this.#settings.get(KEY);
    // Comes before the protection check, so an empty vault can be listed without a working sealer.
    if (envelope === null) return [];
    if (!this.available()) throw unprotected();
    try {
      return this.#open(envelope).accounts;
    } catch {
      // Whatever fails inside, be it the seal, the JSON or the schema, gives the same error,
      // without its details.
      throw unreadable();
    }
  }

  write(accounts: readonly AccountRecord[]): void {
    if (!this.available()) throw unprotected();
    const catalog = { version: 1, accounts };
    // Throws before anything is stored, so a duplicate account cannot make the saved catalog
    // unreadable.
    validateCatalog(catalog);
    const text = JSON.stringify(catalog);
    // Counts bytes, not characters: '愛' is one character but three bytes.
    if (Buffer.byteLength(text) > MAX_CATALOG_BYTES) throw new EntryError('unavailable', 'Account storage is full');
    // The seal is made before set is called, so a failing sealer leaves the old envelope in place.
    this.#settings.set(KEY, this.#seal(text));
  }

  /** Works for an envelope that nobody can open, too. */
  clear(): void {
    this.#settings.delete(KEY);
  }

  #open(envelope: string): Catalog {
    if (envelope.length > MAX_ENVELOPE_LENGTH || !envelope.startsWith(PREFIX)) throw unreadable();
    const encoded = envelope.slice(PREFIX.length);
    const sealed = Buffer.from(encoded, 'base64');
    // The decoder skips what is not base64; only the text that encodes these very bytes is ours.
    if (sealed.length === 0 || sealed.toString('base64') !== encoded) throw unreadable();
    const text = this.#sealer.open(sealed);
    // An envelope within its own limit can still hold more than 1 MiB of text, so the opened text
    // is measured too.
    if (Buffer.byteLength(text) > MAX_CATALOG_BYTES) throw unreadable();
    const catalog: unknown = JSON.parse(text);
    validateCatalog(catalog);
    return catalog;
  }

  #seal(text: string): string {
    let sealed: Buffer;
    try {
      sealed = this.#sealer.seal(text);
    } catch {
      throw unprotected();
    }
    const envelope = PREFIX + sealed.toString('base64');
    if (sealed.length === 0 || envelope.length > MAX_ENVELOPE_LENGTH) throw unprotected();
    return envelope;
  }
}

function validateCatalog(value: unknown): asserts value is Catalog {
  if (!matchesSchema(Catalog, value)) throw unreadable();
  const { accounts } = value;
  const ids = new Set(accounts.map(({ id }) => id));
  // A subject has to be unique within its provider only; two providers may use the same one.
  const subjects = new Set(accounts.map(({ providerId, subject }) => `${providerId} ${subject}`));
  const areNamed = accounts.every(({ label, subject }) => label.trim() !== '' && subject.trim() !== '');
  // A set smaller than the list means that a value occurred twice.
  if (ids.size < accounts.length || subjects.size < accounts.length || !areNamed) throw unreadable();
}

function unreadable(): EntryError {
  return new EntryError('unavailable', 'Account storage is unreadable');
}

function unprotected(): EntryError {
  return new EntryError('unavailable', 'Account protection is unavailable');
}
