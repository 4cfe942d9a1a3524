import { randomBytes } from 'node:crypto';
import { existsSync, linkSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SecretStore } from '../../../shell/types.ts';
import { createLogger } from '../../logging/index.ts';
import { hasPlainHeader } from './header.ts';

export interface KeySource {
  testMode: boolean;
  secrets: SecretStore;
  /** The folder of `db.key`; the database files lie in its folder `data`. */
  userData: string;
}

const log = createLogger('db');

/**
 * Folders known to hold plain files. Their files are read once, before any is open: under POSIX, closing one descriptor
 * of a file drops every lock of the process on it, and another program could then delete the WAL that is being written.
 */
const plainFolders = new Set<string>();

/** The one key of the database files as 64 hex characters, or null for files that are not encrypted. */
export function resolveDbKeyHex({ testMode, secrets, userData }: KeySource): string | null {
  if (testMode) {
    log.info('test mode — DB encryption disabled (plaintext)');
    return null;
  }
  const path = join(userData, 'db.key');
  // Files that began without a key stay readable only without one.
  if (!isAvailable(secrets) || (!existsSync(path) && hasPlainDatabase(join(userData, 'data')))) {
    log.warn('OS secure storage unavailable — opening the database files UNENCRYPTED at rest');
    return null;
  }
  return existsSync(path) ? readKey(path, secrets) : createKey(path, secrets);
}

function isAvailable(secrets: SecretStore): boolean {
  try {
    return secrets.isAvailable();
  } catch {
    return false;
  }
}

function hasPlainDatabase(folder: string): boolean {
  if (plainFolders.has(folder)) return true;
  if (!existsSync(folder)) return false;
  const isPlain = readdirSync(folder).some((name) => name.endsWith('.db') && hasPlainHeader(join(folder, name)));
  if (isPlain) plainFolders.add(folder);
  return isPlain;
}

function readKey(path: string, secrets: SecretStore): string {
  const keyHex = secrets.decrypt(readFileSync(path));
  // A new key would make the encrypted files unreadable for good.
  if (!/^[0-9a-f]{64}$/.test(keyHex)) throw new Error('stored database key is malformed');
  return keyHex;
}

function createKey(path: string, secrets: SecretStore): string {
  const keyHex = randomBytes(32).toString('hex');
  const temporary = `${path}.${process.pid}`;
  try {
    writeFileSync(temporary, secrets.encrypt(keyHex), { mode: 0o600, flush: true });
    linkSync(temporary, path); // unlike a rename it never replaces a key that came in between
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    return readKey(path, secrets);
  } finally {
    rmSync(temporary, { force: true });
  }
  log.info('generated + sealed a new database encryption key');
  return keyHex;
}
