/*
 * Runs the store against an in-memory SQLite database with the real schema. Each test calls `open`
 * for a database of its own and drives the store through `admit`, `update` and the listings. Where
 * the public methods cannot set up a case, such as thousands of runs or exact creation times, the
 * test writes rows with SQL. The last test reads the recorded statements back and asks SQLite for
 * their query plans.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { SCRIPTS_SCHEMA } from '../schema.ts';
import { ScriptStore } from './script-store.ts';

/**
 * Given an object, `assert.throws` compares just the properties it lists, so the message of the
 * error does not matter.
 */
const invalid = { code: 'invalid_args' };
const full = { code: 'rate_limited' };

function open() {
  const statements: string[] = [];
  const db = new Database(':memory:', { verbose: (sql) => statements.push(String(sql)) });
  // With foreign keys enforced, deleting a run whose receipt is still there fails, so the order of
  // deletes in the store is tested too.
  db.pragma('foreign_keys = ON');
  db.exec(SCRIPTS_SCHEMA);
  const store = new ScriptStore(db, Buffer.alloc(32));
  // A random receipt key makes each call a new request; pass a key to repeat one. The app counts
  // as its own initiator unless another is given.
  const admit = (appId: string, receiptKey: string = randomUUID(), initiatorAppId = appId, fingerprint = 'f') =>
    store.admit(appId, 'count', 'r1', receiptKey, fingerprint, { deadlineMs: 1000, initiatorAppId }).runId;
  /** Runs that have ended, of which the first is the oldest. */
  const fill = (appId: string, count: number) => {
    // The creation time 9e15 lies far after the present, so a run admitted later has the smaller
    // time and only the order of insertion shows which is oldest. Each receipt uses the run id as
    // its request key, so `a-1` finds both.
    db.exec(`WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})
      INSERT INTO app_script_runs (id, app_id, script, definition_revision, state, created_at, updated_at, deadline_at)
        SELECT '${appId}-' || i, '${appId}', 's', 'r', 'completed', 9e15, 9e15, 0 FROM n;
      INSERT INTO app_script_receipts SELECT app_id, id, 'f', id FROM app_script_runs WHERE app_id = '${appId}'`);
  };
  const count = (appId: string) =>
    db.prepare('SELECT count(*) FROM app_script_runs WHERE app_id = ?').pluck().get(appId);
  return { db, statements, store, admit, fill, count };
}

test('a request that comes again gets its first run, also when that has ended and nothing else may start', () => {
  const { store, admit } = open();
  const runId = admit('a', 'key');
  assert.equal(admit('a', 'key'), runId);
  store.update('a', runId, 'completed', { n: 1 });
  // This run takes the one active place of the app, so below a new request is refused while the
  // old key still gets its run.
  admit('a');
  assert.equal(admit('a', 'key'), runId);
  assert.throws(() => admit('a', 'key', 'a', 'other'), invalid);
  assert.throws(() => admit('a'), full);
});

test('eight runs may be active, one of them for each app', () => {
  const { store, admit } = open();
  const first = admit('app0');
  // A run that is cancelling still holds its place, for its app and among the eight.
  store.update('app0', first, 'cancelling', null, 'storage_failed', true);
  assert.throws(() => admit('app0'), full);
  // Seven more apps make eight active runs. `app8` has none of its own, so its refusal comes from
  // the limit over all apps.
  for (let index = 1; index < 8; index += 1) admit(`app${index}`);
  assert.throws(() => admit('app8'), full);
  store.update('app0', first, 'failed', null, 'storage_failed');
  admit('app8');
  assert.deepEqual([store.busy('app0'), store.busy('app8')], [false, true]);
});

test('an app loses its oldest runs before it has too many, also when the clock was set back', () => {
  const { store, admit, fill, count } = open();
  fill('a', 9_000);
  fill('b', 9_000);
  // Now 9,001 runs are stored and one is active: 9,001 - 1 - 9,000 leaves no surplus, and nothing
  // is dropped.
  const runId = admit('a', 'key');
  store.dropOldest('a');
  assert.equal(count('a'), 9_001, 'a run under way is none of them');
  // Once this run has ended the surplus is 1, and `a-1` has to go, not this run with its earlier
  // creation time.
  store.update('a', runId, 'completed');
  store.dropOldest('a');
  assert.equal(count('a'), 9_000);
  assert.throws(() => store.get('a', 'a-1'), { code: 'not_found' });
  assert.equal(store.findRequest('a', 'a-1'), undefined);
  assert.deepEqual([store.findRequest('a', 'a-2'), store.findRequest('a', 'key')], [{ runId: 'a-2' }, { runId }]);
  assert.equal(count('b'), 9_000);

  fill('c', 10_000);
  assert.throws(() => admit('c'), full);
  // Interrupting also trims: `c` falls from 10,000 to 9,000 runs and may start one again.
  store.interrupt();
  admit('c');
});

