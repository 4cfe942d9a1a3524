import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, beforeEach, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import Type from 'typebox';
import {
  ASK_TOOL,
  hasEnded,
  openExecution,
  type TestExecution,
  until,
} from '../../../../app/agents/testing-execution.ts';
import { setFileWriter } from '../../../../platform/logging/index.ts';
import { type ModelTool, NoRuntimeError } from '../../../../platform/tool-base/index.ts';
import { formatModelRef } from '../../../../shared/models/model-ref.ts';
import type { RunSnapshot } from '../../../../shared/sdk/index.ts';
import { answer, providerFailure, type ScriptedModel, scriptedModel, toolCall } from '../../testing.ts';
import type { AppCaller, RunInput } from './admission.ts';

const APP = 'notes';
const MIB = 1024 * 1024;

const root = mkdtempSync(join(tmpdir(), 'app-execution-'));
after(() => rmSync(root, { recursive: true }));
const newFolder = () => mkdtempSync(join(root, 'f-'));

let model: ScriptedModel;
beforeEach(() => {
  // One event for each text, and no summaries of long ones.
  model = scriptedModel({
    tokenSize: { min: MIB, max: MIB },
    models: [{ id: 'faux-1', contextWindow: 10 * MIB }],
  });
});

function input(rest: Partial<RunInput> = {}) {
  return { model: formatModelRef(model), message: 'Hi, I am Ada', requestKey: randomUUID(), ...rest };
}

function start(rest: Partial<RunInput & { profile: string }> = {}) {
  return { profile: 'main', ...input(rest) };
}

function end({ state, output, partial, error }: RunSnapshot) {
  return { state, output, partial, error };
}

const asks = () => answer('Let me ask.', toolCall('ask', {}));

function view(isLive = () => true, appId = APP): AppCaller {
  return { kind: 'app-view', appId, definitionRevision: 'revision-1', isLive };
}

function script(runId: string): AppCaller {
  return { kind: 'app-script', appId: APP, runId, definitionRevision: 'revision-1', isLive: () => true };
}

test('a session goes on with what was said, and a repeated request gives the first receipt', async () => {
  await using opened = await openExecution(newFolder(), model);
  const { service } = opened;
  model.answers(answer('Hello Ada'), (context) => answer(`${context.messages.length} messages`));
  const first = start();
  const [receipt, twin] = await Promise.all([service.start(APP, first), service.start(APP, first)]);
  assert.deepEqual(twin, receipt);
  const run = await until(opened, receipt.runId, hasEnded);
  assert.deepEqual(end(run), { state: 'completed', output: 'Hello __PII_FIRST_NAME__', partial: false, error: null });
  assert.equal(service.input(APP, receipt.runId), 'Hi, I am __PII_FIRST_NAME__');
  assert.deepEqual(await service.start(APP, first), receipt, 'also after the run');
  await assert.rejects(service.start(APP, { ...first, message: 'Other' }), {
    code: 'invalid_args',
    userMessage: 'The request key has different input.',
  });

  const { sessionId } = receipt;
  const next = await service.continue(APP, { sessionId, ...input({ requestKey: first.requestKey }) });
  assert.notEqual(next.runId, receipt.runId);
  assert.equal((await until(opened, next.runId, hasEnded)).output, '4 messages');
  assert.equal(service.get(APP, sessionId).latestRun.runId, next.runId);
  assert.equal(model.requests(), 2);
});

test('what was written before a last message without text stays', async () => {
  await using opened = await openExecution(newFolder(), model);
  model.answers(answer('Here it is.', toolCall('missing', {})), answer(''));
  const { runId } = await opened.service.start(APP, start());
  assert.equal((await until(opened, runId, hasEnded)).output, 'Here it is.');
});

