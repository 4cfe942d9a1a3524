/*
 * Runs sessions of the harness against a scripted model and checks what the model is sent, what
 * the tools receive, what gets stored and how a run ends. A fresh store, access service, model and
 * runtime factory are built before each test, but all the stores open one database file, so a
 * counter gives each test its own session id. A test queues the model's answers, creates or opens
 * a runtime through options(), prompts it and then inspects the captured requests, events and
 * stored entries. An answer may be a function, which sees the request as the provider would and
 * can refuse it. A conversation goes on after a restart by closing one runtime and opening another
 * with the same options.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, beforeEach, test } from 'node:test';
import Type from 'typebox';
import type { AccessService } from '../../../../platform/access/index.ts';
import { createTestAccess } from '../../../../platform/access/testing.ts';
import type { ApprovalRequest } from '../../../../platform/interactions/index.ts';
import { attestCheckedImage, MaskedImagePolicy, type ModelTool } from '../../../../platform/tool-base/index.ts';
import { testRedactor } from '../../../profile/testing.ts';
import { answer, providerFailure, type ScriptedModel, scriptedModel, thinking, toolCall } from '../../testing.ts';
import type { RunEvent } from '../agent-runs/run-events.ts';
import { ProfilePiiContentRedactor } from '../privacy/pii-content-redactor.ts';
import { defineWorkloadProfile, type WorkloadProfile } from '../workload-profile.ts';
import type { PiHarnessSessionRuntime } from './lane-runtime.ts';
import { PiSessionRuntimeFactory, type RuntimeOptions } from './lane-runtime-factory.ts';
import type { LaneResult } from './toolkit.ts';
import { openPiChatDatabase, ZivraSqliteFactory } from './toolkit-database.ts';
import { PiSqliteSessionStore } from './toolkit-sessions.ts';

const AI = 'ai:scripted:1';
/**
 * The database file in this folder outlives the single tests and is removed after the last one, so
 * entries of earlier tests are still in it while later ones run.
 */
const folder = mkdtempSync(join(tmpdir(), 'lane-runtime-'));
after(() => rmSync(folder, { recursive: true }));

/**
 * The match is case-sensitive: "Ada" becomes the placeholder and back, while "ADA" or "ada" passes
 * through untouched. Some tests use this to tell a value restored here from one that came another
 * way.
 */
const redactor = new ProfilePiiContentRedactor({
  redact: (text) => text.replaceAll('Ada', '__PII_NAME__'),
  restore: (text) => text.replaceAll('__PII_NAME__', 'Ada'),
});

/**
 * The base that other tests spread and override. Its answer names Ada even if the arguments do
 * not, so a result that reaches the model unredacted shows up.
 */
const greet: ModelTool = {
  name: 'greet',
  label: 'Greet',
  description: 'Greets somebody.',
  parameters: Type.Object({ name: Type.String() }),
  execute: async (_id, { name }) => ({ content: [{ type: 'text', text: `Hello ${name}, from Ada` }] }),
};

let sessions: PiSqliteSessionStore;
let access: AccessService;
let model: ScriptedModel;
let runtimes: PiSessionRuntimeFactory;
let events: RunEvent[];
/**
 * Not reset between tests. Two tests with the same number would meet in one stored session,
 * because the database file is shared.
 */
let sessionCount = 0;

// The order matters: the factory takes the store and the access service when it is built, so both
// must exist first. A test that needs another model or another redactor replaces it afterwards.
beforeEach(() => {
  sessions = new PiSqliteSessionStore({
    databasePath: join(folder, 'chat.db'),
    sqlite: new ZivraSqliteFactory((path, options) => openPiChatDatabase(path, options, () => null)),
  });
  // The AI action is allowed by default, so a test has to switch it off to see a refusal. Mail has
  // two connections, one of them with the user's name in its own name, so a tool for it has to be
  // told which one to use and the name has to be hidden.
  ({ access } = createTestAccess({
    connectors: [
      {
        id: 'ai',
        name: 'AI',
        description: '',
        icon: '',
        group: 'account',
        multiple: false,
        actions: [{ id: 'ai.use', label: 'Use AI', kind: 'write', defaultLevel: 'allow', tools: [] }],
      },
      {
        id: 'mail',
        name: 'Mail',
        description: '',
        icon: '',
        group: 'account',
        multiple: true,
        actions: [{ id: 'mail.read', label: 'Read mail', kind: 'read', tools: ['read_mail', 'open_url'] }],
      },
    ],
    apps: [{ id: 'notes', name: 'Notes', description: '', connectors: ['ai', 'mail'] }],
    connections: [
      { id: AI, connectorId: 'ai', name: 'Scripted', owner: 'user', ref: '1', isDefault: true },
      { id: 'mail:1', connectorId: 'mail', name: 'Work', owner: 'user', ref: '1', isDefault: true },
      { id: 'mail:2', connectorId: 'mail', name: 'Ada · 2', owner: 'user', ref: '2', isDefault: false },
    ],
  }));
  model = scriptedModel();
  runtimes = new PiSessionRuntimeFactory({ sessions, access, redactor });
  events = [];
  sessionCount += 1;
});
afterEach(() => sessions.close());

/**
 * Within one test, repeated calls give the same session id, which lets open() continue what
 * create() began. The current model is read at the time of the call, so a test that assigns
 * another one must do so before it calls this.
 */
