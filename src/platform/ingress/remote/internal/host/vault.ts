/*
 * Stores secrets as sealed JSON files in one folder, one file for each slot and environment. Every
 * read and write first asks whether the storage is protected, then checks type and mode of the
 * folder and the file before contents are touched. A read decrypts, parses and compares the
 * record's own slot and environment with those asked for; a write seals the record and swaps the
 * whole file in. Nothing is cached, so each call sees what is on the disk. Checks that fail
 * surface as `VaultError`, while other file system errors pass through unchanged.
 */
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  closeSync,
  fsyncSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  type Stats,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import Type, { type Static } from 'typebox';
import { matchesSchema } from '../../../../../shared/sdk/index.ts';
import { closed, LowerUuid } from '../../../../../shared/sdk/schemas.ts';
import { fromBase64Url, toBase64Url } from '../protocol/bytes.ts';
import { type KeyPair, randomX25519KeyPair, x25519KeyPair } from '../secure-session/noise-crypto.ts';
import { type VaultStorage, vaultStatus } from './protection.ts';

/**
 * Enforced on both sides: `#write` refuses a sealed record above it and `#hasFile` refuses to read
 * a larger file, so the two must keep sharing one limit.
 */
const MAX_FILE_BYTES = 4_096;
const FOLDER_MODE = 0o700;
const FILE_MODE = 0o600;

/** With which the desktop proves itself to the access service. */
export const InstallationCredential = closed({
  installationId: LowerUuid,
  credential: Type.String({ pattern: '^[!-~]{16,512}$' }),
});
export type InstallationCredential = Static<typeof InstallationCredential>;

type Slot = 'identity' | 'installation';

export class VaultError extends Error {
  override readonly name = 'VaultError';
  /**
   * `unsafe_file` is about the entry on disk (type, mode, size, or a folder that outlives
   * `clearAll`); `corrupt` is about content, and also covers a credential or record that is
   * refused before it is written.
   */
  readonly code: 'unprotected' | 'unsafe_file' | 'corrupt';

  constructor(code: VaultError['code']) {
    super(code);
    this.code = code;
  }
}

/**
 * Keeps the two secrets of remote access in files that only the user can read, sealed by the operating system: the key
 * by which phones know this desktop, and its credential at the access service. A lost key is never replaced silently.
 */
export class RemoteAccessVault {
  readonly #folder: string;
  readonly #storage: VaultStorage;
  readonly #platform: NodeJS.Platform;

  constructor(folder: string, storage: VaultStorage, platform: NodeJS.Platform = process.platform) {
    this.#folder = folder;
    this.#storage = storage;
    this.#platform = platform;
  }

  /**
   * Decrypts and checks the whole record, so a damaged file throws here instead of counting as
   * absent.
   */
  hasIdentity(environment: string): boolean {
    return this.#read('identity', environment) !== null;
  }

  loadOrCreateIdentity(environment: string): KeyPair {
    const stored = this.#read('identity', environment);
    // Reached only when the record could be read. A file that is there but damaged has already
    // thrown in `#read`, so it does not lead to a new key.
    if (stored) return keyPairOf(stored.privateKey);
    const created = randomX25519KeyPair();
    // Written before it is returned: if the write fails, the caller gets the error and no key that
    // would be gone after a restart.
    this.#write('identity', environment, { privateKey: toBase64Url(created.privateKey) });
    return created;
  }

  loadInstallation(environment: string): InstallationCredential | null {
    const stored = this.#read('installation', environment);
    if (!stored) return null;
    // Picks the two fields because the record also holds `v`, `slot` and `environment`, which are
    // not part of the credential's schema.
    const { installationId, credential } = stored;
    return checkedCredential({ installationId, credential });
  }

  saveInstallation(environment: string, credential: InstallationCredential): void {
    // Checked before the write, so a malformed credential leaves the stored one as it is.
    const { installationId, credential: secret } = checkedCredential(credential);
    this.#write('installation', environment, { installationId, credential: secret });
  }

