/*
 * Checks that a schedule that is due each minute starts its script once per firing, through a
 * normal stop, kills at random moments and a time when the program is closed. The program is
 * started again and again on one user data folder, with a clock that a preloaded module moves, so
 * that no real minutes have to pass. `minutesAhead` carries the moved time from one start to the
 * next. At the end the recorded firings are compared with the runs that exist.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { OccurrenceView, ScheduleView } from '../src/shared/sdk/index.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

const MINUTE_MS = 60_000;
const KILLS = 2;

/**
 * An object with exactly one string property. It describes both the input and the result of the
 * script.
 */
const textSchema = (name: string) => ({
  type: 'object',
  properties: { [name]: { type: 'string', maxLength: 100 } },
  required: [name],
  additionalProperties: false,
});
const files = {
  'greet.js': 'export default ({ name }) => ({ text: "Hello " + name });',
  'manifest.json': JSON.stringify({
    formatVersion: 2,
    id: 'greeter',
    name: 'Greeter',
    actions: [],
    profiles: [],
    collections: [],
    views: [],
    scripts: [{ name: 'greet', entry: 'greet.js', inputSchema: textSchema('name'), resultSchema: textSchema('text') }],
  }),
};

let userData: string;
/**
 * Only ever grows. A start with a smaller value would turn the program's clock back.
 */
let minutesAhead = 0;
before(async () => {
  userData = await mkdtemp(join(tmpdir(), 'zivra-'));
});
after(() => rm(userData, { recursive: true, force: true, maxRetries: 5 }));

test('a schedule starts its script each minute, and never twice, however the program ends', async () => {
  // Disposed of even if an assertion throws. The explicit stop further down is still needed, since
  // the next start uses the same user data.
  await using first = await start();
  const { id } = await scheduleGreeting(first.ui);
  nextMinute(first.app);
  const [firing] = await firings(first.ui, id, 1);
  assert.equal(firing?.state, 'started');
  assert.deepEqual(await resultOf(first.ui, id, firing.runId!), { text: 'Hello Ann' });
  await first.app.stop();

  // Ten minutes pass while nothing runs, which has to show up later as a missed firing.
  minutesAhead += 10;
  for (let kill = 0; kill < KILLS; kill++) {
    await using killed = await start();
    nextMinute(killed.app);
    // Up to 1.5 seconds, so that the kill can come before, during or after the start of the
    // script.
    await sleep(Math.random() * 1_500);
    await killed.app.stop('SIGKILL');
  }

  await using last = await start();
  // The first firing and at least one more. Waiting until none is pending also gives this start
  // time to settle what the kills left open.
  const all = await firings(last.ui, id, 2);
  assert(
    all.some(({ reason }) => reason === 'missed'),
    'the time while it was closed',
  );
  const { runs } = await call(last.ui, 'scriptRuns.list', { appId: 'greeter', limit: 100 });
  // Firings that started nothing have no run id and drop out here.
  const started = all.flatMap(({ runId }) => runId ?? []);
  // Compares both ways: a run without a firing fails, and so does a firing whose run is not there.
  assert.deepEqual(new Set(runs.map(({ runId }: { runId: string }) => runId)), new Set(started));
  // The sets above hide duplicates, so this catches two firings that claim the same run.
  assert.equal(new Set(started).size, started.length);
});

async function start(): Promise<{ app: App; ui: DrivenPage } & AsyncDisposable> {
  // The module is loaded ahead of the program and gets the offset in milliseconds. At the first
  // start after the closed time that is 1 + 10 = 11 minutes, or 660,000.
  const env = {
    NODE_OPTIONS: `--import=${join(import.meta.dirname, 'moved-clock.ts')}`,
    CLOCK_AHEAD_MS: String(minutesAhead * MINUTE_MS),
  };
  const app = await startApp({ mode: 'demo', userData, env });
  return { app, ui: await app.view('http://localhost:'), [Symbol.asyncDispose]: () => app[Symbol.asyncDispose]() };
}

