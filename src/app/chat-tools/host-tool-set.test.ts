/*
 * Tests which registry entries become tools for a model, as which caller a tool runs its entry,
 * and what the model gets to read back. The registry and the dispatcher are real, while access is
 * a stub that answers with `level`, read anew at each check. Tests that need entries register them
 * before they build the set, since the set looks entries up while it is built. A call goes from
 * the tool through the dispatcher to the registered handler, which leaves its caller in `caller`
 * for the assertions.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import Type from 'typebox';
import { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import type { ApprovalOutcome, ApprovalRequest, QuestionRequest } from '../../platform/interactions/index.ts';
import { type Entry, type EntryCaller, EntryError, EntryRegistry } from '../../platform/registry/index.ts';
import type { ToolContext } from '../../platform/tool-base/index.ts';
import { matchesSchema, RequestKey } from '../../shared/sdk/index.ts';
import { appTools } from './host-tool-set.ts';

/**
 * One schema serves all entries here, so each field is optional and a test passes just those it
 * needs.
 */
const ARGS = Type.Object(
  {
    path: Type.Optional(Type.String()),
    url: Type.Optional(Type.String()),
    recipe: Type.Optional(Type.Unknown()),
    requestKey: Type.Optional(RequestKey),
  },
  { additionalProperties: false },
);
/**
 * Also given to entries that have nothing to do with files: an entry needs an access action or
 * `appScoped` to become a tool at all.
 */
const FILES_READ = { access: { action: 'fs.read' } };

let cap: EntryRegistry;
let level: 'off' | 'ask' | 'allow';
let caller: EntryCaller | undefined;
let dispatcher: DesktopDispatcher;

beforeEach(() => {
  cap = new EntryRegistry();
  level = 'allow';
  caller = undefined;
  // `confirm` and `warn` fail the test when they are reached: an approval has to come through the
  // interactions of the run.
  dispatcher = new DesktopDispatcher({
    platform: new EntryRegistry(),
    cap,
    access: {
      check: () => level,
      available: () => true,
      resolveConnection: () => ({ id: 'fs:main', name: 'Main' }) as never,
      appName: (appId) => appId,
      actionLabel: () => 'Read Files',
      connectionName: () => 'Main',
      onChange: () => () => {},
    },
    confirm: assert.fail,
    warn: assert.fail,
  });
});

/**
 * `rest` is spread last and so can replace the defaults, as `kind: 'subscribe'` does for
 * `fs.list`. Without `answer` the entry gives back an empty object.
 */
function register(name: string, rest: Partial<Entry>, answer: (args: { path?: string }) => unknown = () => ({})) {
  const read = (args: object, by: EntryCaller) => {
    caller = by;
    return answer(args);
  };
  const sandbox = ['app-view', 'app-script'];
  cap.register([
    { name, owner: 'test', args: ARGS, result: Type.Unknown(), sandbox, kind: 'read', read, ...rest } as Entry,
  ]);
}

const tools = (recentRuns: (limit: number) => unknown[] = () => [], allowLocalPages = false) =>
  appTools(cap, dispatcher, { recentRuns }, { allowLocalPages });

const noUpdate = () => assert.fail();

/**
 * Calls a tool as a model would and unpacks the answer, which must be one text part holding JSON,
 * with empty details. A refusal passes through as a rejection.
 */
async function call(name: string, args: object, context: ToolContext, abortSignal?: AbortSignal): Promise<unknown> {
  const { tool } = tools().get(name)!;
  const { content, details } = await tool.execute('call-1', args, noUpdate, context, undefined, { abortSignal });
  assert.deepEqual(details, {});
  assert.equal(content.length, 1);
  return JSON.parse((content[0] as { text: string }).text);
}

/**
 * An app view and a script run of the same app, with different run ids, so that a test can tell
 * which of the two reached the entry.
 */
const run = { kind: 'app-view', appId: 'notes', definitionRevision: 'r', runId: 'run', isLive: () => true } as const;
const script = { ...run, kind: 'app-script', runId: 'script' } as const;
const RUN: ToolContext = { appId: 'notes', browserCaller: run };