function options(profile: Partial<WorkloadProfile> = {}, rest: Partial<RuntimeOptions> = {}): RuntimeOptions {
  // The tools given are also the active ones unless the profile names others, because the profile
  // is spread last and wins over the defaults.
  const { tools = [] } = profile;
  return {
    piSessionId: `pi-${sessionCount}`,
    profile: defineWorkloadProfile({
      id: 'notes:main',
      appId: 'notes',
      systemPrompt: 'You take notes.',
      tools,
      activeToolNames: tools.map(({ name }) => name),
      piiPolicy: 'redact',
      ...profile,
    }),
    model,
    toolContext: {},
    // Looks up the events array when an event arrives, so it writes to the array of the running
    // test. A test that passes its own onEvent leaves that array empty.
    onEvent: (event) => events.push(event),
    ...rest,
  };
}

/**
 * Turns a refusal into text with its message, so that a failed comparison shows why the operation
 * was not accepted instead of only that it was not.
 */
function status(result: LaneResult): string {
  return result.ok ? result.value.status : `refused: ${result.error.message}`;
}

/**
 * Entries are found from the tip backwards, newest first, so the first message is the one the run
 * ended with. A suspended result or one without a tip fails the assertion rather than giving an
 * empty reply.
 */
async function lastReply(runtime: PiHarnessSessionRuntime, result: LaneResult): Promise<unknown> {
  assert(result.ok && result.value.status !== 'suspended' && result.value.tipId);
  const [entry] = await runtime.findEntries({ start: result.value.tipId, type: 'message' });
  return entry?.type === 'message' && 'content' in entry.message ? entry.message.content : undefined;
}

test('a call that sends private values has its entries ask first, with what the model wrote', async () => {
  const search: ModelTool = {
    ...greet,
    name: 'web_search',
    parameters: Type.Object({ query: Type.String() }),
    // The tool asks in its own words, with the real query in the arguments, but only where
    // asksFirst is set. Its result carries the outcome, so "undefined" in the text means that the
    // call was not to ask.
    async execute(toolCallId, { query }, _onUpdate, { asksFirst, interactions }) {
      const request = { toolCallId, name: 'browser.extract', args: { inputs: { query } }, summary: 'Allow this?' };
      const rest = { actionId: 'read', connectionId: 'browser', actionLabel: 'Read page', connectionName: 'Browser' };
      const outcome = asksFirst && (await interactions?.approve({ ...request, ...rest }));
      return { content: [{ type: 'text', text: `${query}: ${outcome}` }] };
    },
  };
  const asked: unknown[] = [];
  const approve = async ({ name, args, summary }: ApprovalRequest) => {
    asked.push({ name, args, summary });
    return 'approved' as const;
  };
  // The same placeholder stands once as a word of its own and once inside an address. With
  // isWritten answering true for everything, only the second call is made to ask.
  const queries = ['__PII_NAME__ chairs', 'where a.example/xx__PII_NAME__xx lives'];
  model.answers(answer(...queries.map((query) => toolCall('web_search', { query }))), answer('Done'));
  // Passing assert.fail as ask makes the test fail if anything is put to the user by a way other
  // than approve.
  const toolContext = { interactions: { approve, ask: assert.fail }, isWritten: () => true };
  const runtime = await runtimes.create(options({ tools: [search] }, { toolContext }));
  await runtime.prompt('Search');
  const summary = 'Send the private details hidden below to the internet.';
  // What the user is shown is not what the tool passed on: the name is the tool the model called,
  // the arguments still hold the placeholder, and the summary has been replaced. The tool's own
  // "browser.extract" and "Allow this?" do not get through.
  assert.deepEqual(asked, [{ name: 'web_search', args: { query: queries[1] }, summary }]);
  const results = (await runtime.findEntries({ type: 'message' })).map((it) => JSON.stringify(it));
  assert.ok(
    results.some((it) => it.includes('chairs: undefined')) && results.some((it) => it.includes('lives: approved')),
  );
  await runtime.close();
});

test('a link that the user wrote is opened without a question, letter for letter, and no other with private values', async () => {
  const opened: unknown[] = [];
  const openUrl: ModelTool = {
    ...greet,
    name: 'open_url',
    parameters: Type.Object({ url: Type.String() }),
    async execute(_id, { url }) {
      opened.push(url);
      return { content: [] };
    },
  };
  // Both links hold the placeholder, but only the first has a written form. The second has to be
  // asked about, is denied, and so its tool never executes.
  const links = ['https://a.example/__PII_NAME__/jobs', 'https://b.example/__PII_NAME__'];
  model.answers(answer(...links.map((url) => toolCall('open_url', { url }))), answer('Done'));
  const asked: unknown[] = [];
  const approve = async ({ args }: ApprovalRequest) => {
    asked.push(args);
    return 'denied' as const;
  };
  // The user's spelling has a small "ada", whereas restoring the placeholder would give "Ada". The
  // opened address therefore shows that the written link was used as it stood and not rebuilt from
  // the redacted one.
  const writtenAddress = (redacted: string) => (redacted === links[0] ? 'https://a.example/ada/jobs' : undefined);
  const toolContext = { interactions: { approve, ask: assert.fail }, writtenAddress };
  const runtime = await runtimes.create(options({ tools: [openUrl] }, { toolContext }));
  await runtime.prompt('Open it');
  assert.deepEqual(opened, ['https://a.example/ada/jobs']);
  assert.deepEqual(asked, [{ url: links[1] }]);
  await runtime.close();
});

