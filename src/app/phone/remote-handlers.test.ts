/*
 * Runs the phone's handlers against a desktop with a scripted model, a real chat database and a
 * played clock, and checks what a connected phone reads, watches and changes. Each test opens its
 * own desktop, sets the model's answers before it starts a run, and disposes of everything at its
 * end. Streams send by the played clock, so a test makes a change, lets a second pass and then
 * looks at the last value. Many cases are about size: what is cut when a message would be too
 * large, and what must stay whole.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { answer, type ScriptedModel, scriptedModel, toolCall } from '../../capabilities/harness/testing.ts';
import { PlayedClock } from '../../platform/ingress/remote/internal/connector/testing-clock.ts';
import { PlayedPhone } from '../../platform/ingress/remote/internal/policy/testing-phone.ts';
import { SCRIPT_APP, scriptRequest, startScripts } from '../../platform/scripts/testing.ts';
import { Listeners } from '../../shared/listeners.ts';
import { ASK_TOOL, CHAT_WITHOUT_TOOLS, hasEnded, openExecution, until } from '../agents/testing-execution.ts';
import { installChat } from '../chat/install-chat.ts';
import { activityHandlers } from './activity-handlers.ts';
import { chatHandlers } from './chat-handlers.ts';
import { ownerHandlers } from './owner-handlers.ts';
import type { RemoteHandlerSources } from './sources.ts';

/**
 * Each desktop gets its own directory below this one, so one removal at the end clears them all.
 */
const root = mkdtempSync(join(tmpdir(), 'phone-handlers-'));
after(() => rmSync(root, { recursive: true }));

const APP = 'notes';
const SECOND = 1_000;

/** The services of a desktop, and a phone that is connected to them. */
async function open(model: ScriptedModel = scriptedModel(), minor?: number) {
  const opened = await openExecution(mkdtempSync(join(root, 'f-')), model, { tools: [ASK_TOOL] });
  const { access, service: harness, interactions, databases } = opened;
  const db = databases.chat.get();
  const chat = installChat({ execution: harness, db, definition: CHAT_WITHOUT_TOOLS });
  const scripts = startScripts(({ result }) => result?.({ total: 12.5, count: 3 }), { interactions }, db);
  const schedules = {
    rows: [] as ReturnType<RemoteHandlerSources['schedules']['shellList']>,
    changes: new Listeners(),
  };
  const clock = new PlayedClock();
  // Holds what the three handler groups below read. `satisfies` checks the members that are here,
  // and the cast hides that `apps`, `live`, `files` and `uploads` are absent, so the handlers that
  // need those cannot be added without them.
  const sources = {
    ...{ appVersion: '1.2.3', remoteReady: () => true, clock, scripts: scripts.service, harness, chat },
    appName: (appId: string) => access.appName(appId),
    access: {
      state: () => access.state(),
      edit: (...edit) => access.edit(...edit),
      // The connection of the scripted model has a problem from the start, which the tests by
      // minor version look for.
      problems: () => new Map([['ai:scripted:1', 'reconnect']]),
      onChange: (listener) => access.onChange(listener),
    },
    schedules: {
      shellList: () => schedules.rows,
      shellSetEnabled: async (_id, enabled) => ({ enabled }),
      onChange: (listener) => schedules.changes.listen(listener),
    },
  } satisfies Partial<RemoteHandlerSources> as unknown as RemoteHandlerSources;
  const handlers = { ...ownerHandlers(sources), ...activityHandlers(sources), ...chatHandlers(sources) };
  const phone = new PlayedPhone(handlers, { clock, ...(minor !== undefined && { minor }) });
  const send = (text: string, conversationId: string | null = null, key?: string) =>
    phone.change('chat.send', { conversationId, text }, key);
  return {
    ...{ ...opened, chat, scripts, schedules, phone, send },
    // Waits until the chat rests, after an answer or an error. The listener is set before the
    // first look, so an end between the two is not missed. The look is needed because a chat that
    // already rests may announce nothing more.
    async answered(conversationId: string) {
      const { promise, resolve } = Promise.withResolvers<void>();
      const look = () => ['idle', 'error'].includes(chat.get(conversationId, 1).state) && resolve();
      const stop = chat.onChange(look);
      look();
      await promise;
      stop();
    },
    // Goes from the outside in: the phone leaves first, then scripts and chat stop, and the
    // execution they were built on goes last.
    async [Symbol.asyncDispose]() {
      phone.end();
      await scripts.service.close();
      chat.close();
      await opened[Symbol.asyncDispose]();
    },
  };
}