// Three entries must stay out: `fs.stat` has neither an access action nor `appScoped`, `fs.list`
// is a subscription, and `harness.start` is not in the list of names. Without `browser.extract`
// there is no web search tool either. The order is that of the list, so `browser.openSession`
// precedes `fs.read` although it was registered later.
test('the set holds the usable entries in its own order, then the question and the activity', () => {
  register('fs.read', FILES_READ);
  register('browser.openSession', { access: { action: 'browser.debug' } });
  register('database.get', { appScoped: true });
  register('fs.stat', {});
  register('fs.list', { ...FILES_READ, kind: 'subscribe' });
  register('harness.start', { appScoped: true });
  const set = tools();
  assert.deepEqual(
    [...set].map(([name, { appId, actions }]) => [name, appId, ...actions]),
    [
      ['update_plan', 'chat'],
      ['cite_sources', 'chat'],
      ['browser_openSession', undefined, 'browser.debug'],
      ['database_get', undefined],
      ['fs_read', undefined, 'fs.read'],
      ['ask_user', undefined],
      ['activity_recent', 'chat', 'zivra.read_activity'],
    ],
  );
  assert.equal(set.get('fs_read')?.tool.parameters, ARGS);
});

// `asRun` tells whether the entry must see the app view of the run as its caller; otherwise it
// sees a caller of kind `ui` with the same app id.
for (const { name, asRun } of [
  { name: 'clock.now', asRun: true },
  { name: 'web.fetch', asRun: true },
  { name: 'gmail.getMessage', asRun: true },
  { name: 'browser.cdp', asRun: true },
  { name: 'browser.extract', asRun: false },
  { name: 'fs.read', asRun: false },
]) {
  test(`${name} is called as ${asRun ? 'the run' : 'the user interface for its app'}, and as the script in its child run`, async () => {
    register(name, FILES_READ, ({ path }) => ({ path }));
    const recipe = { origin: 'https://shop.example' };
    const tool = name.replace('.', '_');
    assert.deepEqual(await call(tool, { path: '/a', recipe }, RUN), { path: '/a' });
    assert.deepEqual([caller?.kind, (caller as { appId: string }).appId], [asRun ? 'app-view' : 'ui', 'notes']);
    // A `caller` in the context wins over `browserCaller`, whichever kind the entry would see
    // without it.
    await call(tool, { recipe }, { ...RUN, caller: script });
    assert.equal(caller?.kind === 'app-script' && caller.runId, 'script');
  });
}

test('a request key stands for the same request only within one run, also in the child run of a script', async () => {
  register('scripts.run', FILES_READ, (args) => args);
  const requestKey = '3f2b8c1e-9d4a-4e7b-8a6c-5d1e2f3a4b5c';
  // Returns the key as the entry receives it, not as the model gave it. The run id goes into
  // `browserCaller`, also when `rest` adds the script as the caller.
  const keyIn = async (runId: string, rest: ToolContext = {}) => {
    const context = { ...RUN, browserCaller: { ...run, runId }, ...rest };
    return ((await call('scripts_run', { requestKey }, context)) as { requestKey: string }).requestKey;
  };
  // In the second round the script keeps its own run id throughout, so the difference between the
  // keys has to come from the run in `browserCaller`.
  for (const rest of [{}, { caller: script }]) {
    assert.equal(await keyIn('today', rest), await keyIn('today', rest));
    assert.notEqual(await keyIn('today', rest), await keyIn('yesterday', rest));
  }
});

test('the caller of a request to the web is gone once the call is given up', async () => {
  const turn = new AbortController();
  // Asks the caller that the entry was given, both while the entry runs and after the call.
  // `run.isLive` stays true, so a false result can come only from the aborted signal.
  const isLive = () => caller?.kind === 'app-view' && caller.isLive();
  register('web.fetch', FILES_READ, () => ({ isLive: isLive() }));
  assert.deepEqual(await call('web_fetch', {}, RUN, turn.signal), { isLive: true });
  turn.abort();
  assert.equal(isLive(), false);
});

