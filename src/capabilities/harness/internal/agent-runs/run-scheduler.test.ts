/*
 * Exercises RunScheduler through a small wrapper that notes which runs have started and keeps
 * their leases, so that an order of starts reads as a string of letters. A lease is granted
 * through a promise, so the wrapper lets pending callbacks run after each request or release
 * before the test looks at the record. Claims, cancels and the shutdown go to the scheduler
 * directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ResourceBusyError, type RunLease, RunScheduler, toolContextFrom } from './run-scheduler.ts';

/** A scheduler whose runs are named by a letter, and the runs that have started, in order. */
function scheduler(maxConcurrentRuns?: number) {
  const runs = new RunScheduler({ maxConcurrentRuns });
  const started: string[] = [];
  const leases = new Map<string, RunLease>();
  const refused = new Map<string, string>();
  return {
    runs,
    refused,
    /** Each key is exclusive, unless it begins with a tilde. */
    async want(runId: string, ...keys: string[]) {
      const resources = keys.map((key) => ({ key, exclusive: !key.startsWith('~') }));
      // Not awaited, as a run that has to queue would hold up the test here until another one
      // ends.
      runs.acquire(runId, resources).then(
        (lease) => {
          started.push(runId);
          leases.set(runId, lease);
        },
        (error: Error) => refused.set(runId, error.message),
      );
      await settled();
    },
    async end(runId: string) {
      leases.get(runId)!.release();
      await settled();
    },
    started: () => started.join(''),
  };
}

/**
 * setImmediate fires once the microtasks are done, so a grant or refusal already made has reached
 * the maps by then.
 */
const settled = () => new Promise<void>((resolve) => setImmediate(resolve));

test('a fifth run waits for a free slot, and a lease frees its slot once', async () => {
  const { want, end, started } = scheduler(4);
  for (const runId of 'abcdef') await want(runId);
  assert.equal(started(), 'abcd');
  await end('b');
  // The second release finds no entry for b and returns, so f stays queued behind a, c, d and e.
  await end('b');
  assert.equal(started(), 'abcde');
  await end('a');
  assert.equal(started(), 'abcdef');
});

test('runs that want the same key start in their order and hold back nobody else', async () => {
  const { want, end, started } = scheduler();
  await want('h', 'x');
  await want('a', 'x', 'y');
  await want('b', 'y'); // y is free, but a came first
  await want('c', 'z');
  // Shared keys are left out of the check for duplicates and of the blocking, so d may name one
  // twice and starts at once.
  await want('d', '~x', '~x');
  assert.equal(started(), 'hcd');
  await end('h');
  assert.equal(started(), 'hcda');
  await end('a');
  assert.equal(started(), 'hcdab');
});

test('a cancelled run leaves the queue and lets the next one in', async () => {
  const { runs, want, started, refused } = scheduler();
  await want('a', 'x');
  await want('b', 'x', 'y');
  await want('c', 'y');
  // While b queued, its y counted as taken and kept c waiting. Its removal sets off another pass
  // over the queue, in which c starts.
  assert.equal(runs.cancel('b'), true);
  await settled();
  assert.equal(started(), 'ac');
  assert.deepEqual([...refused], [['b', "Run 'b' was cancelled while queued"]]);
  assert.equal(runs.cancel('a'), false);
  assert.equal(runs.cancel('b'), false);
});

test('an active run claims what nobody has and nobody waits for', async () => {
  const { runs, want, end, started } = scheduler(3);
  for (const runId of 'abc') await want(runId);
  assert.equal(runs.hasExclusiveClaim(), false);
  runs.claim('a', { key: 'x' });
  // A key that the run already holds is accepted again without being added twice.
  runs.claim('a', { key: 'x' });
  assert.equal(runs.hasExclusiveClaim(), true);
  assert.throws(() => runs.claim('b', { key: 'x' }), ResourceBusyError);
  // Shared claims skip the search for other holders, so a and b can both take s.
  for (const runId of 'ab') runs.claim(runId, { key: 's', exclusive: false });

  // All three slots are taken, so q has to wait although y is free.
  await want('q', 'y');
  assert.throws(() => runs.claim('b', { key: 'y' }), ResourceBusyError); // free, but q waits for it
  assert.throws(() => runs.claim('q', { key: 'z' }), { message: 'Workload run is no longer active' });

  await end('a');
  assert.equal(started(), 'abcq');
  // The lease of a gave back x too, which a had only claimed after its start.
  runs.claim('b', { key: 'x' });
});

test('after a shutdown nothing starts, and active runs end as always', async () => {
  const { runs, want, end, started, refused } = scheduler(1);
  await want('a', 'x');
  await want('b');
  runs.shutdown();
  runs.shutdown();
  await want('c');
  // a still has its lease, but the shutdown ends claims as well as starts.
  assert.throws(() => runs.claim('a', { key: 'y' }), { message: 'Workload run is no longer active' });
  await end('a');
  assert.equal(started(), 'a');
  assert.equal(runs.hasExclusiveClaim(), false);
  // One refusal is for b, which was queued at the shutdown, the other for c, which came after it.
  assert.deepEqual([...refused.values()], ['Run scheduler is shut down', 'Run scheduler is shut down']);
});

test('what cannot be scheduled is refused', async () => {
  assert.throws(() => new RunScheduler({ maxConcurrentRuns: 0 }), {
    message: 'maxConcurrentRuns must be at least one',
  });
  const { runs, want } = scheduler(1);
  await want('a');
  await want('b');
  // a is active and b is queued; an id is looked for in both places.
  for (const runId of 'ab') {
    await assert.rejects(runs.acquire(runId), { message: `Run '${runId}' is already scheduled` });
  }
  await assert.rejects(runs.acquire('c', [{ key: 'x' }, { key: 'x' }]), {
    message: "Run 'c' requested the same resource more than once",
  });
});

test('the resources of a run make one context, with each key once', () => {
  const resources = [
    { key: 'a', context: { fill: 1, caller: undefined } },
    { key: 'b' },
    { key: 'c', context: { x: 2 } },
  ];
  // An undefined value is kept and its key counts as present, which is why a second caller is
  // refused below.
  assert.deepEqual(toolContextFrom({ resources }), { fill: 1, caller: undefined, x: 2 });
  assert.throws(() => toolContextFrom({ resources: [...resources, { key: 'd', context: { caller: {} } }] }), {
    message: "A run may carry the 'caller' capability only once",
  });
});
