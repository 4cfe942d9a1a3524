/*
 * Tests how the chat works on the records of an app, over access, collection and workspace
 * services that share one test database. `beforeEach` sets up an app `tasks` with one collection;
 * `call` runs a chat tool by name, and the tests compare its answer, the approval requests and
 * what is `stored`. Much of it turns on private values: a model gets them back in one spelling
 * while the app's record may hold another, and a write must still find the record and keep what
 * the app wrote.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import {
  type CollectionRecord,
  type CollectionService,
  install as installDatabase,
} from '../../../capabilities/database/index.ts';
import { COLLECTION_TABLES_SCHEMA, COLLECTIONS_SCHEMA } from '../../../capabilities/database/schema.ts';
import type { HostTool } from '../../../capabilities/harness/index.ts';
import { testRedactor } from '../../../capabilities/profile/testing.ts';
import { install as installWorkspace, type WorkspaceService } from '../../../capabilities/workspace/index.ts';
import { WORKSPACE_SCHEMA } from '../../../capabilities/workspace/schema.ts';
import { MemoryTabs } from '../../../capabilities/workspace/testing.ts';
import { type AccessService, APP_SCOPE_REF } from '../../../platform/access/index.ts';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { createTestContext } from '../../../platform/context/testing.ts';
import type { ApprovalOutcome, ApprovalRequest } from '../../../platform/interactions/index.ts';
import { redactJsonText, restoreJsonText, type ToolContext } from '../../../platform/tool-base/index.ts';
import { matchesSchema } from '../../../shared/sdk/index.ts';
import { ACCESS_REGISTRATION } from '../../access-registration.ts';
import { jsonResult } from '../json-result.ts';
import { ChatRecords, recordDetail } from './chat-records.ts';
import { withShownRecords } from './shown-records.ts';

const KEY = 'chat/one';
const TASKS = { app: 'tasks', collection: 'todo' };
const TEXT = { type: 'string', maxLength: 20_000 } as const;
const PHONE = { type: 'number', minimum: 0, maximum: 1e10 } as const;

/**
 * Knows `Avery` as a private value, in other spellings too, and restores it as `Avery`. The chat
 * tools and the simulated model share this redactor.
 */
const pii = testRedactor();

let access: AccessService;
let collections: CollectionService;
let workspace: WorkspaceService;
let records: ChatRecords;
/** The records as the app has them. */
let stored: () => [id: string, body: CollectionRecord['body']][];
let requests: ApprovalRequest[];
/** What the user answers. */
let decide: () => ApprovalOutcome;

/** The app `tasks` with its collection `todo`, and the chat. */
beforeEach(() => {
  const created = createTestAccess(ACCESS_REGISTRATION);
  const db = created.db.exec(COLLECTIONS_SCHEMA + COLLECTION_TABLES_SCHEMA + WORKSPACE_SCHEMA);
  ({ access } = created);
  access.register({ apps: [{ id: 'tasks', name: 'My tasks', description: '', connectors: ['database'] }] });
  const owned = { connectorId: 'database', owner: 'tasks', isDefault: false };
  // The tests set levels on the connection of the whole app, `database:tasks`, while the
  // collection service reads and writes through the one of the collection.
  access.registerOwnedConnections('tasks', [
    { ...owned, id: 'database:tasks', name: 'My tasks', ref: APP_SCOPE_REF },
    { ...owned, id: 'database:tasks:todo', name: 'To do', ref: 'todo' },
  ]);
  ({ collections } = installDatabase(createTestContext('database', { db: () => db }), { tables: [], access }));
  collections.register({
    formatVersion: 1,
    id: 'tasks',
    name: 'My tasks',
    actions: [],
    profiles: [],
    collections: [
      {
        name: 'todo',
        schema: {
          type: 'object',
          properties: { title: TEXT, note: TEXT, phone: PHONE },
          required: [],
          additionalProperties: false,
        },
      },
    ],
  });
  // Reads past the chat's tools, so a test sees the exact ids and bodies that the app holds,
  // whatever level the chat has.
  stored = () => collections.list('tasks', 'database:tasks:todo').records.map(({ id, body }) => [id, body]);
  workspace = installWorkspace(createTestContext('workspace', { db: () => db }), {
    tabs: new MemoryTabs(() => {}),
  }).service;
  records = new ChatRecords({ access, collections, workspace, redact: (text) => pii.redact(text) });
  requests = [];
  decide = () => 'approved';
});

