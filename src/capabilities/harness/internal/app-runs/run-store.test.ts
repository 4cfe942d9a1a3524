/*
 * Runs the store against a real SQLite database in memory with the app's schema, so that
 * constraints, defaults and cascades take part. Each test makes its own store through `setUp` and
 * admits runs with small changes to one standard request. Tests about time replace the clock,
 * because paging and the newest run must not depend on distinct or rising timestamps.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import type { EntryErrorCode } from '../../../../platform/registry/index.ts';
import { APP_EXECUTION_SCHEMA } from '../../schema.ts';
import type { AgentRunId } from '../ids.ts';
import { type Admission, RunStore } from './run-store.ts';

const profile: Admission['profile'] = {
  name: 'writer',
  instructions: '',
  tools: [],
  thinkingLevel: 'off',
  piiPolicy: 'redact',
};

/**
 * Each `admit` gets a fresh request key unless the test gives one; a repeated key would return the
 * earlier receipt instead of storing a run. The changes are spread last, so they win over the
 * defaults.
 */
function setUp() {
  const db = new Database(':memory:').exec(APP_EXECUTION_SCHEMA);
  const store = new RunStore(db, Buffer.alloc(32, 1));
  let keys = 0;
  const admit = (changes: Partial<Admission> = {}) =>
    store.admit({
      appId: 'a',
      operation: changes.appSessionId ? 'continue' : 'start',
      requestKey: `key-${++keys}`,
      fingerprint: 'f',
      profile,
      definitionRevision: '1',
      refresh: false,
      model: 'ai:p:1/m',
      message: 'Hello',
      knownValues: [],
      ...changes,
    });
  // Ends the run at once, so that neither the limit on active runs nor the rule of one active run
  // per session stops the next admission.
  const admitEnded = (changes: Partial<Admission> = {}) => {
    const receipt = admit(changes);
    store.update(receipt.runId, 'completed', '');
    return receipt;
  };
  const rows = () => db.prepare('SELECT count(*) FROM app_harness_runs').pluck().get();
  return { db, store, admit, admitEnded, rows };
}

/**
 * `assert.throws` compares each key of this object, so leaving out the message also checks that
 * the error has none.
 */
function refusal(code: EntryErrorCode, userMessage?: string) {
  return { name: 'EntryError', code, userMessage };
}

test('a request is admitted once for each operation and key', () => {
  const { store, admit, rows } = setUp();
  const first = admit({ requestKey: 'k' });
  assert.deepEqual(admit({ requestKey: 'k' }), first);
  assert.deepEqual(store.findRequest('a', 'k'), first);
  const otherInput = refusal('invalid_args', 'The request key has different input.');
  assert.throws(() => admit({ requestKey: 'k', fingerprint: 'g' }), otherInput);
  assert.equal(rows(), 1);
  // Key `k` is taken for `start` in app `a` only; another operation or another app may use it
  // anew.
  assert.notEqual(admit({ requestKey: 'k', operation: 'continue' }).runId, first.runId);
  assert.notEqual(admit({ requestKey: 'k', appId: 'b' }).runId, first.runId);
});

const live = (id: string) => ({ id, isLive: () => true });

test('an admission that is refused writes nothing', () => {
  const { admit, admitEnded, rows } = setUp();
  // This run stays active on purpose: the last refusal below needs a session that is busy.
  const { sessionId: appSessionId } = admit();
  // This session belongs to `script`, and its run has ended, so only the owner can be the reason
  // for a refusal.
  const owned = admitEnded({ parent: live('script') }).sessionId;
  const before = rows();
  const refusals: [Partial<Admission>, ReturnType<typeof refusal>][] = [
    [{ admissionGuard: () => false }, refusal('unavailable')],
    [{ parent: { id: 'script', isLive: () => false } }, refusal('unauthorized')],
    [{ appSessionId: 'none' }, refusal('not_found')],
    [{ appSessionId, appId: 'b' }, refusal('not_found')],
    [{ appSessionId, parent: live('script') }, refusal('unauthorized')],
    [{ appSessionId: owned }, refusal('unauthorized')],
    [{ appSessionId: owned, parent: live('other') }, refusal('unauthorized')],
    [{ appSessionId }, refusal('unavailable', 'This session already has an active run.')],
  ];
  for (const [changes, error] of refusals) assert.throws(() => admit(changes), error);
  assert.equal(rows(), before);
  // The right parent is accepted for the same session, which shows that the refusals did not come
  // from the session itself.
  admit({ appSessionId: owned, parent: live('script') });
});

