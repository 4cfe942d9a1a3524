import { getHeapSpaceStatistics } from 'node:v8';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import { doJobs } from './work-thread.ts';

let abandoned = 0;

/** The work of the tests' thread. */
export const testingJobs = {
  double: (value: number) => value * 2,
  warn: (text: string) => createLogger('test').warn(text),
  refuse: () => {
    throw new EntryError('denied', 'No.');
  },
  /** Ends once nobody waits for it. */
  wait: (_: null, signal: AbortSignal) =>
    new Promise<void>((resolve) => {
      signal.addEventListener('abort', () => {
        abandoned += 1;
        resolve();
      });
    }),
  abandoned: () => abandoned,
  hang: () => {
    while (true);
  },
  /** How many megabytes the thread holds for new objects, after making many. */
  litter: () => {
    const kept: object[] = [];
    for (let count = 0; count < 5_000_000; count++) kept[count % 300_000] = { count };
    const space = getHeapSpaceStatistics().find((it) => it.space_name === 'new_space');
    return space!.space_size / 1024 / 1024;
  },
};
doJobs(testingJobs);