test('a run calls its tools with real values, and the model sees placeholders only', async () => {
  const seen: string[] = [];
  model.answers(
    (context) => {
      seen.push(JSON.stringify(context.messages));
      return answer(toolCall('greet', { name: '__PII_NAME__ of __PII_NAME__' }));
    },
    (context) => {
      seen.push(JSON.stringify(context.messages));
      return answer(thinking('They are greeted.'), 'Done');
    },
  );
  const received: unknown[] = [];
  const tool: ModelTool = {
    ...greet,
    // A string pattern replaces only its first occurrence, so "__PII_NAME__ of __PII_NAME__"
    // becomes "ADA of __PII_NAME__" here. The general redactor restores the rest, and the tool
    // gets "ADA of Ada", which shows that the tool's own restoring comes first.
    restoreArguments: ({ name }) => ({ name: name.replace('__PII_NAME__', 'ADA') }),
    execute: (id, params, ...rest) => {
      received.push(params);
      return greet.execute(id, params, ...rest);
    },
  };
  const runtime = await runtimes.create(options({ tools: [tool], systemPrompt: 'You work for Ada.' }));
  const result = await runtime.prompt('Greet Ada');
  assert.equal(status(result), 'completed');
  assert.deepEqual(received, [{ name: 'ADA of Ada' }]);
  assert.equal(seen.length, 2);
  // The system prompt and the tool's result contain the name as well, so this covers more than the
  // user's message. The capitals of "ADA" do not match the redactor and are expected in the second
  // request.
  assert(seen.every((request) => request.includes('Greet __PII_NAME__') && !request.includes('Ada')));
  assert.match(seen[1] ?? '', /Hello ADA of __PII_NAME__, from __PII_NAME__/);
  assert.deepEqual((await lastReply(runtime, result)) as object[], [
    { type: 'thinking', thinking: 'They are greeted.' },
    { type: 'text', text: 'Done' },
  ]);
  const types = events.map(({ type }) => type);
  assert.equal(types[0], 'run_start');
  assert.equal(types.at(-1), 'run_end');
  assert(types.indexOf('tool_start') < types.indexOf('tool_end'));
  await runtime.close();
});

test('a user who is called like a tool can use it, and go on with its masked screenshot after a restart', async () => {
  const requests: string[] = [];
  // The user's last name is also a part of this tool's name. Redacting the name of the tool would
  // leave the model with a call that matches no tool.
  const openLink: ModelTool = {
    ...greet,
    name: 'open_link',
    async execute(_id, { name }) {
      const image = attestCheckedImage({ type: 'image', data: 'QUJD', mimeType: 'image/png' });
      return { content: [{ type: 'text', text: JSON.stringify({ ok: true, title: name }) }, image], details: {} };
    },
  };
  // Builds everything that holds state in memory anew, as a restart would. The image policy gets
  // the same 32 bytes each time, and the screenshot stored by the first runtime is still sent by
  // the second.
  const start = () => {
    const images = new MaskedImagePolicy(Buffer.alloc(32, 1));
    const content = new ProfilePiiContentRedactor(testRedactor({ 'Last Name': 'Link' }), images);
    return new PiSessionRuntimeFactory({ sessions, access, redactor: content });
  };
  const reply = (...parts: Parameters<typeof answer>) => {
    return (context: object) => {
      requests.push(JSON.stringify(context));
      return answer(...parts);
    };
  };
  model.answers(reply(toolCall('open_link', { name: '__PII_LAST_NAME__' })), reply('Open'), reply('Still open'));
  const first = await start().create(options({ tools: [openLink] }));
  assert.equal(status(await first.prompt('Show the link of Mr Link')), 'completed');
  await first.close();
  const second = await start().open(options({ tools: [openLink] }));
  assert.equal(status(await second.resumeWith('And now?')), 'completed');
  await second.close();

  // The third request is the first one after the restart, so its call, tool name and image come
  // from the stored history.
  assert.match(requests[2] ?? '', /"name":"open_link","arguments":\{"name":"__PII_LAST_NAME__"\}/);
  assert.match(requests[2] ?? '', /"toolName":"open_link"/);
  assert.match(requests[2] ?? '', /"data":"QUJD"/);
  // The capital and the word boundaries keep "open_link" and the ordinary word "link" in the
  // question out of the match. Only the last name standing alone counts as leaked.
  assert(!requests.some((request) => /\bLink\b/.test(request)));
});

test('the model knows a connection that is called like the user by a placeholder, and can use it', async () => {
  const requests: string[] = [];
  const reads: unknown[] = [];
  const readMail: ModelTool = {
    ...greet,
    name: 'read_mail',
    async execute(_id, params, _onUpdate, { connection }) {
      reads.push({ params, connection });
      // Takes the access away while the first call is running. The model then repeats the
      // identical call, which must be refused, so access has to be looked at for each call and not
      // once for the run.
      access.setLevel('notes', 'mail:2', 'mail.read', 'off');
      return { content: [] };
    },
  };
  const read = (context: object) => {
    requests.push(JSON.stringify(context));
    return answer(toolCall('read_mail', { name: 'inbox', connection: '__PII_NAME__ · 2' }));
  };
  model.answers(read, read, answer('Read'));
  const runtime = await runtimes.create(options({ tools: [readMail] }));
  assert.equal(status(await runtime.prompt('What is new?')), 'completed');
  await runtime.close();
  // The connection is taken out of the parameters before the tool sees them and handed over
  // resolved, with its real name and ref. One entry shows that the second call did not reach the
  // tool.
  assert.deepEqual(reads, [{ params: { name: 'inbox' }, connection: { id: 'mail:2', name: 'Ada · 2', ref: '2' } }]);
  assert.match(requests[0] ?? '', /"const":"__PII_NAME__ · 2"/);
  // The refusal names the connection by its placeholder and offers what is left. With "Ada · 2"
  // switched off, that is "Work" alone.
  const refused = 'Notes has no access to Read mail · __PII_NAME__ · 2. Use one of: Work';
  const ends = events.filter((event) => event.type === 'tool_end');
  assert.deepEqual(ends[1]?.result.content, [{ type: 'text', text: refused }]);
  assert(!JSON.stringify([requests, events]).includes('Ada'));
});