test('a run that has ended stays as it is', () => {
  const { store, admit } = open();
  const runId = admit('a');
  // The revision starts at 1. This progress makes it 2, `finishing` 3 and the interruption 4; the
  // second progress and the late `completed` change nothing.
  store.setProgress('a', runId, { current: 1, total: 2 });
  store.update('a', runId, 'finishing');
  store.setProgress('a', runId, { current: 2, total: 2 });
  store.interrupt();
  store.update('a', runId, 'completed', { n: 1 });
  const { state, error, revision, progress, result } = store.get('a', runId);
  assert.deepEqual([state, error, revision, result], ['interrupted', 'interrupted', 4, null]);
  assert.deepEqual(progress, { current: 1, total: 2 });
  assert.throws(() => store.get('b', runId), { code: 'not_found' });
});

test('pages follow one another, for the app and the initiator that began', () => {
  const { store, admit } = open();
  const runs = ['a', 'b', 'a', 'b', 'a'].map((initiator) => {
    const runId = admit('a', undefined, initiator);
    // The run must end before the next is admitted, since an app may have one active. Its result
    // gives the check on summaries below something to leave out.
    store.update('a', runId, 'completed', { big: 'x' });
    return { runId, initiator };
  });
  const pages = (limit: number, initiator?: string) => {
    const found: string[][] = [];
    // `undefined` asks for the first page and `null` says that none follows, so the loop starts
    // with the one and stops at the other.
    for (let cursor: string | null | undefined; cursor !== null; ) {
      const page = store.list('a', cursor, limit, initiator);
      found.push(page.runs.map(({ runId }) => runId));
      cursor = page.nextCursor;
    }
    return found;
  };
  const ids = (initiator?: string) =>
    runs.filter((run) => !initiator || run.initiator === initiator).map(({ runId }) => runId);
  // Compared as sets, because runs created in the same millisecond are ordered by their random
  // ids.
  assert.deepEqual(new Set(pages(2).flat()), new Set(ids()));
  assert.deepEqual(
    pages(2).map((page) => page.length),
    [2, 2, 1],
  );
  assert.deepEqual(pages(1, 'b').flat().sort(), ids('b').sort());
  // App `a` started exactly three runs, so a full page must not promise another one.
  assert.equal(pages(3, 'a').length, 1);
  assert.ok(!('result' in store.list('a').runs[0]!));

  // This cursor belongs to app `a` and initiator `b`; it must fail without the initiator and for
  // another app.
  const { nextCursor } = store.list('a', undefined, 1, 'b');
  for (const list of [
    () => store.list('a', nextCursor!),
    () => store.list('c', nextCursor!, 1, 'b'),
    () => store.list('a', 'x'),
    ...[0, 101, 2.5].map((limit) => () => store.list('a', undefined, limit)),
  ]) {
    assert.throws(list, invalid);
  }
});

test('the runs of one script come newest first, page after page', () => {
  const { db, store, admit } = open();
  const runs = Array.from({ length: 5 }, (_, time) => {
    const runId = admit('a');
    store.update('a', runId, 'completed');
    // Sets distinct times, as the runs may all have been created within one millisecond. The run
    // of time 3 belongs to another script and must be missing from the pages.
    db.prepare('UPDATE app_script_runs SET created_at = ?, script = ? WHERE id = ?').run(
      time,
      time === 3 ? 'other' : 'main',
      runId,
    );
    return runId;
  });
  const first = store.newest('a', 'main', undefined, 2);
  const second = store.newest('a', 'main', first.nextCursor!, 2);
  const ids = [first, second].map((page) => page.runs.map(({ runId }) => runId));
  assert.deepEqual(ids, [
    [runs[4], runs[2]],
    [runs[1], runs[0]],
  ]);
  assert.equal(second.nextCursor, null);
  assert.deepEqual(store.newest('b', 'main').runs, []);
});

test('questions about active runs read no history', () => {
  const { db, statements, store, admit } = open();
  const runId = admit('a');
  store.update('a', runId, 'completed');
  const asked = statements.length;
  store.active();
  store.busy('a');
  // `slice` copies the list, so the EXPLAIN statements that are recorded during the loop are not
  // explained in turn.
  for (const sql of statements.slice(asked)) {
    const plan = db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${sql}`).all();
    // One step is all the plan may have: sorting would add a second, and reading the whole table
    // would not name the index.
    assert.deepEqual(
      plan.map(({ detail }) => detail),
      ['SCAN app_script_runs USING INDEX app_script_active'],
    );
  }
});