test('a phone chats, and sees the end of an answer although the network took nothing meanwhile', async () => {
  const model = scriptedModel();
  await using desktop = await open(model);
  const { phone, send, chat } = desktop;
  model.answers(answer('One'), answer('Two'), answer('Other'));
  const key = randomUUID();
  const { conversationId } = await send('Hello', null, key);
  // The same key again gives the same conversation. Had it started a second one, the list below
  // would show two chats named Hello, and the second message would not get the answer 'Two'.
  assert.equal((await send('Hello', null, key)).conversationId, conversationId);
  await desktop.answered(conversationId);
  const stream = await phone.watch('conversations.get', { conversationId });
  const list = await phone.watch('conversations.watch', {});
  assert.deepEqual(
    list.values[0]?.conversations.map(({ title, state }) => [title, state]),
    [
      ['Main', 'idle'],
      ['Hello', 'idle'],
    ],
  );

  const main = await phone.watch('conversations.get', { conversationId: list.values[0]!.mainId! });
  assert.deepEqual([main.values[0]?.title, main.values[0]?.state, main.values[0]?.messages], ['Main', 'idle', []]);

  // Without credit nothing reaches the phone, though the chat goes on. Once there is credit again,
  // a single resync brings the newest state, so the answer that ended meanwhile is seen without
  // the steps before it.
  phone.hasCredit = false;
  phone.clock.pass(SECOND);
  await send('More', conversationId);
  await desktop.answered(conversationId);
  phone.hasCredit = true;
  phone.clock.pass(SECOND);
  assert.deepEqual([stream.resyncs, stream.values.at(-1)?.messages.at(-1)?.text], [1, 'Two']);

  const { length } = stream.values;
  const other = await send('Something else');
  await desktop.answered(other.conversationId);
  phone.clock.pass(SECOND);
  // The stream hears of each change in any chat, but its own text is the same as before, so
  // `snapshots` sends nothing.
  assert.equal(stream.values.length, length, 'another chat is no news');

  chat.remove(conversationId);
  // The first change finds the chat gone, which ends the stream with one more resync and no value.
  // The next two must add nothing, hence 2 resyncs and not 4.
  for (let change = 0; change < 3; change++) {
    phone.clock.pass(SECOND);
    chat.announceChange();
  }
  assert.deepEqual([stream.resyncs, stream.values.length], [2, length]);
  await assert.rejects(phone.watch('conversations.get', { conversationId }), { code: 'not_found' });
});

const EMOJI = '👍';
/**
 * What is shown depends on the characters. 4,000 times '日本' is 8,000 UTF-16 units, or 24,000 bytes
 * in UTF-8. 4,000 control characters come to 24,000 bytes as well, because JSON writes each as
 * six. The leading 'a' puts each emoji at an odd place, so a cut at 8,000 units would halve one: 1
 * + 3,999 × 2 = 7,999 is kept instead.
 */
const answers: { name: string; text: string; shown: string; end: string }[] = [
  { name: 'a long answer in Japanese', text: '日本'.repeat(20_000), shown: '日本'.repeat(4_000), end: '日本' },
  {
    name: 'emoji that the limit splits',
    text: `a${EMOJI.repeat(20_000)}`,
    shown: `a${EMOJI.repeat(3_999)}`,
    end: EMOJI,
  },
  { name: 'control characters', text: '\u0001'.repeat(40_000), shown: '\u0001'.repeat(4_000), end: '\u0001' },
];

test('a phone gets the beginning of every answer in its chat, and the end in Activity', async () => {
  const model = scriptedModel({ tokenSize: { min: 100_000, max: 100_000 } });
  await using desktop = await open(model);
  const { phone } = desktop;
  for (const { name, text, shown, end } of answers) {
    model.answers(answer(text));
    const { conversationId } = await desktop.send(name);
    await desktop.answered(conversationId);
    const chat = await phone.watch('conversations.get', { conversationId });
    assert.equal(chat.values[0]?.messages.at(-1)?.text, shown, name);
    // The newest run comes first, so a limit of one finds the run that has just ended.
    const { runs } = await phone.read('activity.list', { limit: 1 });
    const { run, output } = await phone.read('activity.get', { kind: 'harness', id: runs[0]!.id });
    assert.deepEqual([run.title, run.appName, run.active], [name, 'Chat', false]);
    // Activity keeps the end of the text, which may be a single piece. If it is more than that
    // piece, it must be longer than 5,000 units.
    assert.ok(output?.endsWith(end) && (output === end || output.length > 5_000), name);
  }
});