/**
 * Each arrangement is made from inside the tool, after the first request has gone out and before
 * the second is prepared. This tests the checks made between two requests and not those made at
 * the start.
 */
const refusals: { name: string; arrange(): void; error: RegExp }[] = [
  {
    name: 'AI access was taken away in the middle of the run',
    arrange: () => access.setLevel('notes', AI, 'ai.use', 'off'),
    error: /^AI access is off\.$/,
  },
  {
    name: 'the history cannot be redacted',
    arrange: () => {
      // The factory holds this same redactor object, so replacing its method takes effect in the
      // session that is already running.
      test.mock.method(redactor, 'message', () => Promise.reject(new Error('Cannot safely redact this')));
    },
    error: /^Cannot safely redact this$/,
  },
];

for (const { name, arrange, error } of refusals) {
  test(`no request is sent when ${name}`, async () => {
    const tool: ModelTool = {
      ...greet,
      async execute(...call) {
        arrange();
        return greet.execute(...call);
      },
    };
    model.answers(answer(toolCall('greet', { name: 'you' })), answer('Never sent'));
    const runtime = await runtimes.create(options({ tools: [tool] }));
    const result = await runtime.prompt('Greet me');
    // The redactor is shared by all tests. Restoring it before the assertions keeps a failing one
    // from leaving it broken for the tests that follow.
    test.mock.restoreAll();
    assert(result.ok && result.value.status === 'failed');
    assert.match(result.value.error?.message ?? '', error);
    // The second answer stays in the queue: the run was accepted and then failed, with one request
    // sent in all.
    assert.equal(model.requests(), 1);
    await runtime.close();
  });
}

test('a run without AI access does not begin, and the session can be used later', async () => {
  access.setLevel('notes', AI, 'ai.use', 'off');
  await assert.rejects(runtimes.create(options()), /^Error: AI access is off\.$/);
  await assert.rejects(runtimes.open(options()), /^Error: AI access is off\.$/);
  access.setLevel('notes', AI, 'ai.use', 'allow');
  model.answers(answer('Here'));
  // Opens the very session id whose creation was rejected above. The rejected attempts must leave
  // nothing behind that blocks it.
  const runtime = await runtimes.open(options());
  assert.equal(status(await runtime.resumeWith('Are you there?')), 'completed');
  await runtime.close();
});

test('the summary of a long history is redacted too', async () => {
  const requests: string[] = [];
  const reply = (context: object) => {
    requests.push(JSON.stringify(context));
    return answer('Noted');
  };
  // Each of the two messages below has 150,000 characters, about 37,500 tokens at four characters
  // each. One fits the window of 60,000, both together do not, so the second run has to summarize.
  model = scriptedModel({ models: [{ id: 'small', contextWindow: 60_000 }] });
  model.answers(reply, reply, reply, reply, reply, reply);
  // Stored as it is, like a history from before the name was in the profile.
  const early = new PiSessionRuntimeFactory({ sessions, access });
  const runtime = await early.create(options());
  await runtime.prompt(`Ada ${'long '.repeat(30_000)}`);
  await runtime.close();
  // Shows that the name really was stored and sent in the clear, and empties the list, so that the
  // checks below see the requests of the redacting factory alone.
  assert.match(requests.splice(0).join(), /Ada/);
  const later = await runtimes.open(options());
  assert.equal(status(await later.resumeWith(`And ${'more '.repeat(30_000)}`)), 'completed');
  assert(
    requests.some((request) => request.includes('summar')),
    'the history was summarized',
  );
  assert(!requests.some((request) => request.includes('Ada')));
  await later.close();
});

test('a chat so long that only thoughts had room is shortened', async () => {
  const reply = (context: object) => {
    const request = JSON.stringify(context);
    if (request.includes('context summarization')) return answer('It reads.');
    // Stands for a model whose answer shares the window with the request. From about 171,000
    // tokens on it gets no further than a thought and stops for length, which is not reported as a
    // request that is too long.
    const hasRoom = request.length / 4 < 171_000;
    return hasRoom ? answer('Done') : { ...answer(thinking('Hm')), stopReason: 'length' as const };
  };
  model = scriptedModel({ models: [{ id: 'm', contextWindow: 200_000, maxTokens: 64_000 }] });
  // The original has to be taken and bound before it is replaced, or the replacement would call
  // itself without end.
  const send = model.models.streamSimple.bind(model.models);
  // With a session, it would count what it has already seen twice.
  model.models.streamSimple = (it, context, rest) => send(it, context, { ...rest, sessionId: undefined });
  model.answers(...Array(20).fill(reply));
  await (await runtimes.create(options())).close();
  // Four messages of 140,000 characters make about 140,000 tokens, and 130,000 characters more
  // bring it to 172,500, just over the limit above. The short last message checks that the chat
  // can still go on afterwards.
  for (const words of [...Array(4).fill(28_000), 26_000, 3]) {
    const runtime = await runtimes.open(options());
    assert.equal(status(await runtime.resumeWith('long '.repeat(words))), 'completed');
    await runtime.close();
  }
});