test('an action at Ask waits for the approval of the run', async () => {
  level = 'ask';
  register('fs.read', FILES_READ);
  const requests: ApprovalRequest[] = [];
  const answering = (outcome: ApprovalOutcome): ToolContext => ({
    ...RUN,
    interactions: {
      ask: assert.fail,
      async approve(request) {
        requests.push(request);
        return outcome;
      },
    },
  });
  assert.deepEqual(await call('fs_read', { path: '/a' }, answering('approved')), {});
  assert.deepEqual(requests, [
    {
      toolCallId: 'call-1',
      name: 'fs.read',
      args: { path: '/a' },
      actionId: 'fs.read',
      connectionId: 'fs:main',
      actionLabel: 'Read Files',
      connectionName: 'Main',
      summary: 'Allow this read files operation?',
    },
  ]);
  for (const outcome of ['denied', 'expired', 'cancelled'] as const) {
    await assert.rejects(call('fs_read', {}, answering(outcome)), { message: 'denied' });
  }
  // Without `interactions` there is nobody to ask, which counts as a no and not as a permission.
  await assert.rejects(call('fs_read', {}, RUN), { message: 'denied' });
});

// `asked` counts the calls of `approve`. Allow still asks once and a no is final; at Ask the two
// reasons to ask lead to one question, not two; at Off the call is refused before anybody is
// asked. An undefined `outcome` stands for a run without a user.
for (const { level: stored, outcome, asked, error } of [
  { level: 'allow', outcome: 'approved', asked: 1, error: null },
  { level: 'allow', outcome: 'denied', asked: 1, error: 'denied' },
  { level: 'allow', outcome: undefined, asked: 0, error: 'denied' },
  { level: 'ask', outcome: 'approved', asked: 1, error: null },
  { level: 'off', outcome: 'approved', asked: 0, error: 'unauthorized' },
] as const) {
  const who = outcome ? `a user who would have it ${outcome}` : 'nobody';
  test(`a call that asks first, at ${stored}, asks ${who} ${asked === 1 ? 'once' : 'nothing'}`, async () => {
    level = stored;
    register('web.fetch', FILES_READ);
    let count = 0;
    const approve = async () => {
      count++;
      return outcome!;
    };
    const context = {
      ...RUN,
      asksFirst: true,
      ...(outcome && { interactions: { ask: assert.fail, approve } }),
    } as const;
    const made = call('web_fetch', {}, context);
    await (error ? assert.rejects(made, { message: error }) : made);
    assert.equal(count, asked);
  });
}

// `browser.inspect` names its page in `url`, the other two in the origin of a recipe, so the
// refusal has to cover both places.
for (const [name, toArgs] of [
  ['browser.inspect', (origin: string) => ({ url: `${origin}/status` })],
  ['browser.extract', (origin: string) => ({ recipe: { origin } })],
  ['browser.workflow', (origin: string) => ({ recipe: { origin } })],
] as const) {
  test(`${name} opens no local page for a model, except in test mode`, async () => {
    register(name, FILES_READ, () => ({ elements: [] }));
    const tool = name.replace('.', '_');
    const message = `unsupported-url: ${tool} opens only public http or https pages.`;
    for (const context of [RUN, { ...RUN, caller: script }]) {
      for (const origin of ['http://192.168.1.1', 'http://localhost:631']) {
        await assert.rejects(call(tool, toArgs(origin), context), { message });
      }
      await call(tool, toArgs('https://shop.example'), context);
    }
    const inTestMode = tools(undefined, true).get(tool)!.tool;
    await inTestMode.execute('call', toArgs('http://localhost'), noUpdate, RUN, undefined, { abortSignal: undefined });
  });
}

test('a refusal reaches the model as its text, else as its code', async () => {
  register('fs.read', FILES_READ, () => {
    throw new EntryError('not_found', 'There is no such file.');
  });
  await assert.rejects(call('fs_read', {}, RUN), { message: 'There is no such file.' });
  // A context without an `appId` ends the call before the entry runs, else the text that the entry
  // throws would come back.
  await assert.rejects(call('fs_read', {}, {}), { message: 'This tool has no app context.' });
  level = 'off';
  await assert.rejects(call('fs_read', {}, RUN), { message: 'unauthorized' });
});

