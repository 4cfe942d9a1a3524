import { createHash } from 'node:crypto';
import { rmSync, truncateSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3-multiple-ciphers';
import { StartError } from '../../../shared/start-error.ts';

/** A first start may hold the lock already and not listen yet. */
const ANSWER_LIMIT_MS = 3_000;

export interface Instance {
  release(): void;
}

/**
 * One program per folder. The lock belongs to the process, so the system frees it however that ends, and a file that a
 * crash leaves behind stops nobody. Null when another program holds it, which has been told to come to the front.
 */
export async function claimFolder(folder: string, onCall: () => void): Promise<Instance | null> {
  const lock = takeLock(join(folder, 'instance'));
  if (!lock) {
    await callOther(folder);
    return null;
  }
  const address = addressOf(folder);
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

async function callOther(folder: string): Promise<void> {
  const deadline = Date.now() + ANSWER_LIMIT_MS;
  while (Date.now() < deadline && !(await call(addressOf(folder)))) await sleep(50);
}

function call(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.once('connect', () => resolve(true));
    socket.once('error', () => resolve(false));
    socket.resume();
  });
}

function addressOf(folder: string): string {
  if (process.platform !== 'win32') return join(folder, 'instance.sock');
  return `\\\\.\\pipe\\${createHash('sha256').update(folder.toLowerCase()).digest('hex')}`;
}