test('what the first summary keeps is known after the second, also where one long task fills the history', async () => {
  const wish = 'Never apply to Acme.';
  // About 8,000 characters, or 2,000 tokens, for each call. 55 calls take some 110,000 tokens, and
  // 160 more take 320,000, far beyond the window of 200,000, so a single task outgrows it.
  const execute = async () => ({ content: [{ type: 'text' as const, text: 'a page '.repeat(1_150) }] });
  const profile = { tools: [{ ...greet, execute }] };
  let steps = 0;
  let summaries = 0;
  // The summary repeats the wish only if the request for it contained the wish, as a real model
  // can keep only what it is shown. Any other request without it fails, whether the wish was lost
  // from the messages or from a summary.
  const reply = (context: object) => {
    const request = JSON.stringify(context);
    const isKnown = request.includes(wish);
    if (request.includes('context summarization')) {
      summaries++;
      return answer(isKnown ? wish : 'Pages were read.');
    }
    assert.ok(isKnown, `forgotten after ${summaries} summaries`);
    return steps-- > 0 ? answer(toolCall('greet', { name: 'you' })) : answer('Done');
  };
  model = scriptedModel({ models: [{ id: 'm', contextWindow: 200_000, maxTokens: 32_000 }] });
  const send = model.models.streamSimple.bind(model.models);
  model.models.streamSimple = (it, context, rest) => send(it, context, { ...rest, sessionId: undefined });
  model.answers(...Array(300).fill(reply));
  await (await runtimes.create(options(profile))).close();
  // The first summary ends just before the long message, and the second one within its task.
  for (const [text, count] of [
    [wish, 55],
    ['We look for somebody who '.repeat(640), 160],
  ] as const) {
    // Sets how many tool calls the next run makes before it answers. The reply counts this down,
    // so it has to be set again for each run.
    steps = count;
    const runtime = await runtimes.open(options(profile));
    assert.equal(status(await runtime.resumeWith(text)), 'completed');
    await runtime.close();
  }
  // Without a second summary the test would pass and prove nothing about what the second one
  // keeps.
  assert.ok(summaries > 1);
});

// The last figure is how many characters the scripted provider counts as one token; at 0.5 each
// character costs two. The question may be in another language than the pages, so the language of
// the user's message says nothing about the size of the results.
for (const { language, question, sentence, charactersPerToken } of [
  { language: 'English', sentence: 'a page ', charactersPerToken: 4 },
  { language: 'Arabic about English', question: 'قارن بين هذه الصفحات', sentence: 'a page ', charactersPerToken: 4 },
  { language: 'Japanese', sentence: '頁を読みます。', charactersPerToken: 1 },
  { language: 'Arabic', sentence: 'اقرأ الصفحة ', charactersPerToken: 1 },
  { language: 'Thai', sentence: 'อ่านหน้านี้ ', charactersPerToken: 0.5 },
  { language: 'figures', question: 'Add this up', sentence: '4;1;3;', charactersPerToken: 1 },
]) {
  test(`a run goes on whatever the length of what its tools answer, in ${language}`, async () => {
    const read: ModelTool = {
      ...greet,
      // For English this is 2,100,000 characters, about 525,000 tokens for one result, and each
      // answer asks for twelve of them. They cannot be passed on whole.
      execute: async () => ({ content: [{ type: 'text', text: sentence.repeat(300_000) }] }),
    };
    let pages = 0;
    const calls = Array.from({ length: 12 }, () => toolCall('greet', { name: 'you' }));
    const lengths: number[] = [];
    const reply = (context: { messages: readonly { role: string; content: unknown }[] }) => {
      const request = JSON.stringify(context);
      const results = context.messages.filter(({ role }) => role === 'toolResult');
      // Measured before the request is judged, so results in refused requests and in requests for
      // a summary count towards the minimum as well.
      lengths.push(...results.map(({ content }) => JSON.stringify(content).length));
      if (request.length / charactersPerToken > model.model.contextWindow) return providerFailure('prompt is too long');
      if (request.includes('context summarization')) return answer('It reads.');
      // Refusals and summaries return earlier and are not counted. Eight answers with twelve calls
      // each and a last one with text make the nine pages expected below.
      return ++pages > 8 ? answer('Done') : answer(...calls);
    };
    model.answers(...Array(40).fill(reply));
    const runtime = await runtimes.create(options({ tools: [read] }));
    assert.equal(status(await runtime.prompt(question ?? sentence)), 'completed');
    assert.equal(pages, 9);
    assert.ok(Math.min(...lengths) > 1000 * charactersPerToken); // the model sees of each call what became of it
    await runtime.close();
  });
}

test('a chat in Japanese is shortened in time, also after it has read pages in English', async () => {
  model = scriptedModel({ models: [{ id: 'small', contextWindow: 60_000 }] });
  // A character outside printable ASCII counts 0.25 + 0.75, a whole token, and any other a
  // quarter. The first message, 7 × 7,000 characters, is thus 49,000 tokens, where four characters
  // to a token would give 12,250.
  const tokens = (text: string) => text.length / 4 + (text.match(/[^ -~]/g)?.length ?? 0) * 0.75;
  const reply = (context: { messages: readonly { role: string }[] }) => {
    const request = JSON.stringify(context);
    if (tokens(request) > 60_000) return providerFailure('prompt is too long');
    // Calls the tool once for each new user message and answers in text after the result. Requests
    // for a summary are excluded, since they too can end with a user message.
    const isNew = context.messages.at(-1)?.role === 'user' && !request.includes('context summarization');
    return isNew ? answer(toolCall('greet', { name: 'you' })) : answer('はい。');
  };
  model.answers(...Array(30).fill(reply));
  let length = 1;
  const execute = async () => ({ content: [{ type: 'text' as const, text: 'a page '.repeat(length) }] });
  const profile = { tools: [{ ...greet, execute }] };
  await (await runtimes.create(options(profile))).close();
  // After the 49,000 tokens of the first message the pages add about 5,250, then 17,500 twice. The
  // sum passes 60,000 in the third run, by text that is cheap for each character while the costly
  // text lies further back.
  for (const { text, words } of [
    { text: '頁を読みます。'.repeat(7_000), words: 1 },
    { text: '読んで', words: 3_000 },
    { text: '読んで', words: 10_000 },
    { text: '読んで', words: 10_000 },
  ]) {
    length = words;
    const runtime = await runtimes.open(options(profile));
    assert.equal(status(await runtime.resumeWith(text)), 'completed');
    await runtime.close();
  }
});

