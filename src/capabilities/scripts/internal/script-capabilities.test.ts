/*
 * Tests the script and schedule entries through a real dispatcher, with access levels, a script
 * service and a scheduler behind it. `opened` builds a fresh set for each test, and its `call`
 * returns either the result or the error code, so refusals are compared as plain texts. The
 * scheduler is not bound by `opened`; a test must do that itself before it runs scripts or keeps
 * schedules. The cases cover what the owner, another app, an agent and callers without access get
 * to see.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { DesktopDispatcher } from '../../../platform/ingress/ipc/index.ts';
import { type EntryCaller, EntryRegistry } from '../../../platform/registry/index.ts';
import { createWorld } from '../../../platform/scheduler/internal/testing-scheduler.ts';
import { scriptEntries } from '../../../platform/scripts/index.ts';
import { SCRIPT_APP, scriptRequest, startScripts } from '../../../platform/scripts/testing.ts';
import type { AppDefinition } from '../../../shared/sdk/index.ts';
import { SCHEDULE_CONNECTOR, SCRIPT_CONNECTOR } from '../connector.ts';
import { installScriptCapabilities, scriptResources } from './install-script-capabilities.ts';

const OWNER = SCRIPT_APP.id;
const view = (appId: string): EntryCaller => ({
  kind: 'app-view',
  appId,
  definitionRevision: 'r1',
  // The caller stays live for the whole test, so no guard fails on that account.
  isLive: () => true,
});
const shell: EntryCaller = { kind: 'ui', appId: null };

/** The app `notes` has scripts. The user lets the app `reader` use them, and the app `stranger` not. */
function opened() {
  const { access } = createTestAccess({
    apps: [],
    connectors: [SCRIPT_CONNECTOR, SCHEDULE_CONNECTOR],
    connections: [],
  });
  const connectors = ['scripts', 'schedules'];
  const uses = [
    { connection: `scripts:${OWNER}`, actions: ['scripts.run'] },
    { connection: `schedules:${OWNER}`, actions: ['schedules.manage'] },
  ];
  // All three apps declare the same uses. What sets `reader` apart from `stranger` is the level
  // given below, not its manifest.
  const apps = [OWNER, 'reader', 'stranger'].map((id) => ({ id, name: id, description: '', connectors, uses }));
  access.register({ apps });
  access.registerOwnedConnections(OWNER, scriptResources(SCRIPT_APP));
  // Each use has exactly one action, so the first is the whole list. `stranger` gets no level and
  // stays at the default 'off'.
  for (const { connection, actions } of uses) access.setLevel('reader', connection, actions[0]!, 'allow');

  // Runs are answered with an empty record, and whether an app is available is asked of the same
  // access service that the entries use.
  const scripts = startScripts(({ result }) => result?.({}), { available: (appId) => access.available(appId) });
  const scheduler = createWorld('2027-01-01T00:00:00Z').service;
  // The revision must be the one that requests name: `scripts.run` compares the two and refuses a
  // mismatch.
  scheduler.register(SCRIPT_APP, 'r1');
  const entries = { platform: new EntryRegistry(), cap: new EntryRegistry() };
  entries.platform.register(scriptEntries(scripts.service));
  const capabilities = installScriptCapabilities(entries.cap, scripts.service, access);
  // Any question to the user would be answered with no, and any warning fails the test.
  const dispatcher = new DesktopDispatcher({ ...entries, access, confirm: async () => false, warn: assert.fail });
  const call = async (caller: EntryCaller, name: string, args: object) => {
    // Compared by identity, not by content: another record with the same `kind` and `appId` goes
    // over the bridge `cap`.
    const bridge = caller === shell ? 'platform' : 'cap';
    // `args` is spread last, so a test may name another app than the owner.
    const reply = await dispatcher.call(
      { bridge, name, args: { appId: OWNER, ...args } },
      undefined,
      undefined,
      caller,
    );
    // biome-ignore lint/suspicious/noExplicitAny: the dispatcher has checked the result
    return reply.ok ? (reply.result as any) : reply.code;
  };
  return { ...scripts, access, scheduler, capabilities, call };
}