const interactions: ToolContext['interactions'] = {
  ask: assert.fail,
  async approve(request) {
    requests.push(request);
    return decide();
  },
};
/**
 * Writes need the `runId` and cards the `workspaceKey`; some of the refusals at the end leave them
 * out.
 */
const RUN: ToolContext = { appId: 'chat', interactions, phoneChat: { runId: 'run', workspaceKey: KEY } };

// biome-ignore lint/suspicious/noExplicitAny: what each tool answers is checked where it is used
async function call(name: string, args: object = {}, callId = 'call', context = RUN): Promise<any> {
  const { tool } = records.tools().get(name)!;
  // Checked before the call, so a test with arguments that the tool's schema would not admit fails
  // here.
  assert.ok(matchesSchema(tool.parameters, args), `${name} takes ${JSON.stringify(args)}`);
  const { content } = await tool.execute(callId, args, () => {}, context, undefined, { abortSignal: undefined });
  return JSON.parse((content[0] as { text: string }).text);
}

/**
 * Give a second write in the same test a `callId` of its own: a repeated id stands for the same
 * call, which acts once.
 */
const put = (id: string, revision: number, body: object, callId?: string) =>
  call('records_put', { ...TASKS, id, body, expected_revision: revision }, callId);

test('the chat finds, reads, changes and deletes the records of an app', async () => {
  assert.deepEqual(await call('records_apps'), {
    apps: [{ app: 'tasks', name: 'My tasks', collections: [{ name: 'todo', fields: ['note', 'phone', 'title'] }] }],
  });
  const { state, record } = await put('t1', 0, { title: 'Buy milk' }, 'first');
  assert.equal(state, 'written');
  assert.deepEqual(await put('t1', 0, { title: 'Buy milk' }, 'first'), { state, record }, 'a repeated call acts once');
  // Revision 0 claims that the record does not exist yet. The first write has made it revision 1,
  // so this new call changes nothing and learns the current revision.
  assert.deepEqual(await put('t1', 0, { title: 'Buy tea' }, 'second'), { state: 'conflict', revision: 1 });
  assert.deepEqual(await call('records_get', { ...TASKS, id: 't1' }), { record });
  assert.deepEqual(await call('records_list', TASKS), { records: [record], nextCursor: null });
  assert.deepEqual(await call('records_find', { ...TASKS, query: 'milk' }), { records: [record] });
  const remove = (id: string, revision: number) =>
    call('records_delete', { ...TASKS, id, expected_revision: revision }, `delete ${id}`);
  assert.deepEqual(await remove('t1', 1), { state: 'deleted', revision: 2 });
  assert.deepEqual(await remove('t2', 0), { state: 'absent', revision: 0 });
});

test("an app's own agent reaches and keeps a record that spells a private value in its own way", async () => {
  const connection = 'database:tasks:todo';
  const body = { title: 'call AVERY', note: 'today' };
  collections.put('tasks', { connection, id: 'avery', body, expectedRevision: 0, requestKey: 'first' });
  // These tools hand the id to the collection as they get it. The wrapper has to turn the `Avery`
  // that a model sends into the stored `avery` before it calls them.
  const own: Record<string, HostTool['tool']['execute']> = {
    database_get: async (_callId, args) => jsonResult(collections.get('tasks', args.connection, args.id)),
    database_put: async (_callId, args) => jsonResult(collections.put('tasks', args)),
    database_delete: async (_callId, args) => jsonResult(collections.delete('tasks', args)),
  };
  const run = async (name: string, changes: object) => {
    const tool = { name, label: '', description: '', parameters: {}, execute: own[name]! };
    const deps = { access, collections, redact: (text: string) => pii.redact(text) };
    const tools = withShownRecords(new Map([[name, { actions: [], tool }]]), deps);
    const args = { connection, id: 'Avery', ...changes };
    const context = { appId: 'tasks' };
    return tools.get(name)!.tool.execute('call', args, () => {}, context, undefined, { abortSignal: undefined });
  };
  assert.deepEqual(await run('database_get', {}), jsonResult(collections.get('tasks', connection, 'avery')));
  const seen = { title: 'call Avery', note: 'done' };
  // Just `note` has changed in the model's eyes, since `call Avery` is how it saw `call AVERY`.
  // The stored title must keep its capitals, else an edit of one field would respell another.
  await run('database_put', { body: seen, expectedRevision: 1, requestKey: 'second' });
  assert.deepEqual(stored(), [['avery', { ...body, note: 'done' }]]);
  await run('database_delete', { expectedRevision: 2, requestKey: 'third' });
  assert.deepEqual(stored(), []);
});

