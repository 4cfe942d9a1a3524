import { createHash } from 'node:crypto';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3-multiple-ciphers';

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
  const lock = new Database(join(folder, 'instance'), { timeout: 0 });
  try {
    lock.pragma('journal_mode = MEMORY');
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code !== 'SQLITE_BUSY') throw error;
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