const LONG = 'x'.repeat(256 * 1024);
const refusals: {
  name: string;
  rest?: Partial<RunInput & { profile: string }>;
  appId?: string;
  caller?: AppCaller;
  guard?: () => boolean;
  refusal: object;
}[] = [
  { name: 'an unknown app', appId: 'tasks', refusal: { code: 'unauthorized' } },
  { name: 'a message of white space', rest: { message: ' \n' }, refusal: { code: 'invalid_args' } },
  { name: 'a message over 256 KiB', rest: { message: `${LONG}x` }, refusal: { code: 'invalid_args' } },
  { name: 'a request key that is no UUID', rest: { requestKey: 'key' }, refusal: { code: 'invalid_args' } },
  { name: 'an unknown profile', rest: { profile: 'other' }, refusal: { code: 'not_found' } },
  { name: 'a model without a connection', rest: { model: 'faux' }, refusal: { code: 'unauthorized' } },
  { name: 'an unknown connection', rest: { model: 'ai:scripted:2/faux-1' }, refusal: { code: 'unauthorized' } },
  {
    name: 'an unknown model',
    rest: { model: 'ai:scripted:1/other' },
    refusal: { code: 'unavailable', userMessage: 'This model is unavailable.' },
  },
  { name: 'a view that is gone', caller: view(() => false), refusal: { code: 'unauthorized' } },
  { name: 'a view that goes meanwhile', caller: view(trueTimes(1)), refusal: { code: 'unauthorized' } },
  { name: 'a view of another app', caller: view(undefined, 'tasks'), refusal: { code: 'unauthorized' } },
  { name: 'a script that has ended', caller: script('ended'), refusal: { code: 'unauthorized' } },
  {
    name: 'an app that chooses the effort',
    caller: view(),
    rest: { thinkingLevel: 'low' },
    refusal: { code: 'unauthorized' },
  },
  { name: 'a run that is not wanted any more', guard: trueTimes(1), refusal: { code: 'unavailable' } },
];

function trueTimes(times: number): () => boolean {
  let left = times;
  return () => left-- > 0;
}

test('what may not start leaves nothing behind', async () => {
  await using opened = await openExecution(newFolder(), model);
  for (const { name, appId = APP, rest, caller, guard, refusal } of refusals) {
    await assert.rejects(opened.service.start(appId, start(rest), caller, guard), refusal, name);
  }
  assert.deepEqual(opened.service.recent({ limit: 1 }), []);
  model.answers(answer('Long'));
  const { runId } = await opened.service.start(APP, start({ message: LONG }), view());
  assert.equal((await until(opened, runId, hasEnded)).output, 'Long');
});

const SIGN_IN_AGAIN = 'The AI account must sign in again on your desktop.';
const ends: { name: string; answer: () => ReturnType<typeof answer>; run: ReturnType<typeof end> }[] = [
  {
    name: 'a refusal of the provider',
    answer: () => providerFailure('401: ada@example.com is unknown'),
    run: { state: 'failed', output: '', partial: false, error: SIGN_IN_AGAIN },
  },
  {
    name: 'an answer of 1 MiB',
    answer: () => answer('x'.repeat(MIB)),
    run: { state: 'completed', output: 'x'.repeat(MIB), partial: false, error: null },
  },
  {
    name: 'a longer answer',
    answer: () => answer('x'.repeat(MIB + 1)),
    run: { state: 'failed', output: '', partial: false, error: 'Run output exceeded 1 MiB.' },
  },
];

for (const { name, answer, run } of ends) {
  test(`a run ends with ${name}`, async () => {
    await using opened = await openExecution(newFolder(), model);
    model.answers(answer());
    const { runId } = await opened.service.start(APP, start());
    assert.deepEqual(end(await until(opened, runId, hasEnded)), run);
  });
}

test('an expired sign-in fails the run, and the log does not tell whose it was', async () => {
  const lines: string[] = [];
  setFileWriter((line) => lines.push(line));
  const expired = async () => {
    throw new Error('AI · ada@example.com sign-in expired.');
  };
  await using opened = await openExecution(newFolder(), model, {}, expired);
  const account = { id: 'ai:openai:1', connectorId: 'ai', name: 'AI', owner: 'user', ref: 'openai', isDefault: false };
  opened.access.addConnection({ ...account, account: 'ada@example.com' });
  const { sessionId, runId } = await opened.service.start(APP, start());
  const run = await until(opened, runId, hasEnded);
  assert.deepEqual(end(run), { state: 'failed', output: '', partial: false, error: 'The workload failed.' });
  const agentSessions = opened.databases.chat.get().prepare('SELECT count(*) FROM agent_sessions').pluck();
  assert.equal(agentSessions.get(), 0);
  await assert.rejects(opened.service.continue(APP, { sessionId, ...input() }), {
    constructor: NoRuntimeError, // by which the chat knows it
    code: 'unavailable',
    userMessage: 'This session has no retained runtime.',
  });
  setFileWriter(null);
  const log = lines.join('\n');
  assert.match(log, /could not finish: AI · ai:openai:1 sign-in expired/);
  assert.doesNotMatch(log, /ada@example/);
});