// Placeholders are built from the label, and a second field with the same label gets a number: the
// ages 34 and 7 become `__PII_AGE__` and `__PII_AGE_2__`, so the model can tell them apart without
// learning either.
test('a model reads of private questions no answer, not even yes or no', async () => {
  const answers = [
    { label: 'Nickname', piiType: 'name', value: 'Bo' }, // is looked for in all texts
    { label: 'LGBTQIA+', piiType: 'demographic', value: 'Yes' },
    { label: 'Requires Sponsorship', piiType: 'work_auth', value: 'false' },
    { label: 'Relocates', piiType: null, value: 'true' },
    { label: 'Age', piiType: 'demographic', fieldType: 'text', value: '34' },
    { label: 'Age', piiType: 'demographic', fieldType: 'text', value: '7' },
    { label: 'Home', piiType: 'location', fieldType: 'address', value: { postalCode: '75001' } },
    { label: 'Summer', piiType: 'location', fieldType: 'address', value: { postalCode: '2000' } },
  ];
  register('profile.get', { access: { action: 'profile.read' } }, () => ({ profile: { fields: answers } }));
  const { profile } = (await call('profile_get', {}, RUN)) as { profile: { fields: typeof answers } };
  const values = profile.fields.map(({ value }) => value);
  const addresses = [{ postalCode: '75001' }, { postalCode: '__PII_POSTAL_CODE_2__' }];
  assert.deepEqual(values, ['Bo', '__PII_LGBTQIA__', 'false', 'true', '__PII_AGE__', '__PII_AGE_2__', ...addresses]);
});

test('a model reads of a text that was cut only the whole lines or words, and that there is more', async () => {
  const mark = ' … [cut: browser_extract reads the rest]';
  const address = `Order\n${'a b '.repeat(50).trim()}`;
  const offer = `${'a'.repeat(250)} costs`;
  // The limit is 300 characters, and the mark takes 40 of them. `address` has 205, and the
  // incomplete line after it is dropped whole. `offer` has 256, which makes 296 with the mark;
  // with the price it would be 303, so the cut falls before that word. A text without any break is
  // cut at 260.
  const cases = [
    ['Phone\n212 555 0142', 'Phone\n212 555 0142'],
    [`${address}\nPhone 212 555 0142 ${'c '.repeat(50)}`, address + mark],
    [`${offer} $89.90 ${'c '.repeat(50)}`, offer + mark],
    ['a'.repeat(400), 'a'.repeat(300 - mark.length) + mark], // a longer text would prove no source
  ] as const;
  // The entry itself cuts at 300, in the middle of a line or word; the tool has to notice this and
  // tidy the end.
  register('browser.inspect', FILES_READ, () => ({ elements: cases.map(([text]) => ({ text: text.slice(0, 300) })) }));
  const page = await call('browser_inspect', { url: 'https://shop.example' }, RUN);
  assert.deepEqual(page, { elements: cases.map(([, text]) => ({ text })) });
});

test('a question goes to the user of the run', async () => {
  const args = { question: 'Which one?', field_label: '', attribute_name: '', pii: false };
  const { parameters } = tools().get('ask_user')!.tool;
  assert.ok(matchesSchema(parameters, args));
  assert.ok(!matchesSchema(parameters, { ...args, question: '' }));
  const answer = { state: 'answered', answer: 'Both', pii: false } as const;
  const requests: QuestionRequest[] = [];
  const ask = async (request: QuestionRequest) => {
    requests.push(request);
    return answer;
  };
  assert.deepEqual(await call('ask_user', args, { interactions: { ask, approve: assert.fail } }), answer);
  assert.deepEqual(requests, [{ question: 'Which one?', fieldLabel: '', attributeName: '', pii: false }]);
  await assert.rejects(call('ask_user', args, {}), { message: 'Questions are unavailable.' });
});

test('only the chat reads the recent activity', async () => {
  // The stub echoes the limit, so the answer shows that 20 is passed on.
  const { tool } = tools((limit) => [{ limit }]).get('activity_recent')!;
  assert.equal(tool.description, 'List the 20 most recent script and agent runs of all apps.');
  const read = (appId: string) =>
    tool.execute('call-1', {}, noUpdate, { appId }, undefined, { abortSignal: undefined });
  assert.deepEqual((await read('chat')).content, [{ type: 'text', text: '{"runs":[{"limit":20}]}' }]);
  await assert.rejects(read('notes'), { message: 'This tool is for Chat only.' });
});