test('an agent run is no app run, also for the compiler', () => {
  const { store } = setUp();
  const agentRunId: AgentRunId = 'run-1';
  // @ts-expect-error: else ids of both kinds could be mixed up unnoticed
  assert.throws(() => store.snapshot('a', agentRunId), refusal('not_found'));
});

test('active runs and the children of a script run are limited', () => {
  const { store, admit, admitEnded } = setUp();
  // All 32 children have ended and still count, so the next one is refused. They use up no active
  // places.
  const children = Array.from({ length: 32 }, () => admitEnded({ parent: live('script') }).runId);
  assert.deepEqual(store.children('a', 'script'), children);
  assert.throws(() => admit({ parent: live('script') }), refusal('rate_limited'));

  const busy = refusal('rate_limited', 'Zivra is busy with too much at once. Wait, or stop something first.');
  // `i % 8` spreads 32 runs over eight apps, four each, which fills the total and each app's own
  // share without passing either limit.
  for (let i = 0; i < 32; i++) admit({ appId: `app-${i % 8}` });
  // App `a` has no active run here, so it is the total of 32 that refuses.
  assert.throws(() => admit(), busy);
  // Frees four places, which app `a` then takes, bringing the total back to 32.
  store.deleteApp('app-0');
  for (let i = 0; i < 4; i++) admit();
  store.deleteApp('app-1');
  // The total is down to 28, but app `a` holds its four, so now the limit of a single app refuses.
  assert.throws(() => admit(), busy);
});

test('a run changes until it has ended', () => {
  const { store, admit } = setUp();
  const { sessionId, runId } = admit();
  assert.equal(store.update(runId, 'running', 'Hel'), true);
  assert.equal(store.update(runId, 'cancelled', 'Hello'), true);
  assert.equal(store.update(runId, 'completed', 'Hello!'), false);
  // The times depend on the clock and are left out. Revision 3 is 1 at admission plus the two
  // updates that took effect; the refused third one adds nothing.
  const { createdAt, updatedAt, ...snapshot } = store.latest('a', sessionId);
  assert.deepEqual(snapshot, {
    sessionId,
    runId,
    appId: 'a',
    profile: 'writer',
    definitionRevision: '1',
    model: 'ai:p:1/m',
    state: 'cancelled',
    revision: 3,
    pendingInteractions: [],
    output: 'Hello',
    partial: true,
    error: null,
  });
  // Cancelled before any output, so there is nothing that could be partial.
  const silent = admit().runId;
  store.update(silent, 'cancelled', '');
  assert.equal(store.snapshot('a', silent).partial, false);
  assert.throws(() => store.snapshot('b', silent), refusal('not_found'));
});

test('a restart interrupts what is open and keeps its output', () => {
  const { store, admit, admitEnded } = setUp();
  const [ended, open] = [admitEnded().runId, admit().runId];
  store.update(open, 'running', 'Hel');
  store.interrupt();
  const { state, error, output, revision } = store.snapshot('a', open);
  // Revision 3 again: 1 at admission, one update, one interruption.
  assert.deepEqual([state, error, output, revision], ['interrupted', 'Desktop restarted.', 'Hel', 3]);
  assert.equal(store.snapshot('a', ended).state, 'completed');
  assert.equal(store.busy('a'), false);
});