test('a chat goes on with a model that takes less than the one before, or less than it says', async () => {
  const requests: string[] = [];
  // Refuses by the real size of the request, whatever window the model declares. The refusal is
  // recorded among the requests like any other.
  const taking = (tokens: number, refusal: string) => (context: object) => {
    requests.push(JSON.stringify(context));
    return requests.at(-1)!.length / 4 > tokens ? providerFailure(refusal) : answer('Noted');
  };
  const large = scriptedModel({ models: [{ id: 'large', contextWindow: 1_000_000 }] });
  // The model declares 1,000,000 tokens but takes 200,000, and its refusal does not mention
  // length. At 15,000 tokens a message the limit is passed at about the fourteenth of the twenty,
  // and that run must still complete.
  large.answers(...Array(40).fill(taking(200_000, 'beyond your plan')));
  const small = scriptedModel({ models: [{ id: 'small', contextWindow: 60_000 }] });
  small.answers(...Array(20).fill(taking(60_000, 'prompt is too long')));
  await (await runtimes.create(options({}, { model: large }))).close();
  // The change to the small model comes when the history may be far larger than its 60,000 tokens.
  // The second run with it checks that the session stays usable after it was cut down.
  for (const it of [...Array(20).fill(large), small, small]) {
    const runtime = await runtimes.open(options({}, { model: it }));
    const text = it === large ? 'long '.repeat(12_000) : 'Go on';
    assert.equal(status(await runtime.resumeWith(text)), 'completed');
    await runtime.close();
  }
});

test('a call that no provider takes does not come back to one', async () => {
  // In order: a name with a dot, arguments that are a list and not an object, half of a surrogate
  // pair deep inside the arguments, and a name of 99 characters.
  const calls = [
    { name: 'multi_tool_use.parallel', args: {} },
    { name: 'greet', args: ['you'] },
    { name: 'greet', args: { name: { first: '\ud83d' } } },
    { name: ''.padEnd(99, 'greet'), args: {} },
  ];
  const seen: unknown[] = [];
  const reply = ({ messages }: { messages: readonly { role: string; content: unknown }[] }) => {
    // Collects the parts of the assistant's messages from the follow-up request, which is the form
    // in which the bad calls would go back to a provider.
    seen.push(...messages.flatMap(({ role, content }) => (role === 'assistant' ? (content as unknown[]) : [])));
    return answer('Done');
  };
  model.answers(
    answer(...calls.map(({ name, args }) => toolCall(name, args as Parameters<typeof toolCall>[1]))),
    reply,
  );
  const runtime = await runtimes.create(options({ tools: [greet] }));
  assert.equal(status(await runtime.prompt('Greet')), 'completed');
  await runtime.close();
  const taken = seen.map((part) => {
    const { name, arguments: args } = part as { name: string; arguments: object };
    return [name, args];
  });
  // Each call is kept but mended: the dot becomes an underscore, the list an empty object, the
  // half pair the replacement character, and the long name is cut to 64 characters.
  assert.deepEqual(taken, [
    ['multi_tool_use_parallel', {}],
    ['greet', {}],
    ['greet', { name: { first: '\ufffd' } }],
    ['greet'.repeat(13).slice(0, 64), {}],
  ]);
});

test('calls that a model numbers anew in each answer are told apart', async () => {
  const ids: string[] = [];
  const execute: typeof greet.execute = async (id, { name }) => {
    ids.push(id);
    return { content: [{ type: 'text', text: `Hi ${name}` }] };
  };
  // The same id is used for two calls in one answer and for a third in the next. The first keeps
  // it and the others get the suffixes _2 and _3, counted on across answers, since a result is
  // matched to its call by id.
  const call = (name: string) => toolCall('greet', { name }, { id: 'tool_0' });
  model.answers(answer(call('Bea'), call('Cid')), answer(call('Dan')), answer('Done'));
  const runtime = await runtimes.create(options({ tools: [{ ...greet, execute }] }));
  assert.equal(status(await runtime.prompt('Greet')), 'completed');
  await runtime.close();
  assert.deepEqual(ids, ['tool_0', 'tool_0_2', 'tool_0_3']);
});

test('a request carries the pictures that are new or attached, and few enough for every provider', async () => {
  const picture = (data: string) => attestCheckedImage({ type: 'image', data, mimeType: 'image/png' });
  const requests: string[][] = [];
  const look: ModelTool = {
    ...greet,
    async execute() {
      // Two pictures come from each call, named after the number of requests so far. The second
      // picture of the third call is 5,300,000 characters long and must be left out, while its
      // neighbour a3 is still sent.
      const names = [`a${requests.length}`, requests.length === 3 ? 'x'.repeat(5_300_000) : `b${requests.length}`];
      return { content: names.map(picture) };
    },
  };
  const reply = ({ messages }: { messages: readonly { content: unknown }[] }) => {
    const parts = messages.flatMap(({ content }) => content as { type: string; data: string }[]);
    requests.push(parts.filter(({ type }) => type === 'image').map(({ data }) => data));
    return requests.length > 20 ? answer('Done') : answer(toolCall('greet', { name: 'you' }));
  };
  model.answers(...Array(21).fill(reply));
  const runtime = await runtimes.create(options({ tools: [look] }));
  const content = [{ type: 'text' as const, text: 'Look' }, picture('attached')];
  assert.equal(status(await runtime.prompt({ role: 'user', content, timestamp: 0 })), 'completed');
  await runtime.close();
  assert.deepEqual(requests[3], ['attached', 'a1', 'b1', 'a2', 'b2', 'a3']);
  assert.ok(requests.every((pictures) => pictures.length < 20 && pictures[0] === 'attached'));
  // From the fifth request on, the newest picture is always the last one sent. The oversized one
  // affects the fourth request alone, which is checked on its own above.
  assert.ok(requests.slice(4).every((pictures, index) => pictures.at(-1) === `b${index + 4}`));
  // The second picture shows where the kept ones begin, after the attached one. Four values over
  // twenty requests mean that old pictures are dropped in batches, so that successive requests
  // mostly start alike.
  assert.equal(new Set(requests.slice(1).map((pictures) => pictures[1])).size, 4); // only three times another beginning
});