test('a model that sees only placeholders changes one field of the record that it means', async () => {
  /** As it comes back from a model, which has seen it without private values. */
  const returned = (value: unknown) => {
    // Hides the private values and puts them back, as on the way to a model and home again. The
    // spelling is lost on the way: the id `avery` returns as `Avery`.
    const seen = redactJsonText(JSON.stringify(value), (text) => pii.redact(text));
    return JSON.parse(restoreJsonText(seen, (text) => pii.restore(text)));
  };
  // The title is text of the app that looks like a placeholder, and the phone is a number, not a
  // string. Both must survive a write that changes just the note.
  const body = { title: '__PII_EMAIL__', note: 'call AVERY', phone: 4155550132 };
  await put('avery', 0, body, 'first');
  const { id, body: seen } = returned((await call('records_list', TASKS)).records[0]);
  assert.equal(id, 'Avery');
  await put(id, 1, { ...seen, note: 'call' }, 'second');
  assert.deepEqual(stored(), [['avery', { ...body, note: 'call' }]]);
  // A new record has no stored title to fall back on, so the text is kept as the model saw it.
  await put('copy', 0, { title: seen.title }, 'third');
  assert.deepEqual(stored()[1], ['copy', { title: '[EMAIL]' }], 'the text of an app never becomes a private value');
});

test('a model does not reach one of several records whose ids look the same to it', async () => {
  access.setLevel('chat', 'database:tasks', 'database.read', 'off'); // so that it can make them
  for (const id of ['avery', 'AVERY']) await put(id, 0, {}, id);
  access.setLevel('chat', 'database:tasks', 'database.read', 'allow');
  // Both `avery` and `AVERY` look like `Avery` to the model. To delete either would be a guess, so
  // the call is refused and both records stay.
  await assert.rejects(
    call('records_delete', { ...TASKS, id: 'Avery', expected_revision: 1 }),
    /^Error: Several records/,
  );
  assert.equal(stored().length, 2);
});

// The summary names the fields of the body, `title` and `note`, without `Buy milk` or `soon`.
test('at Ask the user decides, and hears what is to change but no value', async () => {
  access.setLevel('chat', 'database:tasks', 'database.write', 'ask');
  await put('t1', 0, { title: 'Buy milk', note: 'soon' });
  const { args, ...request } = requests[0]!;
  assert.deepEqual(request, {
    toolCallId: 'call',
    name: 'records_put',
    actionId: 'database.write',
    connectionId: 'database:tasks',
    actionLabel: 'Write records',
    connectionName: 'My tasks',
    summary: 'todo · t1 · fields: title, note',
  });
  const endings = { denied: 'Denied by user', expired: 'Approval ended', cancelled: 'Approval ended' } as const;
  for (const [outcome, message] of Object.entries(endings)) {
    decide = () => outcome as ApprovalOutcome;
    await assert.rejects(put('t2', 0, {}), { message });
  }
  const off = { message: 'Chat has no access to Write records · My tasks' };
  // The user takes the access away while the question is open and still says yes. Access has to be
  // checked again after the answer, else this write would go through.
  decide = () => {
    access.setLevel('chat', 'database:tasks', 'database.write', 'off');
    return 'approved';
  };
  await assert.rejects(put('t2', 0, {}), off, 'access ended during the approval');
  await assert.rejects(put('t2', 0, {}), off);
  assert.deepEqual(await call('records_get', { ...TASKS, id: 't2' }), { record: null });
});