test('Activity lists the runs of scripts and agents page by page, and cancels them', async () => {
  const model = scriptedModel();
  await using desktop = await open(model);
  const { phone, service, scripts, databases } = desktop;
  const [script] = SCRIPT_APP.scripts;
  const number = { type: 'number', minimum: 0, maximum: 100 } as const;
  // The shared script's schema is widened to take two numbers, one with a fraction. The phone then
  // gets 12.5 as text, while the whole number 3 stays a number.
  const resultSchema = { ...script!.resultSchema, properties: { total: number, count: number } };
  scripts.service.register({ ...SCRIPT_APP, scripts: [{ ...script!, resultSchema }] }, 'r1');
  const { runId: scriptId } = scripts.service.start(APP, scriptRequest());
  await scripts.until(scriptId);
  assert.deepEqual((await phone.read('activity.get', { kind: 'script', id: scriptId })).result, {
    total: '12.5',
    count: 3,
  });

  // The first two answers end their runs. The third calls the asking tool, so its run stays open
  // until it is cancelled further down.
  model.answers(answer('One'), answer('Two'), answer(toolCall('ask', {})));
  const start = { profile: 'main', model: 'ai:scripted:1/faux-1', message: 'Hello' };
  const ids = [scriptId];
  for (let run = 0; run < 2; run++) {
    // A fresh key for each start makes these two runs, not one run and its repeat.
    const { runId } = await service.start(APP, { ...start, requestKey: randomUUID() });
    await until(desktop, runId, hasEnded);
    ids.push(runId);
  }
  const db = databases.chat.get();
  // With one time for all rows, in both tables, only the ids can decide the order. Pages of one
  // then show whether a cursor skips or repeats a run whose time equals that of the page before.
  for (const table of ['app_script_runs', 'app_harness_runs']) db.exec(`UPDATE ${table} SET updated_at = 7`);
  const seen: string[] = [];
  let cursor: string | null = null;
  do {
    const page: Awaited<ReturnType<typeof phone.read<'activity.list'>>> = await phone.read('activity.list', {
      ...(cursor && { cursor }),
      limit: 1,
    });
    seen.push(...page.runs.map(({ id }) => id));
    cursor = page.nextCursor;
  } while (cursor);
  // Scripts and agents share one list: three runs in three pages, with the highest id first.
  assert.deepEqual(seen, ids.sort().reverse());
  await assert.rejects(phone.read('activity.list', { cursor: 'b7_a' }), { code: 'invalid_args' });

  const { runId: id } = await service.start(APP, { ...start, requestKey: randomUUID() });
  await until(desktop, id, (run) => run.pendingInteractions.length === 1);
  const watched = await phone.watch('activity.watch', {});
  assert.deepEqual([watched.values[0]?.runs[0]?.title, watched.values[0]?.runs[0]?.pendingInteractions], ['Main', 1]);
  // A run that waits for an answer still counts as running, and the two that have ended do not.
  assert.equal((await phone.read('status.read', {})).runningConversations, 1);
  const cancel = (runId: string) => phone.change('activity.cancel', { kind: 'harness', id: runId });
  // A cancel is only a request at first, so the test waits for the end before it asks again. A run
  // that has ended is reported as such, and an unknown id is an error.
  assert.deepEqual(await cancel(id), { state: 'cancel_requested' });
  await until(desktop, id, hasEnded);
  assert.deepEqual(await cancel(id), { state: 'already_terminal' });
  await assert.rejects(cancel(randomUUID()), { code: 'not_found' });
  phone.clock.pass(SECOND);
  assert.equal(watched.values.at(-1)?.runs[0]?.state, 'cancelled');
});

