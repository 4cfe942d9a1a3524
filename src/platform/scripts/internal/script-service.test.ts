/*
 * Drives the script service through whole runs, with a plain function in the place of the script.
 * That guest gets the sandbox options and reports results, progress or failures through them,
 * while the test waits with until for a state of the run and then reads the service. Most tests
 * need no more than this; some replace a dependency, or add SQLite triggers, to make one step
 * fail. The last two run a real agent execution on the same database, so that a script run and its
 * agents depend on each other.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { ASK_TOOL, openExecution } from '../../../app/agents/testing-execution.ts';
import { answer, scriptedModel, toolCall } from '../../../capabilities/harness/testing.ts';
import { formatModelRef } from '../../../shared/models/model-ref.ts';
import type { ScriptRunView } from '../../../shared/sdk/index.ts';
import type { SandboxOptions } from '../../sandbox/index.ts';
import { type Guest, MAX_TEXT, scriptRequest as request, SCRIPT_APP, startScripts as started } from '../testing.ts';
import type { ScriptRequest, ScriptServiceDeps } from './script-service.ts';

const APP = SCRIPT_APP.id;

/**
 * Leaves out ids, revisions and deadlines, which differ from run to run, so that an end can be
 * compared as a whole.
 */
const end = ({ state, error, result }: ScriptRunView) => ({ state, error, result });

test('a script gets its input as the user gave it, and its result is kept without their values', async () => {
  // A set drops repeated notices of one state but keeps the order of first sight, so the
  // comparison below also proves the order of the states.
  const states = new Set<string>();
  const inputs: unknown[] = [];
  const { service, seen, until } = started(({ input, result }) => {
    inputs.push(input);
    result?.({ text: `${input?.text} Ada` });
  });
  service.onChange(() => states.add(service.recent({ limit: 1 })[0]!.state));
  const { runId } = service.start(APP, request());
  // The run is registered before start returns, so the app is busy without any wait.
  assert.equal(service.busy(APP), true);
  const placeholder = '__PII_FIRST_NAME__';
  // The guest sees "Ada" and returns "Ada Ada". Redaction happens on the way out only, so the
  // stored text has the placeholder twice.
  assert.deepEqual(end(await until(runId)), {
    state: 'completed',
    error: null,
    result: { text: `${placeholder} ${placeholder}` },
  });
  assert.deepEqual(inputs, [{ text: 'Ada' }]);
  assert.deepEqual([...states], ['queued', 'running', 'finishing', 'completed']);
  assert.deepEqual(seen, ['quiesce', 'close']);
  assert.equal(service.busy(APP), false);
});

/**
 * Each row changes one thing in a request that is otherwise good, so its code shows which check
 * refused it. An app that is not registered is refused before its request is looked at, and an
 * unknown script only after key, size and revision have passed.
 */
const refusals: { name: string; appId?: string; rest?: Partial<ScriptRequest>; refusal: string }[] = [
  { name: 'an unknown app', appId: 'tasks', refusal: 'unauthorized' },
  { name: 'a request key that is no UUID', rest: { requestKey: 'key' }, refusal: 'invalid_args' },
  { name: 'an input that is too large', rest: { input: { text: 'x'.repeat(MAX_TEXT) } }, refusal: 'invalid_args' },
  { name: 'an input of another form', rest: { input: { other: 1 } }, refusal: 'invalid_args' },
  { name: 'another revision of the app', rest: { definitionRevision: 'r0' }, refusal: 'unavailable' },
  { name: 'an unknown script', rest: { script: 'other' }, refusal: 'not_found' },
];

test('what may not start leaves nothing behind', () => {
  const { service } = started(() => {});
  for (const { name, appId = APP, rest, refusal } of refusals) {
    assert.throws(() => service.start(appId, request(rest)), { code: refusal }, name);
  }
  // The rows share one service, so a single run admitted by mistake would show up here.
  assert.deepEqual(service.recent({ limit: 1 }), []);
});

