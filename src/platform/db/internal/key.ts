import { randomBytes } from 'node:crypto';
import { existsSync, globSync, linkSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '../../../shared/error-message.ts';
import { holds } from '../../../shared/guarded.ts';
import { StartError } from '../../../shared/start-error.ts';
import type { SecretStore } from '../../../shell/types.ts';
import { createLogger } from '../../logging/index.ts';
import { type PrepareConnection, takeEncryptedCopies, writeEncryptedCopies } from './encrypted-copies.ts';
import { contentOf, type FileContent } from './header.ts';
import { UnreadableKeyError } from './lasting-failure.ts';

export interface KeySource {
  testMode: boolean;
  secrets: SecretStore;
  /** The folder of `db.key`; the database files lie in its folder `data`. */
  userData: string;
  prepare: PrepareConnection;
}

const log = createLogger('db');

/** Where a new key lies until it is whole. */
const unfinished = (path: string) => `${path}.tmp`;

/**
 * The one key of the database files as 64 hex characters, or null for files that are not encrypted. To be asked before
 * any of the files is open: it replaces those that began without a secret store once there is one. It also reads their
 * headers, and under POSIX, closing one descriptor of a file drops every lock of the process on it. Another program
 * could then delete the WAL that is being written.
 */
export function resolveDbKeyHex({ testMode, secrets, userData, prepare }: KeySource): string | null {
  if (testMode) {
    log.info('test mode — DB encryption disabled (plaintext)');
    return null;
  }
  const path = join(userData, 'db.key');
  const data = join(userData, 'data');
  rmSync(unfinished(path), { force: true }); // a start that was killed may have left it behind
  takeEncryptedCopies(data);
  const content = contentOfAll(data);
  if (!holds(() => secrets.isAvailable())) {
    if (content === 'encrypted' && existsSync(path)) {
      throw new StartError(
        'Your data is encrypted, and the OS secure storage that opens it is missing or locked. Unlock it, then start again. ' +
          `If the keyring was reset, or the data comes from another computer, it cannot be opened: move ${userData} away to begin anew.`,
      );
    }
    log.warn('OS secure storage unavailable — opening the database files UNENCRYPTED at rest');
    return null;
  }
  const keyHex = () => (existsSync(path) ? readKey(path, secrets) : createKey(path, secrets));
  return content === 'plain' ? encryptAll(data, keyHex, prepare) : keyHex();
}

/** Where it fails, as on a full disk, the plain files stay in use and the next start tries again. */
function encryptAll(folder: string, resolveKeyHex: () => string, prepare: PrepareConnection): string | null {
  let keyHex: string;
  try {
    keyHex = resolveKeyHex();
    log.info('encrypting the database files, which were made without OS secure storage');
    writeEncryptedCopies(folder, keyHex, prepare);
  } catch (error) {
    log.warn('the database files stay UNENCRYPTED at rest:', errorMessage(error));
    return null;
  }
  takeEncryptedCopies(folder);
  log.info('the database files are encrypted');
  return keyHex;
}

/** One encrypted file is enough: a plain one beside it is not the program's. */
function contentOfAll(folder: string): FileContent {
  const contents = globSync('*.db', { cwd: folder }).map((file) => contentOf(join(folder, file)));
  return (['encrypted', 'plain'] as const).find((content) => contents.includes(content)) ?? 'new';
}

function readKey(path: string, secrets: SecretStore): string {
  const sealed = readFileSync(path);
  // A new key would make the encrypted files unreadable for good.
  try {
    const keyHex = secrets.decrypt(sealed);
    if (/^[0-9a-f]{64}$/.test(keyHex)) return keyHex;
  } catch (cause) {
    throw new UnreadableKeyError(errorMessage(cause), { cause });
  }
  throw new UnreadableKeyError('stored database key is malformed');
}

function createKey(path: string, secrets: SecretStore): string {
  const keyHex = randomBytes(32).toString('hex');
  const temporary = unfinished(path);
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
