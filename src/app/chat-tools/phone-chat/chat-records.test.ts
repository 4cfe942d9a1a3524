import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { install as installDatabase } from '../../../capabilities/database/index.ts';
import { COLLECTION_TABLES_SCHEMA, COLLECTIONS_SCHEMA } from '../../../capabilities/database/schema.ts';
import { install as installWorkspace, type WorkspaceService } from '../../../capabilities/workspace/index.ts';
import { WORKSPACE_SCHEMA } from '../../../capabilities/workspace/schema.ts';
import { MemoryTabs } from '../../../capabilities/workspace/testing.ts';
import { type AccessService, APP_SCOPE_REF } from '../../../platform/access/index.ts';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { createTestContext } from '../../../platform/context/testing.ts';
import type { ApprovalOutcome, ApprovalRequest } from '../../../platform/interactions/index.ts';
import type { ToolContext } from '../../../platform/tool-base/index.ts';
import { matchesSchema } from '../../../shared/sdk/index.ts';
import { ACCESS_REGISTRATION } from '../../access-registration.ts';
import { ChatRecords, recordDetail } from './chat-records.ts';

const KEY = 'chat/one';
const TASKS = { app: 'tasks', collection: 'todo' };
const TEXT = { type: 'string', maxLength: 20_000 } as const;

let access: AccessService;
let workspace: WorkspaceService;
let records: ChatRecords;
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
  access.registerOwnedConnections('tasks', [
    { ...owned, id: 'database:tasks', name: 'My tasks', ref: APP_SCOPE_REF },
    { ...owned, id: 'database:tasks:todo', name: 'To do', ref: 'todo' },
  ]);
  const { collections } = installDatabase(createTestContext('database', { db: () => db }), { tables: [], access });
  collections.register({
    formatVersion: 1,
    id: 'tasks',
    name: 'My tasks',
    actions: [],
    profiles: [],
    collections: [
      {
        name: 'todo',
        schema: { type: 'object', properties: { title: TEXT, note: TEXT }, required: [], additionalProperties: false },
      },
    ],
  });
  workspace = installWorkspace(createTestContext('workspace', { db: () => db }), {
    tabs: new MemoryTabs(() => {}),
  }).service;
  records = new ChatRecords({ access, collections, workspace });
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
const RUN: ToolContext = { appId: 'chat', interactions, phoneChat: { runId: 'run', workspaceKey: KEY } };

// biome-ignore lint/suspicious/noExplicitAny: what each tool answers is checked where it is used
async function call(name: string, args: object = {}, callId = 'call', context = RUN): Promise<any> {
  const { tool } = records.tools().get(name)!;
  assert.ok(matchesSchema(tool.parameters, args), `${name} takes ${JSON.stringify(args)}`);
  const { content } = await tool.execute(callId, args, () => {}, context, undefined, { abortSignal: undefined });
  return JSON.parse((content[0] as { text: string }).text);
}

const put = (id: string, revision: number, body: object, callId?: string) =>
  call('records_put', { ...TASKS, id, body, expected_revision: revision }, callId);

test('the chat finds, reads, changes and deletes the records of an app', async () => {
  assert.deepEqual(await call('records_apps'), {
    apps: [{ app: 'tasks', name: 'My tasks', collections: [{ name: 'todo', fields: ['note', 'title'] }] }],
  });
  const { state, record } = await put('t1', 0, { title: 'Buy milk' }, 'first');
  assert.equal(state, 'written');
  assert.deepEqual(await put('t1', 0, { title: 'Buy milk' }, 'first'), { state, record }, 'a repeated call acts once');
  assert.deepEqual(await put('t1', 0, { title: 'Buy tea' }, 'second'), { state: 'conflict', revision: 1 });
  assert.deepEqual(await call('records_get', { ...TASKS, id: 't1' }), { record });
  assert.deepEqual(await call('records_list', TASKS), { records: [record], nextCursor: null });
  assert.deepEqual(await call('records_find', { ...TASKS, query: 'milk' }), { records: [record] });
  const remove = (id: string, revision: number) =>
    call('records_delete', { ...TASKS, id, expected_revision: revision }, `delete ${id}`);
  assert.deepEqual(await remove('t1', 1), { state: 'deleted', revision: 2 });
  assert.deepEqual(await remove('t2', 0), { state: 'absent', revision: 0 });
});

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
  assert.deepEqual(requests, []);
});

test('a record becomes one card, which shows as many of its fields as fit', async () => {
  const long = 'é'.repeat(5_000);
  await put('t1', 0, { title: long, note: long });
  const { resourceId } = await call('attach_record', { ...TASKS, id: 't1' });
  await put('t1', 1, { title: 'short' }, 'second');
  assert.deepEqual(await call('attach_record', { ...TASKS, id: 't1' }), { resourceId });
  const { panel, resources } = workspace.snapshot(KEY);
  assert.equal(panel.selectedResourceId, resourceId);
  assert.deepEqual(
    resources.map(({ entityKey, title, detail }) => [entityKey, title, detail]),
    [['database:tasks:todo/t1', 'My tasks · todo · t1', '{"title":"short"}']],
  );
  assert.equal(recordDetail({ title: long, note: long }), JSON.stringify({ title: long }));
  assert.equal(recordDetail({ title: long + long }), '{}');
  await assert.rejects(call('attach_record', { ...TASKS, id: 't2' }), { message: 'No record has this id' });
});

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
    access.setLevel('chat', 'database:tasks', 'database.delete', 'ask');
    await assert.rejects(call(tool, { ...TASKS, id: 't1', ...args }, 'call', context), { message });
  });
}