/**
 * Count and signal belong together: the signal moves the clock of the running program, and the
 * count lets the next start go on from there.
 */
function nextMinute(app: App): void {
  minutesAhead += 1;
  app.process.kill('SIGUSR2');
}

async function scheduleGreeting(ui: DrivenPage): Promise<ScheduleView> {
  // One at a time, as each grant has to name the policy version that the one before it left.
  for (const actionId of ['fs.write', 'fs.read', 'fs.loadApp']) await allowChat(ui, actionId);
  await callChat(ui, 'fs.mkdir', { path: '/apps/greeter', requestKey: 'folder' });
  for (const [name, content] of Object.entries(files)) {
    const file = { path: `/apps/greeter/${name}`, content, expectedRevision: null, requestKey: name };
    await callChat(ui, 'fs.write', file);
  }
  const { entry } = await callChat(ui, 'fs.stat', { path: '/apps/greeter' });
  const source = { path: entry.path, expectedRevision: entry.revision };
  const { revision: definitionRevision } = await callChat(ui, 'apps.load', source);
  // The version it returns is what the enabling below must name as expected.
  const { id, version: expectedVersion } = await call(ui, 'scheduleAdmin.create', {
    appId: 'greeter',
    definitionRevision,
    name: 'Each minute',
    cron: '* * * * *',
    timeZone: 'local',
    target: { kind: 'script', script: 'greet', input: { name: 'Ann' } },
    requestKey: randomUUID(),
  });
  return call(ui, 'scheduleAdmin.setEnabled', { id, expectedVersion, enabled: true });
}

/** In test mode nobody is asked, and what would ask is refused. */
async function allowChat(ui: DrivenPage, actionId: string): Promise<void> {
  const action = { appId: 'chat', connectionId: 'fs:mount:apps', actionId, level: 'allow', requestKey: randomUUID() };
  const expectedVersion = await ui.evaluate(`new Promise((resolve) => {
    platform.watch('access.state', {}, (state) => resolve(state.policyVersion), () => {});
  })`);
  await call(ui, 'access.setLevel', { ...action, expectedVersion });
}

/** The firings, once there are so many and none is left open. */
function firings(ui: DrivenPage, id: string, count: number): Promise<OccurrenceView[]> {
  // Yields false until both conditions hold and then the list itself, which ends the wait. The
  // count matters, because `every` is also true for an empty list.
  return ui.waitFor(`platform.call('scheduleAdmin.get', ${JSON.stringify({ id, limit: 100 })}).then(({ result }) => {
    const { occurrences } = result;
    return occurrences.length >= ${count} && occurrences.every(({ state }) => state !== 'pending') && occurrences;
  })`);
}

/** The result of the run, once it is there. */
function resultOf(ui: DrivenPage, id: string, runId: string): Promise<unknown> {
  const address = JSON.stringify({ id, runId });
  // As long as the run has no result, the expression yields nothing truthy and is tried again.
  return ui.waitFor(`platform.call('scheduleAdmin.getRun', ${address}).then(({ result }) => result.result)`);
}

/**
 * The same call through two clients: the program's own, and the one that acts as the chat app.
 */
const call = (ui: DrivenPage, name: string, args: object) => callThrough(ui, 'platform', name, args);
const callChat = (ui: DrivenPage, name: string, args: object) => callThrough(ui, `cap.app('chat')`, name, args);

// biome-ignore lint/suspicious/noExplicitAny: what each entry answers is checked where it is used
async function callThrough(ui: DrivenPage, client: string, name: string, args: object): Promise<any> {
  const reply = await ui.evaluate<{ ok: boolean; result: unknown }>(
    `${client}.call('${name}', ${JSON.stringify(args)})`,
  );
  assert(reply.ok, `${name}: ${JSON.stringify(reply)}`);
  return reply.result;
}