test('every question reaches the phone, however long its options, and the whole option is the answer', async () => {
  const model = scriptedModel();
  await using desktop = await open(model);
  const { phone, service, interactions } = desktop;
  model.answers(answer(toolCall('ask', {})));
  const start = { profile: 'main', model: 'ai:scripted:1/faux-1', message: 'Hello', requestKey: randomUUID() };
  const { runId } = await service.start(APP, start);
  await until(desktop, runId, (run) => run.pendingInteractions.length === 1);
  const run = interactions.forRun(APP, runId);
  const options = Array.from({ length: 20 }, (_, index) => `${index} ${'選'.repeat(200)}`);
  const stream = await phone.watch('interactions.pending', {});
  // 1,800 characters, which fit while few questions are open, so the title must arrive uncut.
  const question = 'どれ'.repeat(900);
  const first = new AbortController();
  void run.ask({ question, fieldLabel: '', pii: false }, first.signal);
  phone.clock.pass(SECOND);
  assert.equal(stream.values.at(-1)!.interactions[1]!.title, question, 'shortened only where it must be');
  // Takes the first question back. The ten that follow and the one the agent asked make the 11
  // counted below.
  first.abort();
  const outcomes = Array.from({ length: 10 }, () =>
    run.ask({ question: `${EMOJI[0]}${'どれ'.repeat(900)}`, fieldLabel: '', pii: false, options }),
  );
  phone.clock.pass(SECOND);
  const pending = stream.values.at(-1)!.interactions;
  assert.equal(pending.length, 11);
  // Place 0 is the agent's own question, so this is the first of the ten, the one `outcomes[0]`
  // waits for.
  const { id, title, options: shown } = pending[1]!;
  assert.ok(title.endsWith('…') && shown[3]!.endsWith('…'));
  const requestKey = randomUUID();
  // Answers with the shortened option, twice under one key. The second call comes when the
  // question is no longer pending, and must still count as the same answer.
  const resolve = () =>
    phone.change('interactions.resolve', { interactionId: id, requestKey, answer: shown[3]! }, requestKey);
  assert.deepEqual([await resolve(), await resolve()], [{ state: 'answered' }, { state: 'answered' }]);
  // The asker gets the option as it was written, not the cut text the phone sent.
  assert.deepEqual(await outcomes[0], { state: 'answered', answer: options[3], pii: false });
  const other = { interactionId: id, requestKey, answer: 'No' };
  await assert.rejects(phone.change('interactions.resolve', other), { code: 'invalid_args' });
});

test('Access fits a message with forty apps, and a level can be set from it', async () => {
  await using desktop = await open();
  const { phone, access } = desktop;
  const connectors = ['ai', 'browser', 'database'];
  const stream = await phone.watch('access.state', {});
  const only = { id: 'only', name: 'Only', description: '説明'.repeat(900), connectors, uses: [] };
  access.register({ apps: [only] });
  phone.clock.pass(SECOND);
  const described = stream.values.at(-1)!.apps.find(({ id }) => id === only.id)!;
  assert.equal(described.description, only.description, 'shortened only where it must be');
  // Forty apps with long names and descriptions, and three connections each, are too much for one
  // message, so some must be left out.
  for (let index = 0; index < 40; index++) {
    const id = `app-${index}`;
    access.register({
      apps: [{ id, name: 'アプリ'.repeat(80), description: '説明'.repeat(900), connectors, uses: [] }],
    });
    const data = { connectorId: 'database', name: '表'.repeat(300), owner: id, isDefault: false };
    access.registerOwnedConnections(
      id,
      [...'abc'].map((ref) => ({ ...data, id: `database:${id}:${ref}`, ref })),
    );
  }
  phone.clock.pass(SECOND);
  const state = stream.values.at(-1);
  const idOf = ({ id }: { id: string }) => id;
  assert.ok(state!.apps.length > 20, `${state!.apps.length} apps`);
  // Whatever is left out, a row of an app that is shown must not point to a connection missing
  // from the same message.
  const connections = state!.connectors.flatMap((it) => it.connections.map(idOf));
  const named = state!.apps.flatMap((app) => app.connectors.flatMap(({ rows }) => rows));
  assert.ok(named.every(({ connectionId }) => connections.includes(connectionId)));

  const requestKey = randomUUID();
  const target = { appId: 'app-1', connectionId: 'ai:scripted:1', actionId: 'ai.use', level: 'off' } as const;
  const edit = { ...target, expectedVersion: state!.policyVersion, requestKey };
  const saved = await phone.change('access.setLevel', edit, requestKey);
  // The first save has moved the policy on, so `expectedVersion` is now old. The repeat still
  // gives the saved result, because its key is known.
  assert.deepEqual(await phone.change('access.setLevel', edit, requestKey), saved);
  assert.equal(access.check('app-1', target.connectionId, target.actionId), 'off');
  // The same edit, but its key is not given for the envelope too, and the two must agree.
  await assert.rejects(phone.change('access.setLevel', edit), { code: 'invalid_args' });
  // A new key makes this a new edit, which is judged by its version and refused as out of date.
  const stale = { ...edit, requestKey: randomUUID() };
  await assert.rejects(phone.change('access.setLevel', stale, stale.requestKey), {
    message: 'Access changed. Review it and try again.',
  });
  phone.clock.pass(SECOND);
  assert.equal(stream.values.at(-1)?.policyVersion, saved.policyVersion);
});