const cancellations: { name: string; cancel: (opened: TestExecution, runId: string) => unknown }[] = [
  { name: 'the user cancels it', cancel: ({ service }, runId) => service.cancel(APP, runId) },
  { name: 'its model is turned off', cancel: ({ access }) => access.setLevel(APP, 'ai:scripted:1', 'ai.use', 'off') },
  { name: 'its app is disabled', cancel: ({ access }) => access.disableApp(APP) },
  { name: 'the program ends', cancel: ({ service }) => service.close() },
];

for (const { name, cancel } of cancellations) {
  test(`a run that asks the user keeps its text when ${name}`, async () => {
    await using opened = await openExecution(newFolder(), model, { tools: [ASK_TOOL] });
    model.answers(asks());
    const { sessionId, runId } = await opened.service.start(APP, start());
    await until(opened, runId, (run) => run.pendingInteractions.length === 1);
    await assert.rejects(opened.service.continue(APP, { sessionId, ...input() }), {
      userMessage: 'This session already has an active run.',
    });
    const cancelled = until(opened, runId, hasEnded);
    await cancel(opened, runId);
    const expected = { state: 'cancelled', output: 'Let me ask.', partial: true, error: null };
    assert.deepEqual(end(name === 'the program ends' ? opened.service.history(APP, runId) : await cancelled), expected);
    assert.deepEqual(opened.interactions.pending(), []);
  });
}

test('every run ends when its model is turned off, also when the disk is full', async () => {
  await using opened = await openExecution(newFolder(), model, { tools: [ASK_TOOL] });
  const { service, access, databases } = opened;
  model.answers(asks(), asks());
  const runs = await Promise.all([service.start(APP, start()), service.start(APP, start())]);
  const states = (isReached: (run: RunSnapshot) => boolean) =>
    Promise.all(runs.map(async ({ runId }) => (await until(opened, runId, isReached)).state));
  await states((run) => run.pendingInteractions.length === 1);
  const db = databases.chat.get();
  const tables = ['app_interactions', 'app_harness_runs'];
  for (const table of tables) {
    db.exec(`CREATE TEMP TRIGGER full_${table} BEFORE UPDATE ON ${table} BEGIN SELECT RAISE(ABORT, 'disk full'); END`);
  }
  access.setLevel(APP, 'ai:scripted:1', 'ai.use', 'off');
  for (const table of tables) db.exec(`DROP TRIGGER full_${table}`);
  assert.deepEqual(await states(hasEnded), ['cancelled', 'cancelled']);
});

test('a run that ends while the disk is full is over once there is space, and its session goes on', async () => {
  await using opened = await openExecution(newFolder(), model);
  const { service, databases } = opened;
  const db = databases.chat.get();
  const tables = ['agent_session_runs', 'app_harness_runs'];
  db.exec('CREATE TABLE filler (bytes)');
  model.answers(() => {
    db.exec('PRAGMA max_page_count = 1'); // as many as there are
    for (const table of tables) {
      db.exec(`CREATE TEMP TRIGGER full_${table} BEFORE UPDATE ON ${table}
        BEGIN INSERT INTO filler VALUES (zeroblob(${MIB})); END`);
    }
    return answer('Lost');
  });
  const { runId, sessionId } = await service.start(APP, start());
  while (service.live(APP, runId)) await setImmediate();
  assert.equal(service.getRun(APP, runId).state, 'running');
  for (const table of tables) db.exec(`DROP TRIGGER full_${table}`);
  assert.equal((await until(opened, runId, hasEnded)).state, 'failed');

  model.answers(answer('Kept'));
  const next = await service.continue(APP, { sessionId, ...input() });
  assert.equal((await until(opened, next.runId, hasEnded)).output, 'Kept');
});