test('a repeated request gives its first run, and each app that asks has its own', async () => {
  const { service, until } = started(({ result }) => result?.({}));
  const first = request({ requestKey: randomUUID().toUpperCase() });
  const { runId } = service.start(APP, first);
  // The script is unknown, yet the answer is not not_found: start looks for a live run before it
  // looks up the script.
  assert.throws(() => service.start(APP, request({ script: 'other' })), {
    code: 'rate_limited',
    userMessage: 'This app is still running a script. Wait, or cancel it first.',
  });
  await until(runId);
  // The receipt key is a digest of the asking app and the request key together, so the same key
  // from another app admits a second run.
  const other = service.start(APP, first, 'tasks');
  assert.notEqual(other.runId, runId);
  // The run for the other app was started just before, but a repeat is recognised before the check
  // for a live run and is not refused as rate_limited.
  assert.deepEqual(service.start(APP, first), { runId });
  // A known key with another input has another fingerprint, and is refused instead of being given
  // the first run.
  assert.throws(() => service.start(APP, { ...first, input: {} }), { code: 'invalid_args' });
  assert.deepEqual(service.findRequest(APP, first.requestKey, 'tasks'), other);
  assert.equal(service.findRequest(APP, first.requestKey, 'mail'), undefined);
  assert.deepEqual(
    service.list(APP, undefined, 20, 'tasks').runs.map((run) => run.runId),
    [other.runId],
  );
});

/**
 * The child has already failed and there is nothing to settle, so cleanup succeeds and only the
 * child's state can fail the run.
 */
const failedChild: ScriptServiceDeps['children'] = {
  children: () => [{ runId: 'child', state: 'failed' }],
  async settleChildren() {},
};
/**
 * An error of null stands for a run that ends as cancelled, any other for one that ends as failed
 * with that code. A guest that does nothing leaves the run open, so that only the deadline of 1 ms
 * can end it.
 */
const ends: {
  name: string;
  guest: (run: ReturnType<typeof started>, options: SandboxOptions) => unknown;
  rest?: Partial<ScriptServiceDeps>;
  error: string | null;
}[] = [
  { name: 'the user cancels it', guest: ({ service }, { runId }) => service.cancel(APP, runId!), error: null },
  { name: 'its app is disabled', guest: ({ disable }) => disable(APP), error: null },
  { name: 'its app is stopped', guest: ({ registration }) => void registration.stop(), error: null },
  { name: 'it takes too long', guest: () => {}, rest: { deadlineMs: 1 }, error: 'deadline_exceeded' },
  { name: 'it cannot be loaded', guest: (_run, { failed }) => failed?.('load_failed'), error: 'load_failed' },
  { name: 'it crashes', guest: (_run, { failed }) => failed?.('runtime_failed'), error: 'runtime_failed' },
  {
    name: 'its result is too large',
    guest: (_run, { result }) => result?.({ text: 'x'.repeat(MAX_TEXT) }),
    error: 'invalid_result',
  },
  { name: 'its result is no object', guest: (_run, { result }) => result?.(undefined), error: 'invalid_result' },
  {
    name: 'an agent that it started fails',
    // The script itself succeeds here; the failure comes from the child alone.
    guest: (_run, { result }) => result?.({}),
    rest: { children: failedChild },
    error: 'child_failed',
  },
  {
    name: 'no sandbox can be made',
    guest: () => {},
    rest: { sandbox: { create: () => assert.fail('no engine') } },
    error: 'load_failed',
  },
];

for (const { name, guest, rest, error } of ends) {
  test(`a run ends when ${name}`, async () => {
    // The guest refers to the constant that is still being assigned. That works because it is
    // called only once a run has started; a call from within the setup would throw.
    const opened = started((options) => guest(opened, options), rest);
    const { runId } = opened.service.start(APP, request());
    assert.deepEqual(end(await opened.until(runId)), { state: error ? 'failed' : 'cancelled', error, result: null });
    assert.equal(opened.service.live(APP, runId), false);
    assert.equal(opened.service.busy(APP), false);
  });
}

