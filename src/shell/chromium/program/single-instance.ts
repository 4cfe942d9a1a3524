import { rmSync, truncateSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3-multiple-ciphers';
import { StartError } from '../../../shared/start-error.ts';
import { addressOf, callInstance } from './instance-address.mjs';

/** One that has just started does not listen yet, and one that ends does not any more. */
const SILENT_LIMIT_MS = 30_000;

export interface Instance {
  /** Once the program begins to end: whoever starts it again waits for that, and then has one of their own. */
  stopAnswering(): void;
  release(): void;
}

/**
 * One program per folder. The lock belongs to the process, so the system frees it however that ends, and a file that a
 * crash leaves behind stops nobody. Null when another program holds it, which has been told to come to the front.
 */
export async function claimFolder(folder: string, onCall: () => void): Promise<Instance | null> {
  const file = join(folder, 'instance');
  const address = addressOf(folder);
  const deadline = Date.now() + SILENT_LIMIT_MS;
  let lock = takeLock(file);
  while (!lock) {
    if (await callInstance(address)) return null;
    if (Date.now() > deadline) throw new StartError(`The program that uses ${folder} does not answer. End it first.`);
    await sleep(50);
    lock = takeLock(file);
  }
  if (process.platform !== 'win32') rmSync(address, { force: true }); // of a program that was killed
  const server = createServer((socket) => {
    socket.on('error', () => {});
    socket.end();
    onCall();
  });
  server.on('error', () => {}); // nobody can call then, but the program works
  server.listen(address);
  server.unref();
  return {
    stopAnswering: () => void server.close(),
    release() {
      server.close();
      lock.close();
    },
  };
}

/** Null while another program holds it. */
function takeLock(path: string): Database.Database | null {
  try {
    return openLocked(path);
  } catch (error) {
    if (isBusy(error)) return null;
  }
  try {
    // Only the lock counts, not what the file holds. It is emptied rather than replaced, since another start may
    // have done so already and hold its lock.
    truncateSync(path);
    return openLocked(path);
  } catch (cause) {
    if (isBusy(cause)) return null;
    throw new StartError(`The file ${path} cannot be used. Remove it, then start again.`, { cause });
  }
}

function openLocked(path: string): Database.Database {
  const lock = new Database(path, { timeout: 0 });
  try {
    lock.pragma('journal_mode = MEMORY');
    lock.exec('BEGIN EXCLUSIVE');
    return lock;
  } catch (error) {
    lock.close();
    throw error;
  }
}

function isBusy(error: unknown): boolean {
  return (error as { code?: string }).code === 'SQLITE_BUSY';
}