test('the instructions of a run keep the names of its tools when the user is called like one', async () => {
  await using opened = await openExecution(newFolder(), model, { tools: [{ ...ASK_TOOL, name: 'askAda' }] });
  const { service, definition } = opened;
  const profiles = definition.profiles.map((profile) => ({
    ...profile,
    name: 'other',
    instructions: 'Help Ada with askAda.',
  }));
  service.register({ ...definition, profiles }, 'revision-2');
  let instructions: unknown;
  model.answers(({ messages }) => {
    instructions = messages[0]?.content;
    return answer('Yes');
  });
  const { runId } = await service.start(APP, start({ profile: 'other' }));
  await until(opened, runId, hasEnded);
  assert.equal(instructions, 'Help __PII_FIRST_NAME__ with askAda.');
});

test('an agent writes no value of the profile for an app that may not read it, but what the app knows already', async () => {
  const written: string[] = [];
  const textTool = (name: string, execute: (text: string) => string): ModelTool => ({
    name,
    label: name,
    description: name,
    parameters: Type.Object({ text: Type.String() }),
    execute: async (_id, { text }) => ({ content: [{ type: 'text', text: execute(text) }] }),
  });
  const tools = [
    textTool('database_put', (text) => String(written.push(text))),
    textTool('database_get', () => 'By Bob'),
    textTool('notifications_show', (text) => text),
  ];
  const asked = 'Save __PII_FIRST_NAME__';
  const hidden = 'x__PII_FIRST_NAME__x';
  const put = answer(toolCall('database_put', { text: hidden }));
  const get = answer(toolCall('database_get', { text: '' }));
  const show = answer(toolCall('notifications_show', { text: hidden }));
  const runs = [
    { steps: [put], value: hidden },
    { steps: [show, put], value: hidden },
    { message: 'Save Bob', steps: [put], value: 'xBobx' },
    { steps: [get, put], value: 'xBobx' },
    { goesOn: true, steps: [put], value: 'xBobx' },
    { goesOn: true, user: 'Eve', steps: [put], value: hidden }, // another value than the app knows
    { user: 'Ada', steps: [put], value: 'xAdax' }, // named in the instructions
    { hidesProfile: false, steps: [put], value: 'xBobx' },
  ];
  let folder = '';
  let sessionId = '';
  for (const { hidesProfile = true, goesOn, user = 'Bob', message = asked, steps } of runs) {
    if (!goesOn) folder = newFolder();
    const redactor = {
      redact: (text: string) => text.replaceAll(user, '__PII_FIRST_NAME__'),
      restore: (text: string) => text.replaceAll('__PII_FIRST_NAME__', user),
    };
    await using opened = await openExecution(folder, model, { tools, redactor, hidesProfile: () => hidesProfile });
    model.answers(...steps, answer('Done'));
    const { service } = opened;
    const receipt = await (goesOn
      ? service.continue(APP, { sessionId, ...input({ message }) })
      : service.start(APP, start({ message })));
    ({ sessionId } = receipt);
    assert.equal((await until(opened, receipt.runId, hasEnded)).output, 'Done');
  }
  assert.deepEqual(
    written,
    runs.map(({ value }) => value),
  );
});

test('a run cancelled before it began never reaches the model', async () => {
  await using opened = await openExecution(newFolder(), model);
  const { service } = opened;
  const stop = service.onChange(() => service.cancel(APP, service.recent({ limit: 1 })[0]!.runId));
  const { runId } = await service.start(APP, start());
  const run = await until(opened, runId, hasEnded);
  stop();
  assert.deepEqual(end(run), { state: 'cancelled', output: '', partial: false, error: null });
  assert.deepEqual(service.cancel(APP, runId), { state: 'already_terminal' });
  assert.equal(model.requests(), 0);
});

