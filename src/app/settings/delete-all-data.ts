import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate, setTimeout as sleep } from 'node:timers/promises';
import { deleteProfileData, exportProfileData } from '../../capabilities/profile/index.ts';
import { deleteWorkspaceData } from '../../capabilities/workspace/index.ts';
import {
  type Connection,
  clearAllTables,
  deleteAllSettings,
  purgeDeleted,
  readAllTables,
  transaction,
} from '../../platform/db/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { WorkThread } from '../../platform/thread/index.ts';
import { errorMessage } from '../../shared/error-message.ts';
import { runAll } from '../../shared/run-all.ts';
import type { clearJobs } from './clear-thread.ts';

const log = createLogger('db');

export interface Databases {
  zivra: Connection;
  chat: Connection;
  apps: Connection;
}

/** What each owner does when everything is deleted. */
export interface DeleteAllSteps {
  databases: Databases;
  resolveDbKeyHex(): string | null;
  /** Whether the program is ending, which cuts off the deletion. */
  isEnding?(): boolean;
  resetRemoteAccess?(): unknown;
  clearAgentSessions?(): unknown;
  closeWorkspaces?(): unknown;
  resetAccess?(): unknown;
  clearLocalSecrets?(): unknown;
  /** After `clearAgentSessions` has ended them. */
  restartApps?(): unknown;
}

/** The running program holds this key in memory, and old receipts must still verify after a restart. */
const KEPT_CHAT_TABLES = ['workload_image_key'];

/** Another program may be reading the files, such as one that makes backups. The window waits for this. */
const RETRY_LIMIT_MS = 3_000;

/** Fails with a text for the user only where something is gone by then. */
export async function deleteAllData(steps: DeleteAllSteps): Promise<void> {
  const mark = markOf(steps.databases);
  try {
    writeFileSync(mark, '');
  } catch (error) {
    log.warn('a deletion that is cut off will not be finished:', errorMessage(error)); // a full disk must not refuse it
  }
  try {
    // First of all: no phone may stay authorized while local data is being deleted.
    await steps.resetRemoteAccess?.();
    await deleteLocalData(steps).catch((error) => {
      // One that the program's end cuts off is no failure: the next start finishes it.
      if (!steps.isEnding?.()) log.error('deleting all data stopped:', errorMessage(error));
      throw new EntryError('unavailable', 'Delete failed — some data is already gone. Try again to delete the rest.');
    });
  } finally {
    // Also after a failure, which the user hears of: what comes from now on must stay.
    if (!steps.isEnding?.()) rmSync(mark, { force: true });
  }
}

/** Finishes, before the user sees anything, what the end of the last process has cut off. */
export async function finishDeletion(steps: DeleteAllSteps): Promise<void> {
  if (!existsSync(markOf(steps.databases))) return;
  log.info('finishing the deletion of all data');
  const deadline = Date.now() + RETRY_LIMIT_MS;
  for (;;) {
    try {
      return await deleteAllData(steps);
    } catch (error) {
      log.error('all data could not be deleted:', errorMessage(error));
      if (Date.now() > deadline) return;
      await sleep(500);
    }
  }
}

/** A file that is there while everything is being deleted. */
function markOf({ zivra }: Databases): string {
  return join(dirname(zivra.name), 'deleting');
}

async function deleteLocalData(steps: DeleteAllSteps): Promise<void> {
  try {
    await steps.clearAgentSessions?.();
  } catch (error) {
    log.error('failed to delete agent sessions:', errorMessage(error));
  }
  const { databases } = steps;
  try {
    await steps.closeWorkspaces?.();
    await setImmediate(); // each step is short, but all in one turn would hold up the program
    await wipeUserData(steps);
    await steps.resetAccess?.();
    await setImmediate();
    await steps.clearLocalSecrets?.();
  } finally {
    // Last, since every step deletes something, and also for what a failed one has left done.
    const purges = Object.values(databases).map((database) => async () => {
      await setImmediate();
      purgeDeleted(database);
    });
    await runAll([() => steps.restartApps?.(), ...purges]);
  }
}

async function wipeUserData({ databases: { zivra, chat, apps }, resolveDbKeyHex }: DeleteAllSteps): Promise<void> {
  log.info('deleting all user data');
  const keyHex = resolveDbKeyHex();
  // These two can hold years of work, which takes seconds.
  const thread = new WorkThread<typeof clearJobs>('deletion', new URL('./clear-thread.ts', import.meta.url));
  try {
    await thread.run('clear', { path: apps.name, keyHex, keep: [] });
    await thread.run('clear', { path: chat.name, keyHex, keep: KEPT_CHAT_TABLES });
  } finally {
    void thread.prepare().terminate();
  }
  transaction(zivra, () => {
    deleteProfileData(zivra);
    deleteAllSettings(zivra);
    deleteWorkspaceData(zivra);
  });
  log.info('all user data deleted');
}

/** At once, for tests that have little data. */
export function clearChatAndApps({ chat, apps }: Pick<Databases, 'chat' | 'apps'>): void {
  clearAllTables(apps);
  clearAllTables(chat, KEPT_CHAT_TABLES);
}

/** A failure anywhere passes on: a partial archive must never look like a complete one. */
export function exportAllData({ zivra, chat, apps }: Databases): string {
  const { profile } = exportProfileData(zivra);
  return JSON.stringify({ profile, archivedStores: { zivra: {}, chat: archive(chat), apps: archive(apps) } }, null, 2);
}

function archive(db: Connection): Record<string, unknown[]> {
  const tables = Object.entries(readAllTables(db, KEPT_CHAT_TABLES));
  return Object.fromEntries(tables.map(([table, rows]) => [table, rows.map(withoutBytes)]));
}

/** JSON has no bytes. */
function withoutBytes(row: Record<string, unknown>): Record<string, unknown> {
  const plain = (value: unknown) => (Buffer.isBuffer(value) ? { $base64: value.toString('base64') } : value);
  return Object.fromEntries(Object.entries(row).map(([column, value]) => [column, plain(value)]));
}