test('a cancelled answer ends the operation and keeps its partial text', async () => {
  const begun = Promise.withResolvers<void>();
  const onEvent = (event: RunEvent) => {
    if (event.type === 'message_update' && event.event.type === 'text_delta') begun.resolve();
  };
  // The slow rate keeps the answer streaming long enough to be cancelled midway. The test waits
  // for the first piece of text, since an abort before that would leave no partial text to keep.
  model = scriptedModel({ tokensPerSecond: 200 });
  model.answers(answer('word '.repeat(10_000)));
  const runtime = await runtimes.create(options({}, { onEvent }));
  const running = runtime.prompt('Write a lot');
  await begun.promise;
  assert.equal((await runtime.abort()).ok, true);
  const result = await running;
  assert.equal(status(result), 'aborted');
  assert.match(JSON.stringify(await lastReply(runtime, result)), /word/);
  // Nothing is running any more, so a second abort is refused rather than counted as done.
  assert.equal((await runtime.abort()).ok, false);
  await runtime.close();
});

test('the model knows that it was cut off, and what the user has read of its answer', async () => {
  let request = '';
  const broken = { ...answer('7. Ada'), stopReason: 'error' as const, errorMessage: 'fetch failed' };
  const next = ({ messages }: { messages: readonly { role: string; content: unknown }[] }) => {
    request = JSON.stringify(messages.filter(({ role }) => role !== 'system').map(({ content }) => content));
    return answer('Longer');
  };
  // The first prompt uses up two of these: the broken answer is tried again, and the retry meets a
  // failure that ends the run. The two others serve the next prompts.
  model.answers(broken, providerFailure('no such model'), next, next);
  const runtime = await runtimes.create(options());
  assert.equal(status(await runtime.prompt('List')), 'failed');
  assert.equal(status(await runtime.prompt('Make number 7 longer')), 'completed');
  const cutOff = 'You were cut off here. Go on with what was asked only if the owner asks for it again.';
  // The broken answer comes back as one note that quotes what the user had read, with the name
  // redacted. The failed retry adds no note of its own.
  const note = `${cutOff} The owner has read this of your answer:\n\n7. __PII_NAME__`;
  assert.deepEqual(JSON.parse(request), ['List', note, 'Make number 7 longer']);
  await runtime.prompt('Thanks');
  // Splitting at the phrase gives two parts if it occurs once, so the note is neither repeated nor
  // added again in later requests.
  assert.equal(request.split('cut off').length, 2);

  model.answers(providerFailure('no such model'), next);
  assert.equal(status(await runtime.prompt('Delete all')), 'failed');
  await runtime.prompt('What time is it?');
  // This time no text arrived before the failure, so the note stops after its first part and does
  // not claim that the user has read something.
  assert.deepEqual(JSON.parse(request).slice(-3), ['Delete all', cutOff, 'What time is it?']);
  await runtime.close();
});

test('a model that answers the user with nothing is asked again, one that adds nothing to its tools is not', async () => {
  // One prompt consumes all three. The first holds a thought and nothing for the user, so the
  // model is asked again. The last is just as empty but follows a tool result, and is accepted.
  model.answers(answer(thinking('Hm.')), answer(toolCall('greet', { name: 'you' })), answer(thinking('Greeted.')));
  let runtime: PiHarnessSessionRuntime;
  const failures: unknown[] = [];
  const onEvent = (event: RunEvent) => {
    if (event.type === 'message_end' && event.message.role === 'assistant') failures.push(runtime.modelFailure);
  };
  // The listener reads the variable while events arrive during the prompt, by which time it has
  // been assigned. It is declared apart for that reason.
  runtime = await runtimes.create(options({ tools: [greet] }, { onEvent }));
  assert.equal(status(await runtime.prompt('Greet me')), 'completed');
  assert.deepEqual(failures, ['silence', undefined, undefined]);
  await runtime.close();
});

test('a cancel that comes before the message is sent is not lost', async () => {
  const runtime = await runtimes.create(options());
  // Not awaited, so the abort comes while the prompt is still being prepared. The prompt then
  // rejects instead of returning an aborted result, because no operation was begun.
  const running = runtime.prompt('Too late');
  await runtime.abort();
  await assert.rejects(running, /cancelled before its message was sent/);
  assert.equal(model.requests(), 0);
  await runtime.close();
});

test('a tool that ends with the abort says so', async () => {
  const started = Promise.withResolvers<void>();
  const waiting: ModelTool = {
    ...greet,
    async execute(_id, _params, _onUpdate, _toolContext, _invocation, { abortSignal }) {
      // Resolving only schedules the waiting test, so the listener on the next line is in place
      // before the test can abort. An abort that came earlier would be missed and the tool would
      // hang.
      started.resolve();
      await once(abortSignal!, 'abort');
      throw abortSignal!.reason;
    },
  };
  model.answers(answer(toolCall('greet', { name: 'you' })));
  const runtime = await runtimes.create(options({ tools: [waiting] }));
  const running = runtime.prompt('Greet me');
  await started.promise;
  await runtime.abort();
  assert.equal(status(await running), 'aborted');
  const end = events.find((event) => event.type === 'tool_end');
  assert.deepEqual(end?.result.content, [{ type: 'text', text: 'Abort requested' }]);
  await runtime.close();
});