test('a continued session takes a new profile only when it refreshes', () => {
  const { store, admitEnded } = setUp();
  const { sessionId: appSessionId } = admitEnded();
  const changed = { appSessionId, profile: { ...profile, instructions: 'New' }, definitionRevision: '2' };
  // The run without a refresh comes first and must leave the old profile in place; the second then
  // replaces it.
  for (const refresh of [false, true]) {
    admitEnded({ ...changed, refresh });
    const row = store.session('a', appSessionId);
    assert.deepEqual(
      [JSON.parse(row.profile_snapshot).instructions, row.definition_revision],
      refresh ? ['New', '2'] : ['', '1'],
    );
  }
});

test('pages have neither gaps nor repeats, also within one millisecond', (t) => {
  // With the clock standing still, five sessions share one creation time, and only their ids can
  // order them.
  mock.timers.enable({ apis: ['Date'], now: 1000 });
  t.after(() => mock.timers.reset());
  const { store, admitEnded } = setUp();
  admitEnded({ appId: 'b' });
  const receipts = Array.from({ length: 5 }, () => admitEnded());
  mock.timers.tick(1);
  // Continues the first session, so there are six runs of app `a` in five sessions, and that
  // session must show this run as its latest.
  const newest = admitEnded({ appSessionId: receipts[0]!.sessionId });

  const sessions: string[] = [];
  // Pages of two over five sessions hold 2, 2 and 1; the null cursor ends the loop.
  for (let cursor: string | null | undefined; cursor !== null; ) {
    const page = store.list('a', cursor, 2);
    sessions.push(...page.sessions.map((session) => session.latestRun.runId));
    cursor = page.nextCursor;
  }
  const latestRuns = [newest, ...receipts.slice(1)].map(({ runId }) => runId);
  // Both sides are sorted because ids are random, so the order within one millisecond cannot be
  // foretold.
  assert.deepEqual(sessions.toSorted(), latestRuns.toSorted());
  // A page that is exactly full but the last must not promise another.
  assert.equal(store.list('a', undefined, 5).nextCursor, null);

  const recent: string[] = [];
  for (let before: [number, string] | undefined; ; ) {
    const [run] = store.recent({ appId: 'a', limit: 1, ...(before && { before }) });
    if (!run) break;
    recent.push(run.runId);
    before = [run.updatedAt, run.runId];
  }
  assert.equal(recent[0], newest.runId);
  assert.deepEqual(recent.toSorted(), [...receipts, newest].map(({ runId }) => runId).toSorted());
  // Without an app all runs count: one of `b`, five first runs of `a` and the continued one.
  assert.equal(store.recent({ limit: 100 }).length, 7);
});

test('the newest run is the last one stored, also after the clock was set back', (t) => {
  mock.timers.enable({ apis: ['Date'], now: 2000 });
  t.after(() => mock.timers.reset());
  const { store, admit, admitEnded } = setUp();
  const { sessionId: appSessionId } = admitEnded();
  // The second run gets an earlier time than the first. Choosing by time would find the ended run
  // and let a second active one in.
  mock.timers.setTime(1000);
  const { runId } = admit({ appSessionId });
  assert.equal(store.latest('a', appSessionId).runId, runId);
  assert.throws(() => admit({ appSessionId }), refusal('unavailable', 'This session already has an active run.'));
});

test('a page that cannot be is refused', () => {
  const { store, admitEnded } = setUp();
  for (let i = 0; i < 2; i++) admitEnded({ appId: 'b' });
  const ofOtherApp = store.list('b', undefined, 1).nextCursor!;
  // After the foreign cursor come wrong shapes: no list, no id, a time that is a string, and one
  // entry too many. `btoa` writes plain base64, which Buffer also accepts as base64url.
  const cursors = ['', '?', ofOtherApp, ...['{}', '["a",1]', '["a","1","x"]', '["a",1,"x",0]'].map(btoa)];
  for (const cursor of cursors) assert.throws(() => store.list('a', cursor), refusal('invalid_args'));
  for (const limit of [0, 101, 1.5]) assert.throws(() => store.list('a', undefined, limit), refusal('invalid_args'));
});
