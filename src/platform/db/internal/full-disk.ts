import { setTimeout as sleep } from 'node:timers/promises';
import { Listeners } from '../../../shared/listeners.ts';

const PAUSE_MS = 1_000;
/** As long as the notice of it shows. */
const TELL_MS = 12_000;

/** The writes that a full disk has refused: those that are tried again, and for a while those that are not. */
const refused = new Set<() => void>();
let lost = 0;
const changes = new Listeners<DiskState>();

export interface DiskState {
  /** Something waits to be stored until the disk has space, or has just been refused. */
  isFull: boolean;
  /** How many writes it has refused that nobody tries again. */
  lost: number;
}

/** Tries a write again that has failed, and goes on for as long as the disk is full. */
export async function whenDiskHasSpace(failure: unknown, write: () => void): Promise<void> {
  let isRefused = isDiskFullError(failure);
  do {
    if (isRefused) changeRefused(() => refused.add(write));
    await sleep(PAUSE_MS, null, { ref: false });
    try {
      write();
      isRefused = false;
    } catch (error) {
      isRefused = isDiskFullError(error);
    }
  } while (isRefused);
  changeRefused(() => refused.delete(write));
}

/** For a write that nobody tries again: otherwise the user would only see that nothing happens. */
export function tellIfDiskIsFull(failure: unknown): void {
  if (!isDiskFullError(failure)) return;
  const write = () => {};
  changeRefused(() => {
    refused.add(write);
    lost++;
  });
  setTimeout(() => changeRefused(() => refused.delete(write)), TELL_MS).unref();
}

export function isDiskFullError(error: unknown): boolean {
  // A used-up quota of the user is not told apart from other failures of a write.
  const codes: unknown[] = ['SQLITE_FULL', 'SQLITE_IOERR_WRITE'];
  return error instanceof Error && 'code' in error && codes.includes(error.code);
}

export function diskState(): DiskState {
  return { isFull: refused.size > 0, lost };
}

export function onDiskChange(listener: (state: DiskState) => void): () => void {
  return changes.listen(listener);
}

function changeRefused(change: () => void): void {
  const before = diskState();
  change();
  const state = diskState();
  if (state.isFull !== before.isFull || state.lost !== before.lost) changes.emit(state);
}