test('an app sees all runs of its scripts, and another app those that it started', async () => {
  const { capabilities, scheduler, service, until, call } = opened();
  // The access level is in place already, so the missing scheduler is the reason for this refusal.
  assert.equal(
    await call(view('reader'), 'scripts.run', scriptRequest()),
    'unavailable',
    'before there is a scheduler',
  );
  capabilities.bindScheduler(scheduler);
  const runs: Record<string, string> = {};
  for (const appId of ['reader', OWNER]) {
    const { runId } = await call(view(appId), 'scripts.run', scriptRequest());
    // Each run ends before the next one starts, so the lists below do not depend on timing.
    await until(runId);
    runs[appId] = runId;
  }
  // A third run, started from the shell. Neither app began it, so the owner must see it and
  // `reader` must not.
  const { runId } = await call(shell, 'scriptRuns.run', scriptRequest());
  await until(runId);

  const listed = async (caller: EntryCaller, name = 'scripts.list') => {
    const list: { runs: { runId: string }[] } = await call(caller, name, {});
    return new Set(list.runs.map((run) => run.runId));
  };
  // Sets, because the order of the list is not what is tested.
  const all = new Set([runs.reader, runs[OWNER], runId]);
  assert.deepEqual(await listed(view('reader')), new Set([runs.reader]));
  assert.deepEqual(await listed(view(OWNER)), all);
  assert.deepEqual(await listed(shell, 'scriptRuns.list'), all);
  for (const name of ['scripts.get', 'scripts.cancel']) {
    // `runId` is the shell's run. It exists, yet `reader` gets the answer 'not_found' and not
    // 'unauthorized', which would reveal it.
    assert.equal(await call(view('reader'), name, { runId }), 'not_found');
    // This run has ended, so what cancelling it returns is left open; it matters only that the run
    // is found.
    assert.notEqual(await call(view('reader'), name, { runId: runs.reader }), 'not_found');
  }
  assert.equal(service.get(OWNER, runs.reader!).initiatorAppId, 'reader');
  // The app is registered at 'r1', so a request for 'r0' must not start the newer script.
  assert.equal(await call(view('reader'), 'scripts.run', scriptRequest({ definitionRevision: 'r0' })), 'unavailable');
});

test('an agent gets a run once it has ended, and an app as it stands', async () => {
  const { capabilities, scheduler, call } = opened();
  capabilities.bindScheduler(scheduler);
  // The kind 'ui' together with an app id stands for an agent that acts for this app.
  // `scripts.get` waits for the end of a run for this kind alone.
  const agent: EntryCaller = { kind: 'ui', appId: 'reader' };
  const run = await call(agent, 'scripts.run', scriptRequest());
  // Both reads start together right after the run has begun. Waiting for the run before this line
  // would make the first assertion fail, as the view would then see it completed too.
  const [seen, awaited] = await Promise.all([view('reader'), agent].map((it) => call(it, 'scripts.get', run)));
  assert.notEqual(seen.state, 'completed');
  assert.equal(awaited.state, 'completed');
});

