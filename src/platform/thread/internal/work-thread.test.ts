/*
 * Runs jobs in real worker threads and checks what comes back: results, refusals rebuilt as
 * errors, log records and the end of a thread. Each test has its own `WorkThread`, so a stuck
 * worker or its count of abandoned jobs does not reach the next test.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFileWriter } from '../../logging/index.ts';
import type { testingJobs } from './testing-jobs.ts';
import { WorkThread } from './work-thread.ts';

test('a job gives its result or its refusal, and hears when nobody waits any more', async () => {
  const thread = new WorkThread<typeof testingJobs>('test', new URL('./testing-jobs.ts', import.meta.url));
  assert.equal(await thread.run('double', 4), 8);
  await assert.rejects(thread.run('refuse', undefined), { name: 'EntryError', code: 'denied', userMessage: 'No.' });
  const impatient = new AbortController();
  const waiting = thread.run('wait', null, impatient.signal);
  // Jobs arrive in order, so this answer also proves that `wait` has begun and listens to its
  // signal.
  assert.equal(await thread.run('abandoned', undefined), 0);
  impatient.abort();
  await assert.rejects(waiting, { name: 'AbortError' });
  // The thread learns of the abort later, when the port closes, so it is asked until the count
  // rises.
  while ((await thread.run('abandoned', undefined)) === 0);
});

test('what a thread logs is in the log of the program', async () => {
  const thread = new WorkThread<typeof testingJobs>('test', new URL('./testing-jobs.ts', import.meta.url));
  const line = new Promise<string>(setFileWriter);
  await thread.run('warn', 'a page is odd');
  const { time: _, ...record } = JSON.parse(await line);
  assert.deepEqual(record, { level: 'warn', scope: 'test', msg: 'a page is odd' });
  setFileWriter(null);
});

test('nobody waits for a thread that cannot work', async () => {
  const thread = new WorkThread('broken', new URL('data:text/javascript,throw new Error("no library")'));
  for (const _attempt of [1, 2]) {
    await assert.rejects(thread.run('any', null), { message: 'The broken thread ended.' });
  }
});

test('a job that never ends holds up no other once nobody waits for it', async () => {
  const thread = new WorkThread<typeof testingJobs>('test', new URL('./testing-jobs.ts', import.meta.url));
  // The endless loop keeps the thread from noticing the closed port.
  await assert.rejects(thread.run('hang', undefined, AbortSignal.timeout(100)));
  // Queued behind the loop in the same worker, this job ends with it after `STUCK_MS`; the next
  // one starts a new worker.
  await assert.rejects(thread.run('double', 4), { message: 'The test thread ended.' });
  assert.equal(await thread.run('double', 4), 8);
});

test('a thread keeps little memory for new objects', async () => {
  const thread = new WorkThread<typeof testingJobs>('test', new URL('./testing-jobs.ts', import.meta.url));
  assert.ok((await thread.run('litter', undefined)) <= 16);
});