// `group` and `problem` reach a phone from minor 7 on. For minor 6 both are absent, though the
// desktop has them.
for (const { minor, shown } of [
  { minor: 6, shown: [undefined, undefined] },
  { minor: 7, shown: ['account', 'reconnect'] },
]) {
  test(`a phone of minor ${minor} reads of Access what it knows`, async () => {
    await using desktop = await open(scriptedModel(), minor);
    const { connectors } = (await desktop.phone.watch('access.state', {})).values[0]!;
    const ai = connectors.find(({ id }) => id === 'ai')!;
    assert.deepEqual([ai.group, ai.connections[0]?.problem], shown);
  });
}

test('a phone of minor 2 gets the list of chats as it was before there was Main', async () => {
  await using desktop = await open(scriptedModel(), 2);
  desktop.chat.mainId();
  // The comparison is strict, so the value must also come without a `mainId`, not just without the
  // chat.
  assert.deepEqual((await desktop.phone.watch('conversations.watch', {})).values, [{ conversations: [] }]);
});

test('the status is told when it changes, not when time passes', async () => {
  const model = scriptedModel();
  await using desktop = await open(model);
  const stream = await desktop.phone.watch('status.watch', {});
  // Time for ten checks at one a second, with `desktopTime` as the one thing that could differ.
  desktop.phone.clock.pass(10 * SECOND);
  assert.equal(stream.values.length, 1);
  // The run stops at a question and goes on counting as running, so the later checks find the same
  // number and one new value is sent.
  model.answers(answer(toolCall('ask', {})));
  const start = { profile: 'main', model: 'ai:scripted:1/faux-1', message: 'Hello', requestKey: randomUUID() };
  await desktop.service.start(APP, start);
  desktop.phone.clock.pass(10 * SECOND);
  assert.deepEqual(
    stream.values.map(({ runningConversations }) => runningConversations),
    [0, 1],
  );
});

test('of 150 schedules a phone gets as many as fit', async () => {
  await using desktop = await open();
  const { phone, schedules } = desktop;
  // Names decide the size of a row. Short ones reach the count of 100. A name of 300 characters,
  // used for both the schedule and its app, takes 1,800 bytes, so 35 rows already hold 63,000
  // bytes of names.
  const row = { appId: APP, rule: '0 8 * * * · Europe/Berlin', enabled: true, available: true, nextRunAt: 1 };
  const rows = (name: string) =>
    Array.from({ length: 150 }, (_, id) => ({ ...row, id: `${id}`, name, appName: name, lastOutcome: 'completed' }));
  const stream = await phone.watch('scheduleAdmin.watch', {});
  const counts = ['Morning', '朝'.repeat(300)].map((name) => {
    schedules.rows = rows(name);
    // The rows are replaced before the change is told, since the stream reads them anew when it
    // makes its value.
    schedules.changes.emit();
    phone.clock.pass(SECOND);
    return stream.values.at(-1)!.schedules.length;
  });
  assert.deepEqual(counts, [100, 35]);
});

test('a call of an app can be allowed from the phone', async () => {
  await using desktop = await open();
  const { phone, interactions } = desktop;
  const stream = await phone.watch('interactions.pending', {});
  const prompt = { actionLabel: 'Read', connectionName: 'Mail', summary: 'Allow once?' };
  // Not awaited here, because it settles only once the phone has decided. Its deadline is by the
  // real clock, which the played one does not move.
  const isAllowed = interactions.approveCall(APP, prompt, new AbortController().signal, Date.now() + 60_000);
  phone.clock.pass(SECOND);
  const { id, kind, title } = stream.values.at(-1)!.interactions[0]!;
  assert.deepEqual([kind, title], ['approval', 'Read']);
  const key = randomUUID();
  // An approval carries a `decision` and no `answer`, so the handler passes it on without looking
  // for a whole option.
  await phone.change('interactions.resolve', { interactionId: id, requestKey: key, decision: 'approved' }, key);
  assert.equal(await isAllowed, true);
  phone.clock.pass(SECOND);
  assert.deepEqual(stream.values.at(-1)?.interactions, []);
});