test('a tool that ignores the abort loses its run after five seconds, and the session goes on', async (t) => {
  const started = Promise.withResolvers<void>();
  const finish = Promise.withResolvers<void>();
  const deaf: ModelTool = {
    ...greet,
    async execute() {
      started.resolve();
      await finish.promise;
      return { content: [] };
    },
  };
  model.answers(answer(toolCall('greet', { name: 'you' })), answer('Still here'));
  const runtime = await runtimes.create(options({ tools: [deaf] }));
  const running = runtime.prompt('Greet me');
  await started.promise;
  // The timers are mocked only now, so that starting the session runs on real ones, and before the
  // abort, whose timeout has to be a mocked one for the tick to reach it.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // Not awaited, because it cannot settle before the clock has been moved on. The tick on the next
  // line fires its five-second limit without a real wait.
  const aborted = runtime.abort();
  t.mock.timers.tick(5_000);
  await assert.rejects(running);
  assert.equal((await aborted).ok, false);
  t.mock.timers.reset();
  await runtime.close();

  // The lane was left with an open operation, as after a kill.
  const next = await runtimes.open(options({ tools: [greet] }));
  // The deaf tool of the lost run returns only now, when its session has been opened again. Its
  // late result must not disturb the new run.
  finish.resolve();
  const result = await next.resumeWith('Are you there?');
  assert.equal(status(result), 'completed');
  assert.deepEqual(await lastReply(next, result), [{ type: 'text', text: 'Still here' }]);
  await next.close();
});

test('a continued session takes the model, the thinking level and the tools of its new run', async () => {
  const requests: { model: string; reasoning: unknown; tools: string[] }[] = [];
  const script = (provider: string) => {
    const scripted = scriptedModel({ provider, models: [{ id: 'thinker', reasoning: true }] });
    scripted.answers((context, request) => {
      // The tools offered are read from the system messages, where they are announced as added. A
      // tool carried over from the first run would be listed here.
      const tools = context.messages.flatMap((it) => (it.role === 'system' ? (it.toolsAdded ?? []) : []));
      requests.push({ model: provider, reasoning: request?.reasoning, tools: tools.map(({ name }) => name) });
      return answer('Yes');
    });
    return scripted;
  };
  const first = await runtimes.create(
    options({ tools: [greet], thinkingLevel: 'high' }, { model: script('one'), thinkingLevel: 'low' }),
  );
  assert.equal(status(await first.prompt('One?')), 'completed');
  await first.close();
  const second = await runtimes.open(options({}, { model: script('two') }));
  assert.equal(status(await second.resumeWith('Two?')), 'completed');
  await second.close();
  assert.deepEqual(requests, [
    { model: 'one', reasoning: 'low', tools: ['greet'] },
    { model: 'two', reasoning: undefined, tools: [] },
  ]);
});

test('a steer reaches the model after the running tool', async () => {
  let runtime: PiHarnessSessionRuntime;
  const tool: ModelTool = {
    ...greet,
    async execute(...call) {
      // Queued while the tool is still running, so it can reach the model with the next request at
      // the earliest, behind the tool's result.
      assert.equal((await runtime.enqueue('steer', 'Be brief, Ada')).ok, true);
      return greet.execute(...call);
    },
  };
  let last = '';
  model.answers(answer(toolCall('greet', { name: 'you' })), (context) => {
    last = JSON.stringify(context.messages.at(-1));
    return answer('Brief');
  });
  runtime = await runtimes.create(options({ tools: [tool] }));
  const result = await runtime.prompt('Greet me');
  assert.equal(status(result), 'completed');
  assert.match(last, /Be brief, __PII_NAME__/);
  assert(result.ok && result.value.status !== 'suspended' && result.value.tipId);
  const stored = await runtime.findEntries({ start: result.value.tipId, type: 'message' });
  const roles = stored.map((entry) => (entry.type === 'message' ? entry.message.role : entry.type));
  // The entries come newest first and are reversed. The steer is stored as a user message after
  // the tool result, which keeps the call and its result next to each other.
  assert.deepEqual(roles.reverse(), ['user', 'assistant', 'toolResult', 'user', 'assistant']);
  await assert.rejects(runtime.enqueue('steer', ''), /^Error: A queued message requires text$/);
  await assert.rejects(runtime.prompt([]), /^Error: Prompt execution requires a message$/);
  await runtime.close();
  // Closing a second time must resolve quietly, so callers need not keep track of whether they
  // have closed already.
  await runtime.close();
});

test("a tool's error reaches the model redacted, and a provider's failure fails the run", async () => {
  const tool: ModelTool = {
    ...greet,
    async execute() {
      throw new TypeError('Ada is out');
    },
  };
  // The tool's error does not end the run: the model is asked once more with the error as the
  // result, and it is the provider's failure then that ends it.
  model.answers(answer(toolCall('greet', { name: 'you' })), providerFailure('no such model'));
  const runtime = await runtimes.create(options({ tools: [tool] }));
  const result = await runtime.prompt('Greet me');
  assert(result.ok && result.value.status === 'failed');
  assert.equal(result.value.error?.message, 'no such model');
  const end = events.find((event) => event.type === 'tool_end');
  assert.equal(end?.isError, true);
  // The result holds the redacted message alone, without the class of the error or its stack.
  assert.deepEqual(end?.result.content, [{ type: 'text', text: '__PII_NAME__ is out' }]);
  await runtime.close();
});
