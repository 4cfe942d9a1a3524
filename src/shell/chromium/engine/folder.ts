import { accessSync, constants, mkdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { StartError } from '../../../shared/start-error.ts';

/** What a first start needs, and a little more. */
const LEAST_SPACE_BYTES = 8 * 1024 * 1024;

export function makeFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch (cause) {
    const advice = 'Make it writable for your user or free some space, then start again.';
    throw new StartError(`The folder ${folder} cannot be written. ${advice}`, { cause });
  }
}

/** An engine without space would not say so, but wait for ever. */
export function checkSpace(folder: string): void {
  const probe = join(folder, 'space');
  try {
    const { bavail, bsize } = statfsSync(folder);
    if (bavail * bsize < LEAST_SPACE_BYTES) throw new Error(`${bavail} blocks of ${bsize} bytes are free`);
    writeFileSync(probe, 'some'); // the user's own share of the disk may be used up
    rmSync(probe);
  } catch (cause) {
    throw new StartError(`The disk that holds ${folder} is full. Free some space, then start again.`, { cause });
  }
}
