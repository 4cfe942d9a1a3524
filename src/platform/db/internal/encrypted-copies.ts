import { globSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { type Connection, openConnection } from './connection.ts';
import { contentOf } from './header.ts';

// Both lie in the folder of the files, so that a copy takes the place of its file in one step.
const unfinished = (folder: string) => join(folder, 'encrypting');
const finished = (folder: string) => join(folder, 'encrypted');

/** Makes the functions that constraints of the tables name. Without them the engine can't create the tables anew. */
export type PrepareConnection = (connection: Connection) => void;

/**
 * Writes an encrypted copy of each plain database file in a folder. One program has one key, so either all copies are
 * whole afterwards, for `takeEncryptedCopies`, or this throws and there are none.
 */
export function writeEncryptedCopies(folder: string, keyHex: string, prepare: PrepareConnection): void {
  mkdirSync(unfinished(folder));
  try {
    for (const file of globSync('*.db', { cwd: folder })) {
      const path = join(folder, file);
      if (contentOf(path) === 'plain') writeEncryptedCopy(path, join(unfinished(folder), file), keyHex, prepare);
    }
    renameSync(unfinished(folder), finished(folder));
  } catch (error) {
    rmSync(unfinished(folder), { recursive: true });
    throw error;
  }
}

/**
 * Puts the copies in the place of their files. Every start begins with this, with or without a key: the last one may
 * have been killed halfway, and whatever is written to a plain file after its copy would be lost.
 */
export function takeEncryptedCopies(folder: string): void {
  rmSync(unfinished(folder), { recursive: true, force: true });
  for (const file of globSync('*', { cwd: finished(folder) })) {
    renameSync(join(finished(folder), file), join(folder, file));
  }
  rmSync(finished(folder), { recursive: true, force: true });
}

function writeEncryptedCopy(path: string, copy: string, keyHex: string, prepare: PrepareConnection): void {
  const connection = openConnection(copy, keyHex);
  try {
    prepare(connection);
    connection.prepare("ATTACH ? AS plain KEY ''").run(path);
    // Removes the WAL, which would be taken for that of the copy. Fails while anybody else has the file open.
    connection.pragma('plain.journal_mode = DELETE');
    connection.prepare('VACUUM plain INTO ?').run(copy); // with the key of `connection`
    const state = connection.pragma('main.quick_check(1)', { simple: true });
    if (state !== 'ok') throw new Error(`the encrypted copy of ${basename(path)} is damaged`);
  } finally {
    connection.close();
  }
}
