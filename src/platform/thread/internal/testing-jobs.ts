import { EntryError } from '../../registry/index.ts';
import { doJobs } from './work-thread.ts';

let abandoned = 0;

/** The work of the tests' thread. */
export const testingJobs = {
  double: (value: number) => value * 2,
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
};
doJobs(testingJobs);