test('a message whose run ended before its turn reaches the model once, with the next one', async () => {
  const folder = newFolder();
  const options = { tools: [ASK_TOOL], runResources: () => [{ key: 'page' }] };
  let sessionId: string;
  {
    await using opened = await openExecution(folder, model, options);
    model.answers(asks());
    const first = await opened.service.start(APP, start());
    await until(opened, first.runId, (run) => run.pendingInteractions.length === 1);
    const second = await opened.service.start(APP, start({ message: 'Write to Bob' }));
    await until(opened, second.runId, ({ state }) => state === 'running'); // but its agent waits for the page
    sessionId = second.sessionId;
  }
  await using opened = await openExecution(folder, model, options);
  const texts: unknown[] = [];
  for (const message of ['No, to Carol', 'Thanks']) {
    model.answers(({ messages }) => {
      texts.push(messages.filter(({ role }) => role === 'user').map(({ content }) => content));
      return answer('Done');
    });
    const { runId } = await opened.service.continue(APP, { sessionId, ...input({ message }) });
    await until(opened, runId, hasEnded);
  }
  const late = 'You were stopped before you could read this message:\n\nWrite to Bob';
  assert.deepEqual(texts, [
    [late, 'No, to Carol'],
    [late, 'No, to Carol', 'Thanks'],
  ]);
});

test('a script reaches only its own runs, and can wait for them', async () => {
  const changes: string[] = [];
  await using opened = await openExecution(newFolder(), model, {
    tools: [ASK_TOOL],
    parentLive: (_appId, runId) => runId !== 'ended',
    parentDeadline: () => Date.now() + 60_000,
    parentChanged: (_appId, runId) => changes.push(runId),
  });
  const { service } = opened;
  model.answers(asks(), answer('Thanks'), asks());
  const key = randomUUID();
  const child = await service.start(APP, start({ requestKey: key }), script('s1'));
  await assert.rejects(service.start(APP, start({ requestKey: key }), script('s2')), { code: 'invalid_args' });
  const { pendingInteractions } = await until(opened, child.runId, (run) => run.pendingInteractions.length === 1);
  const reply = { interactionId: pendingInteractions[0]!, answer: 'This', requestKey: randomUUID() };
  for (const foreign of [() => service.cancel(APP, child.runId, 's2'), () => service.answer(APP, reply, 's2')]) {
    assert.throws(foreign, { code: 'unauthorized' });
  }
  const settled = service.settleChildren(APP, 's1', false);
  assert.deepEqual(service.answer(APP, reply, 's1'), { state: 'answered' });
  await settled;
  assert.deepEqual(service.children(APP, 's1'), [{ runId: child.runId, state: 'completed' }]);
  assert.equal(service.history(APP, child.runId).output, 'Thanks');
  await assert.rejects(service.continue(APP, { sessionId: child.sessionId, ...input() }), { code: 'unauthorized' });

  const next = await service.continue(APP, { sessionId: child.sessionId, ...input() }, script('s1'));
  await until(opened, next.runId, (run) => run.pendingInteractions.length === 1);
  await service.settleChildren(APP, 's1', true);
  assert.equal(service.history(APP, next.runId).state, 'cancelled');
  assert.deepEqual(new Set(changes), new Set(['s1']));
});

test('a run that the last process left open reads interrupted, and its session goes on', async () => {
  const folder = newFolder();
  model.answers(answer('Before'), answer('After'));
  let receipt: { sessionId: string; runId: string };
  {
    await using opened = await openExecution(folder, model);
    receipt = await opened.service.start(APP, start());
    await until(opened, receipt.runId, hasEnded);
    opened.databases.chat.get().exec("UPDATE app_harness_runs SET state = 'running'");
  }
  await using opened = await openExecution(folder, model);
  const run = opened.service.getRun(APP, receipt.runId);
  assert.deepEqual(end(run), { state: 'interrupted', output: 'Before', partial: false, error: 'Desktop restarted.' });
  const next = await opened.service.continue(APP, { sessionId: receipt.sessionId, ...input() });
  assert.equal((await until(opened, next.runId, hasEnded)).output, 'After');

  await opened.service.purgeApp(APP);
  assert.deepEqual(opened.service.recent({ limit: 1 }), []);
  const left = opened.databases.chat.get().prepare('SELECT count(*) FROM agent_sessions').pluck().get();
  assert.equal(left, 0);
});
