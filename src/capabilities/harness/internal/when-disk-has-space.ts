import { setTimeout as sleep } from 'node:timers/promises';

const PAUSE_MS = 1_000;

/** Repeats a write that has failed for as long as the disk is full. Without the end of a run its session stays busy. */
export async function whenDiskHasSpace(write: () => void): Promise<void> {
  for (;;) {
    await sleep(PAUSE_MS, null, { ref: false });
    try {
      return write();
    } catch (error) {
      if ((error as { code?: unknown }).code !== 'SQLITE_FULL') return; // the next start ends the run
    }
  }
}