test('an app is listed unless the chat may not read it', async () => {
  access.setLevel('chat', 'database:tasks', 'database.read', 'ask');
  assert.equal((await call('records_apps')).apps.length, 1);
  access.setLevel('chat', 'database:tasks', 'database.read', 'off');
  assert.deepEqual(await call('records_apps'), { apps: [] });
  // Listing the apps puts no question to the user, not even at Ask.
  assert.deepEqual(requests, []);
});

// A search returns the records themselves and so needs the same `database.read` as a plain read:
// at Ask it asks, and at Off it fails instead of answering with an empty list.
test('a search hands out no record that the chat may not read', async () => {
  await put('t1', 0, { title: 'Buy milk' });
  const find = () => call('records_find', { ...TASKS, query: 'milk' });
  access.setLevel('chat', 'database:tasks', 'database.read', 'ask');
  assert.equal((await find()).records.length, 1);
  assert.equal(requests.at(-1)!.actionId, 'database.read');
  access.setLevel('chat', 'database:tasks', 'database.read', 'off');
  await assert.rejects(find(), { message: 'Chat has no access to Read record · My tasks' });
});

test('a record becomes one card, which shows as many of its fields as fit', async () => {
  const long = 'é'.repeat(5_000);
  await put('t1', 0, { title: long, note: long });
  const { resourceId } = await call('attach_record', { ...TASKS, id: 't1' });
  await put('t1', 1, { title: 'short' }, 'second');
  // The card goes by connection and record id, so the second call returns the same resource, now
  // with the new body, rather than adding another.
  assert.deepEqual(await call('attach_record', { ...TASKS, id: 't1' }), { resourceId });
  const { panel, resources } = workspace.snapshot(KEY);
  assert.equal(panel.selectedResourceId, resourceId);
  assert.deepEqual(
    resources.map(({ entityKey, title, detail }) => [entityKey, title, detail]),
    [['database:tasks:todo/t1', 'My tasks · todo · t1', '{"title":"short"}']],
  );
  // A field that does not fit is left out whole, not cut: of two fields with 5,000 letters each
  // the first stays, and a single one with 10,000 leaves an empty object.
  assert.equal(recordDetail({ title: long, note: long }), JSON.stringify({ title: long }));
  assert.equal(recordDetail({ title: long + long }), '{}');
  await assert.rejects(call('attach_record', { ...TASKS, id: 't2' }), { message: 'No record has this id' });
});

/**
 * Each row changes or leaves out the part of the run that its message is about. `args` is added to
 * the app, the collection and the id that all these calls get.
 */
const refusals: { name: string; tool: string; args?: object; context: ToolContext; message: string }[] = [
  {
    name: 'a run of another app',
    tool: 'records_get',
    context: { ...RUN, appId: 'tasks' },
    message: 'This tool is for Chat only.',
  },
  {
    name: 'a write of a run without an id',
    tool: 'records_put',
    args: { body: {}, expected_revision: 0 },
    context: { appId: 'chat' },
    message: 'This run has no run id.',
  },
  {
    name: 'a call at Ask with nobody to ask',
    tool: 'records_delete',
    args: { expected_revision: 1 },
    context: { appId: 'chat', phoneChat: RUN.phoneChat },
    message: 'This run cannot ask for approval',
  },
  {
    name: 'a card without a workspace',
    tool: 'attach_record',
    context: { appId: 'chat' },
    message: 'This run has no Chat workspace.',
  },
];
for (const { name, tool, args, context, message } of refusals) {
  test(`${name} is refused`, async () => {
    // Matters to the row for `records_delete`, which has to get as far as needing an approval; the
    // other rows use tools that do not delete.
    access.setLevel('chat', 'database:tasks', 'database.delete', 'ask');
    await assert.rejects(call(tool, { ...TASKS, id: 't1', ...args }, 'call', context), { message });
  });
}