test('a run ends when its progress cannot be stored', async () => {
  const opened = started(({ progress }) => progress?.({ current: 1, total: 2 }));
  // The trigger fires only for updates that set the progress column, so other writes to the run
  // still get through.
  opened.db.exec(`CREATE TEMP TRIGGER full BEFORE UPDATE OF progress ON app_script_runs
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  const { runId } = opened.service.start(APP, request());
  assert.equal((await opened.until(runId)).error, 'storage_failed');
});

test('a run whose end found the disk full is over once there is space', async () => {
  const { db, service, until } = started(({ result }) => result?.({}));
  // SQLite does not lower the page limit below the present size, so a limit of 1 means that the
  // file cannot grow. The trigger then needs 1 MiB more, but only when the state becomes
  // completed; a failed end can still be written.
  db.exec(`CREATE TABLE filler (bytes);
    PRAGMA max_page_count = 1;
    CREATE TEMP TRIGGER full BEFORE UPDATE ON app_script_runs WHEN NEW.state = 'completed'
      BEGIN INSERT INTO filler VALUES (zeroblob(1048576)); END`);
  const { runId } = service.start(APP, request());
  await until(runId, (run) => run.cleanupError);
  // The run is kept while its end is not stored, and so still blocks its app.
  assert.throws(() => service.start(APP, request()), { code: 'rate_limited' });
  assert.equal((await until(runId)).error, 'storage_failed');
  assert.equal(service.busy(APP), false);
});

test('progress goes forward, towards one total', async () => {
  // Kept outside the guest, so that the test can report at moments of its own choice, even after
  // the cancel.
  let report: SandboxOptions['progress'];
  const { service, until } = started(({ progress }) => {
    report = progress;
  });
  const { runId } = service.start(APP, request());
  await until(runId, ({ state }) => state === 'running');
  // The label has 4 + 508 = 512 characters, exactly the limit. The placeholder and its space take
  // 19, which makes 527 after redaction; cutting back to 512 leaves 512 - 19 = 493 of the x.
  const label = `Ada ${'x'.repeat(508)}`;
  report?.({ current: 3, total: 10, label });
  const { progress, revision } = service.get(APP, runId);
  assert.deepEqual(progress, { current: 3, total: 10, label: `__PII_FIRST_NAME__ ${'x'.repeat(493)}` });
  report?.({ current: 3, total: 10, label });
  assert.equal(service.get(APP, runId).revision, revision, 'the same again is no change');
  // After 3 of 10, these go back, change the total, and pass the total.
  for (const wrong of [
    { current: 2, total: 10 },
    { current: 4, total: 12 },
    { current: 11, total: 10 },
  ]) {
    assert.throws(() => report?.(wrong), { code: 'invalid_args', userMessage: 'Invalid script progress.' });
  }
  service.cancel(APP, runId);
  // This breaks the same rules, but a report after the cancel is ignored rather than refused: a
  // throw would fail the test here.
  report?.({ current: 1, total: 1 });
  assert.equal((await until(runId)).progress?.current, 3);
});

test('a script waits for the user, who sees which run asks', async () => {
  const prompt = {
    appId: APP,
    action: 'mail.send',
    connectionId: 'mail:1',
    args: {},
    name: 'mail.send',
    appName: 'Notes',
    actionLabel: 'Send Mail',
    connectionName: 'Work',
  };
  const { service, interactions, until } = started(async ({ confirm, result }) =>
    result?.({ text: String(await confirm?.(prompt, new AbortController().signal)) }),
  );
  const { runId } = service.start(APP, request());
  const { pendingInteractions } = await until(runId, (run) => run.pendingInteractions.length > 0);
  const [asked] = interactions.pending(APP);
  assert.deepEqual([asked?.id, asked?.summary], [pendingInteractions[0], 'Allow send mail?']);
  // The approval makes confirm resolve to true, which the guest turns into text because its result
  // is checked against a schema.
  interactions.resolve({ interactionId: asked!.id, requestKey: randomUUID(), decision: 'approved' });
  assert.deepEqual((await until(runId)).result, { text: 'true' });
});

test('a run that is cleaned up late ends as it would have, and its app starts the next', async () => {
  const late = Promise.withResolvers<void>();
  const waits = [null, late.promise]; // the first is for agents that the script may have left behind
  // Once the list is empty, shift gives undefined and settling is immediate, so the second run is
  // not held up.
  const children = { children: () => [], settleChildren: async () => void (await waits.shift()) };
  const { service, until } = started(({ result }) => result?.({ text: 'done' }), { children, cleanupMs: 1 });
  const { runId } = service.start(APP, request());
  // Cleanup has 1 ms and waits for the late promise, so the error shows first. It is not final:
  // the result is kept until cleanup is through.
  await until(runId, (run) => run.cleanupError);
  late.resolve();
  assert.deepEqual(end(await until(runId)), { state: 'completed', error: null, result: { text: 'done' } });
  await until(service.start(APP, request()).runId);
});

test('an app whose run cannot be cleaned up starts no other until the program does', async () => {
  // This promise never settles, so cleanup can never finish within this service.
  const children = { children: () => [], settleChildren: () => new Promise<void>(() => {}) };
  const { db, service, until } = started(({ failed }) => failed?.('runtime_failed'), { children, cleanupMs: 1 });
  const { runId } = service.start(APP, request());
  const stuck = await until(runId, (run) => run.cleanupError);
  assert.deepEqual(end(stuck), { state: 'cancelling', error: 'runtime_failed', result: null });
  assert.throws(() => service.start(APP, request()), { code: 'rate_limited' });
  const refusal = { code: 'unavailable', userMessage: 'Script cleanup failed. Restart Desktop.' };
  // Purging stops the runs first and rejects before anything is deleted, so the record is still
  // there for the next service.
  await assert.rejects(service.purgeApp(APP), refusal);

  // A second service on the same database acts as the restart: its constructor marks unfinished
  // runs as interrupted, and it holds no live run that could block the app.
  const next = started(({ result }) => result?.({}), {}, db);
  assert.deepEqual(end(next.service.get(APP, runId)), { state: 'interrupted', error: 'interrupted', result: null });
  assert.equal(next.service.busy(APP), false);
  await next.until(next.service.start(APP, request()).runId);
  await next.service.purgeApp(APP);
  assert.deepEqual(next.service.recent({ limit: 1 }), []);
});

test('who watches a run hears of its changes only', async () => {
  const { service, until } = started(({ progress }) => progress?.({ current: 1, total: 2 }));
  const { runId } = service.start(APP, request());
  await until(runId, (run) => run.progress !== undefined);
  const heard: (ScriptRunView | null)[] = [];
  const { initial, close } = service.watch(APP, runId, (next) => heard.push(next()));
  assert.equal(initial.progress?.current, 1);
  // The run belongs to another app than the one named, so nothing is saved and nobody is told.
  service.childrenChanged('tasks', runId);
  assert.equal(heard.length, 0);
  service.childrenChanged(APP, runId);
  assert.equal(heard.at(-1)?.revision, initial.revision + 1);
  close();
  // Stopping cancels the run, which does change it, but the closed watcher hears nothing more.
  await service.stopAll();
  assert.equal(heard.length, 1);
});

/** Scripts that start an agent and return. */
async function startWithAgents(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), 'scripts-'));
  const model = scriptedModel();
  const execution = await openExecution(folder, model, {
    tools: [ASK_TOOL],
    // These callbacks use the service that is created further down, so none of them may be called
    // before this function has got there.
    parentLive: (appId, runId) => service.live(appId, runId),
    parentDeadline: (appId, runId) => service.deadline(appId, runId),
    parentChanged: (appId, runId) => service.childrenChanged(appId, runId),
  });
  // The execution has to be closed before its folder is removed, since its databases are in use
  // until then.
  t.after(async () => {
    await execution[Symbol.asyncDispose]();
    rmSync(folder, { recursive: true });
  });
  const { interactions } = execution;
  // The result is given as soon as the agent has started, not when it has ended, so the run has to
  // wait in finishing.
  const guest: Guest = async ({ runId, isLive, result }) => {
    const task = { profile: 'main', model: formatModelRef(model), message: 'Hi', requestKey: randomUUID() };
    const caller = { kind: 'app-script', appId: APP, runId: runId!, definitionRevision: 'r1', isLive } as const;
    await execution.service.start(APP, task, caller);
    result?.({});
  };
  const db = execution.databases.chat.get();
  const { service, until } = started(guest, { interactions, children: execution.service }, db);
  return { model, execution, db, service, until };
}

test('a script that has returned waits for its agents, and they end with a cancelled one', async (t) => {
  const { model, execution, service, until } = await startWithAgents(t);
  const asks = (run: ScriptRunView) => run.state === 'finishing' && run.pendingInteractions.length === 1;

  // The first run uses two answers, a question and the reply after it; the third is the question
  // at which the second run is cancelled.
  model.answers(answer('', toolCall('ask', {})), answer('Thanks'), answer('', toolCall('ask', {})));
  const first = service.start(APP, request());
  const { pendingInteractions } = await until(first.runId, asks);
  execution.service.answer(APP, { interactionId: pendingInteractions[0]!, answer: 'This', requestKey: randomUUID() });
  assert.equal((await until(first.runId)).state, 'completed');

  const second = service.start(APP, request());
  await until(second.runId, asks);
  service.cancel(APP, second.runId);
  const { state, childRunIds } = await until(second.runId);
  assert.equal(state, 'cancelled');
  assert.equal(execution.service.history(APP, childRunIds[0]!).state, 'cancelled');
});

test('a run ends also when the end of its agent could not be stored', async (t) => {
  const { model, db, service, until } = await startWithAgents(t);
  // The trigger is added while the model answers, when the agent's run is already stored, so only
  // later updates of it fail. Script runs are in another table and can still be written.
  model.answers(() => {
    db.exec(`CREATE TEMP TRIGGER full BEFORE UPDATE ON app_harness_runs BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
    return answer('Lost');
  });
  const { runId } = service.start(APP, request());
  // Accepting a cleanup error as well lets a stuck run fail the comparison below instead of being
  // waited for.
  const ended = await until(runId, (run) => run.cleanupError || run.state === 'failed');
  assert.deepEqual(end(ended), { state: 'failed', error: 'child_failed', result: null });
  assert.equal(service.busy(APP), false);
});