test('an app keeps schedules of scripts, and sees those of others only where it made them', async () => {
  const { access, capabilities, scheduler, call } = opened();
  capabilities.bindScheduler(scheduler);
  const target = { kind: 'script', script: 'count', input: {} };
  const agent = { kind: 'harness', profile: 'main', model: 'm', message: 'Hi' };
  // `rest` comes last and can replace the target. Each request gets a new key, so the two
  // creations below are separate requests.
  const request = (rest: object = {}) => ({
    name: 'Daily',
    cron: '0 9 * * *',
    timeZone: 'UTC',
    target,
    definitionRevision: 'r1',
    requestKey: randomUUID(),
    ...rest,
  });
  // `reader` has access to schedules, so it is the kind of the target that is refused.
  assert.equal(await call(view('reader'), 'schedules.create', request({ target: agent })), 'invalid_args');
  const own = await call(view(OWNER), 'schedules.create', request());
  const { id } = await call(view('reader'), 'schedules.create', request());
  const ids = async (appId: string) =>
    (await call(view(appId), 'schedules.list', {})).schedules.map((it: { id: string }) => it.id).sort();
  // The owner made a schedule as well, which must be missing here and present in the owner's own
  // list.
  assert.deepEqual(await ids('reader'), [id]);
  assert.deepEqual(await ids(OWNER), [id, own.id].sort());

  // Versions go up by one with each change: 1 when created, 2 after the rename, 3 after enabling.
  // The calls below depend on this order.
  const change = { id, expectedVersion: 1, definitionRevision: 'r1' };
  for (const [name, args] of [
    ['schedules.get', {}],
    ['schedules.update', { definitionRevision: 'r1', changes: { name: 'Mine' }, expectedVersion: 1 }],
    ['schedules.setEnabled', { enabled: true, expectedVersion: 1 }],
    ['schedules.remove', { expectedVersion: 1 }],
  ] as const) {
    // The version given is the right one for the owner's schedule, so a stale version cannot be
    // what causes the refusal.
    assert.equal(await call(view('reader'), name, { ...args, id: own.id }), 'not_found', name);
  }
  // A target is checked on update too, or a schedule of a script could be turned into one of an
  // agent. The refusal leaves the version at 1, which the rename then expects.
  assert.equal(
    await call(view('reader'), 'schedules.update', { ...change, changes: { target: agent } }),
    'invalid_args',
  );
  const renamed = await call(view('reader'), 'schedules.update', { ...change, changes: { name: 'Mine' } });
  assert.deepEqual([renamed.name, renamed.version], ['Mine', 2]);
  const enabled = await call(view('reader'), 'schedules.setEnabled', { id, enabled: true, expectedVersion: 2 });
  assert.equal(enabled.enabled, true);
  // Having made the schedule is not enough: without the level `reader` can no longer remove it.
  access.setLevel('reader', `schedules:${OWNER}`, 'schedules.manage', 'off');
  assert.equal(await call(view('reader'), 'schedules.remove', { id, expectedVersion: 3 }), 'unauthorized');
  // The refused removal changed nothing, so version 3 still holds, and the owner may remove a
  // schedule that another app made for its scripts.
  assert.deepEqual(await call(view(OWNER), 'schedules.remove', { id, expectedVersion: 3 }), {});
});

/**
 * It carries the owner's own app id, so the refusal cannot come from a foreign app; a script is
 * refused as such.
 */
const script: EntryCaller = {
  kind: 'app-script',
  appId: OWNER,
  runId: 'r',
  definitionRevision: 'r1',
  isLive: () => true,
};
const strangers: { name: string; caller: EntryCaller; entry: string }[] = [
  { name: 'a script', caller: script, entry: 'scripts.list' },
  { name: 'an app to which the user gave no access', caller: view('stranger'), entry: 'scripts.list' },
  { name: 'the user interface for no app', caller: { kind: 'ui', appId: null }, entry: 'scripts.catalog' },
];

for (const { name, caller, entry } of strangers) {
  test(`${name} reaches no scripts`, async () => {
    const { capabilities, scheduler, call } = opened();
    // Bound so that a missing scheduler cannot be the reason for the refusal.
    capabilities.bindScheduler(scheduler);
    assert.equal(await call(caller, entry, {}), 'unauthorized');
  });
}

test('the entries of the owner serve no app', async () => {
  const { service } = opened();
  for (const entry of scriptEntries(service)) {
    // The handler is called `read`, `run` or `open` depending on the entry, so it is found as the
    // first member that is a function.
    const handler = Object.values(entry).find((member) => typeof member === 'function');
    // Called directly, without the dispatcher, so the handler itself must refuse, and must throw
    // at once rather than return a rejected promise. Even the app that owns the scripts is turned
    // away.
    assert.throws(
      () => handler({ appId: OWNER, runId: 'r' }, view(OWNER), () => {}),
      { code: 'unauthorized' },
      entry.name,
    );
  }
});

test('only an app with scripts has something to share', () => {
  // A definition in format 1 has no `scripts` at all, unlike the next case, where the list is
  // there but empty.
  const plain: AppDefinition = { formatVersion: 1, id: 'a', name: 'A', actions: [], profiles: [], collections: [] };
  assert.deepEqual(scriptResources(plain), []);
  assert.deepEqual(scriptResources({ ...SCRIPT_APP, scripts: [] }), []);
  // The ids differ by connector while `ref` is the same, so a connection cannot be told apart by
  // `ref` alone.
  assert.deepEqual(
    scriptResources(SCRIPT_APP).map(({ id, ref }) => [id, ref]),
    [
      ['scripts:notes', 'scripts'],
      ['schedules:notes', 'scripts'],
    ],
  );
});