  /** Fails when a file survives. */
  clearAll(): void {
    rmSync(this.#folder, { recursive: true, force: true });
    if (entryStats(this.#folder)) throw new VaultError('unsafe_file');
  }

  #read(slot: Slot, environment: string): Record<string, unknown> | null {
    this.#assertProtected();
    const path = this.#path(slot, environment);
    // Null means absence and nothing else; a folder or file of the wrong kind throws inside these
    // checks.
    if (!this.#hasFolder() || !this.#hasFile(path)) return null;
    let value: Record<string, unknown> | null;
    try {
      // The text `null` parses without an error; the optional chaining below then refuses it as
      // corrupt.
      value = JSON.parse(this.#storage.decrypt(readFileSync(path)));
    } catch {
      throw new VaultError('corrupt');
    }
    // A file that was copied under another name is none of this slot's.
    if (value?.v !== 1 || value.slot !== slot || value.environment !== environment) throw new VaultError('corrupt');
    return value;
  }

  #write(slot: Slot, environment: string, fields: object): void {
    this.#assertProtected();
    if (!this.#hasFolder()) {
      mkdirSync(this.#folder, { recursive: true, mode: FOLDER_MODE });
      // The process's umask can take bits away from the mode given to `mkdirSync`, while
      // `#hasMode` wants an exact match.
      this.#setMode(this.#folder, FOLDER_MODE);
      this.#hasFolder();
    }
    // Slot and environment are sealed in with the secret, so that `#read` can tell whether the
    // file belongs under its name.
    const sealed = this.#storage.encrypt(JSON.stringify({ v: 1, slot, environment, ...fields }));
    if (sealed.length > MAX_FILE_BYTES) throw new VaultError('corrupt');
    const path = this.#path(slot, environment);
    this.#hasFile(path); // one that is not safe is left for the user to see
    writeWhole(path, sealed);
    this.#setMode(path, FILE_MODE);
  }

  #assertProtected(): void {
    if (!vaultStatus(this.#storage, this.#platform).protected) throw new VaultError('unprotected');
  }

  #hasFolder(): boolean {
    const stats = entryStats(this.#folder);
    if (stats && !(stats.isDirectory() && this.#hasMode(stats, FOLDER_MODE))) throw new VaultError('unsafe_file');
    return stats !== null;
  }

  #hasFile(path: string): boolean {
    const stats = entryStats(path);
    const isSafe = !stats || (stats.isFile() && stats.size <= MAX_FILE_BYTES && this.#hasMode(stats, FILE_MODE));
    if (!isSafe) throw new VaultError('unsafe_file');
    return stats !== null;
  }

  #hasMode(stats: Stats, mode: number): boolean {
    // Windows has no such permission bits to compare. Elsewhere the mask drops the file type:
    // 0o100600 becomes 0o600.
    return this.#platform === 'win32' || (stats.mode & 0o777) === mode;
  }

  #setMode(path: string, mode: number): void {
    if (this.#platform !== 'win32') chmodSync(path, mode);
  }

  #path(slot: Slot, environment: string): string {
    return join(this.#folder, `${slot}-${environment}.bin`);
  }
}

/** Of the entry itself, not of what a link leads to. */
function entryStats(path: string): Stats | null {
  return lstatSync(path, { throwIfNoEntry: false }) ?? null;
}

/** The old file stays until the new one is on the disk. */
function writeWhole(path: string, bytes: Uint8Array): void {
  // In the same folder as the target, so the rename stays within one file system. The random part
  // keeps two writes from sharing a name, and `wx` fails if the name exists after all.
  const temporary = `${path}.${randomBytes(8).toString('hex')}.tmp`;
  try {
    const file = openSync(temporary, 'wx', FILE_MODE);
    try {
      writeFileSync(file, bytes);
      // Flushed before the rename; otherwise a crash could leave the final name on content that
      // had not reached the disk.
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

function keyPairOf(text: unknown): KeyPair {
  try {
    // An X25519 private key has 32 bytes.
    return x25519KeyPair(fromBase64Url(text as string, 32));
  } catch {
    throw new VaultError('corrupt');
  }
}

function checkedCredential(value: unknown): InstallationCredential {
  if (!matchesSchema(InstallationCredential, value)) throw new VaultError('corrupt');
  return value;
}
