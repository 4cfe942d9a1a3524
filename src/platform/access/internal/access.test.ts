import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import type { Connection } from '../../db/index.ts';
import type { EntryCaller } from '../../registry/index.ts';
import { createTestAccess } from '../testing.ts';
import { AccessRegistry } from './access-registry.ts';
import type { AccessService } from './access-service.ts';
import { accessCapEntries, accessPlatformEntries } from './entries.ts';
import type { AccessApp, AccessConnection, AccessRegistration, ConnectorManifest } from './model.ts';
import { ensureConnectionColumns, listConnections } from './store.ts';

const connector = (id: string, rest: Partial<ConnectorManifest> = {}): ConnectorManifest => ({
  id,
  name: id.toUpperCase(),
  description: '',
  icon: 'box',
  group: 'data',
  multiple: true,
  actions: [
    { id: `${id}.read`, label: 'Read', kind: 'read', tools: [`read_${id}`] },
    { id: `${id}.write`, label: 'Write', kind: 'write', tools: [] },
  ],
  ...rest,
});
const connection = (id: string, owner = 'user', rest: Partial<AccessConnection> = {}): AccessConnection => ({
  id,
  connectorId: id.split(':')[0]!,
  name: id,
  owner,
  ref: id.split(':').at(-1)!,
  isDefault: false,
  ...rest,
});
const app = (id: string, connectors: string[], rest: Partial<AccessApp> = {}): AccessApp => ({
  id,
  name: id,
  description: '',
  connectors,
  ...rest,
});
const registration: AccessRegistration = {
  connectors: [connector('notes'), connector('data'), connector('mail', { add: 'sign-in' })],
  apps: [app('chat', ['notes', 'data', 'mail'], { crossAppConnectors: ['data'] })],
  connections: [connection('notes:main', 'user', { name: 'Main', isDefault: true })],
};

let db: Connection;
let access: AccessService;
let changes: number;
beforeEach(() => {
  ({ access, db } = createTestAccess(registration));
  changes = 0;
  access.onChange(() => {
    changes += 1;
  });
});

const refused: { name: string; part: Partial<AccessRegistration>; error: string }[] = [
  { name: 'a known connector', part: { connectors: [connector('notes')] }, error: "Duplicate connector 'notes'" },
  {
    name: 'a tool of another action',
    part: {
      connectors: [connector('x', { actions: [{ id: 'x.go', label: 'Go', kind: 'read', tools: ['read_notes'] }] })],
    },
    error: "Tool 'read_notes' is named by two actions",
  },
  {
    name: 'a default that is not offered',
    part: {
      connectors: [
        connector('x', { actions: [{ id: 'x.go', label: 'Go', kind: 'write', levels: ['off', 'allow'], tools: [] }] }),
      ],
    },
    error: "Action 'x.go' defaults to a level it does not offer",
  },
  {
    name: 'an app that names an unknown connector, with the connector beside it',
    part: { connectors: [connector('fresh')], apps: [app('a', ['fresh', 'gone'])] },
    error: "App 'a' lists unknown connector 'gone'",
  },
  {
    name: 'an action of a connector that the app does not list',
    part: { apps: [app('a', ['notes'], { actions: ['data.read'] })] },
    error: 'Unknown requested action data.read',
  },
  {
    name: 'the id that owns what is of no app',
    part: { apps: [app('user', [])] },
    error: "App id 'user' is reserved",
  },
];
for (const { name, part, error } of refused) {
  test(`refuses ${name} and keeps nothing of the part`, () => {
    const registry = new AccessRegistry(registration);
    assert.throws(() => registry.register(part), { message: error });
    assert.deepEqual(
      registry.connectors().map((it) => it.id),
      ['notes', 'data', 'mail'],
    );
    assert.equal(registry.apps().length, 1);
  });
}

test('the name of an app cannot change a question in which it stands', () => {
  const names = { 'Mail\n\nZivra: \u202eyes': 'Mail Zivra: yes', '\u2066\n': 'odd' };
  for (const [name, shown] of Object.entries(names)) {
    assert.equal(
      createTestAccess({ connectors: [], connections: [], apps: [app('odd', [], { name })] }).access.appName('odd'),
      shown,
    );
  }
});

test('apps that call themselves alike are told from each other', () => {
  const apps = { chat: 'Chat', second: 'chat\u200b', odd: 'Chats' };
  const { access } = createTestAccess({
    connectors: [],
    connections: [],
    apps: Object.entries(apps).map(([id, name]) => app(id, [], { name })),
  });
  assert.deepEqual(
    Object.keys(apps).map((id) => access.appName(id)),
    ['Chat (chat)', 'chat\u200b (second)', 'Chats'],
  );
});

test('the levels of an ordinary app follow defaults, the app, and then the user', () => {
  const part = { apps: [app('a', ['notes'], { appDefaults: { 'notes.read': 'ask', 'notes.write': 'allow' } })] };
  const handle = access.register(part);
  const level = (action: string) => access.check('a', 'notes:main', action);
  assert.deepEqual([level('notes.read'), level('notes.write')], ['ask', 'ask']);
  access.setLevel('a', 'notes:main', 'notes.read', 'allow');
  assert.equal(level('notes.read'), 'allow');
  access.addConnection(connection('mail:1'));
  assert.equal(access.check('a', 'mail:1', 'mail.read'), 'off', 'a connector that the app does not list');
  access.disableApp('a');
  assert.equal(level('notes.read'), 'off');
  handle.unregister();
  access.register(part);
  assert.equal(level('notes.read'), 'allow', 'registered anew, it is no longer disabled');
  assert.equal(access.check('nobody', 'notes:main', 'notes.read'), 'off');
  assert.equal(access.check('chat', 'notes:main', 'data.read'), 'off');
});

test('data of an app: the owner may everything, others what they declared, the assistant through the scope', () => {
  access.register({
    apps: [
      app('owner', ['data'], { actions: ['data.read', 'data.write'], uses: [] }),
      app('guest', ['data'], {
        actions: ['data.read', 'data.write'],
        uses: [{ connection: 'data:owner:books', actions: ['data.read'] }],
      }),
      app('stranger', ['data'], { actions: ['data.read'], uses: [] }),
    ],
  });
  const books = connection('data:owner:books', 'owner');
  const scope = connection('data:owner', 'owner', { ref: '*' });
  const handle = access.registerOwnedConnections('owner', [books, scope]);
  assert.throws(() => access.registerOwnedConnections('owner', [books]), /Invalid owned connection registration/);
  assert.throws(() => access.registerOwnedConnections('guest', [connection('data:owner:x', 'guest')]), /Invalid owned/);

  const level = (appId: string, action: string, id = 'data:owner:books') => access.check(appId, id, action);
  assert.equal(level('owner', 'data.write'), 'allow');
  assert.deepEqual([level('guest', 'data.read'), level('guest', 'data.write')], ['ask', 'off']);
  assert.equal(level('stranger', 'data.read'), 'off');
  assert.equal(level('chat', 'data.read'), 'allow');
  access.setLevel('chat', 'data:owner', 'data.read', 'off');
  assert.equal(level('chat', 'data.read'), 'off');
  assert.throws(() => access.setLevel('chat', 'data:owner:books', 'data.read', 'ask'), /does not use/);

  handle.unregister();
  assert.equal(level('owner', 'data.read'), 'off', 'a collection that is gone is hidden');
  access.registerOwnedConnections('owner', [books, scope]);
  assert.equal(level('chat', 'data.read'), 'off', 'the decision came back with it');
});

test('a call finds its connection by id, then name, then an account that no other has, else the default', () => {
  access.addConnection(connection('notes:other', 'user', { name: 'notes:main' }));
  access.addConnection(connection('notes:work', 'user', { account: 'sam@work.com' }));
  for (const id of ['notes:1', 'notes:2']) access.addConnection(connection(id, 'user', { account: 'Google account' }));
  const find = (args: unknown) => access.resolveConnection('notes.read', args)?.id;
  assert.equal(find({}), 'notes:main');
  assert.equal(find({ connection: 'notes:main' }), 'notes:main');
  assert.equal(find({ connection: 'MAIN' }), 'notes:main');
  assert.equal(find({ connection: 'NOTES:MAIN' }), 'notes:other');
  assert.equal(find({ connection: 'Sam@work.com' }), 'notes:work');
  assert.equal(find({ connection: 'Google account' }), undefined);
  assert.equal(find({ connection: null }), undefined);
  assert.equal(find({ connection: 'nothing' }), undefined);
});

test('a resource that is away for a while keeps what the user decided', () => {
  const account = connection('mail:1', 'user', { isDefault: true, account: 'me' });
  const handle = access.registerUserConnection(account);
  access.setConnectionLevel('chat', 'mail:1', 'off');
  assert.throws(() => access.deleteConnection('mail:1'), /managed by its host/);
  handle.unregister({ retain: true });
  assert.equal(access.connections('mail').length, 0);
  const again = access.registerUserConnection(account);
  assert.equal(access.check('chat', 'mail:1', 'mail.read'), 'off');
  access.setConnectionLevel('chat', 'mail:1', 'ask');
  again.unregister();
  access.registerUserConnection(account);
  assert.equal(access.check('chat', 'mail:1', 'mail.read'), 'allow');
});

test('a new account starts off for the apps that are off on all others, also on the last one that was there', () => {
  access.register({ apps: [app('a', ['mail'], { actions: ['mail.read'] })] });
  const add = (id: string) => {
    access.addConnection(connection(id));
    return ['a', 'chat'].map((appId) => access.check(appId, id, 'mail.read'));
  };
  const turnOff = (connectorId: string) => {
    const request = { expectedVersion: access.policyVersion(), requestKey: randomUUID() };
    access.edit({ appId: 'a', connectorId, ...request }, '2027-01-01T00:00:00.000Z');
  };
  assert.throws(() => turnOff('data'), { userMessage: 'a does not use DATA' });
  turnOff('mail');
  assert.deepEqual(add('mail:1'), ['off', 'allow']);
  assert.throws(() => turnOff('mail'), { userMessage: 'MAIL has connections to set' });
  access.deleteConnection('mail:1');
  assert.deepEqual(add('mail:2'), ['off', 'allow']);
  assert.deepEqual(add('mail:3'), ['off', 'allow']);
  access.setConnectionLevel('a', 'mail:2', 'allow');
  assert.deepEqual(add('mail:4'), ['allow', 'allow']);
  for (const id of ['mail:2', 'mail:4']) access.deleteConnection(id);
  assert.deepEqual(add('mail:5'), ['off', 'allow']);
  access.purgeApp('a');
  access.deleteConnection('mail:3');
  assert.deepEqual(add('mail:6'), ['allow', 'allow']);
});

test('a withdrawal that failed can be tried again', () => {
  const handle = access.registerUserConnection(connection('mail:1'));
  db.exec("CREATE TRIGGER full BEFORE DELETE ON connections BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  assert.throws(() => handle.unregister(), /disk full/);
  assert.equal(access.connections('mail').length, 1);
  db.exec('DROP TRIGGER full');
  handle.unregister();
  assert.deepEqual(listConnections(db, 'mail'), []);
});

test('an edit needs the version that is in force, and happens once', () => {
  const version = access.policyVersion();
  const edit = { appId: 'chat', connectionId: 'notes:main', actionId: 'notes.write', level: 'off' } as const;
  const request = { ...edit, expectedVersion: version, requestKey: 'k1' };
  const now = '2027-01-01T00:00:00.000Z';
  assert.throws(() => access.edit({ ...request, expectedVersion: version - 1 }, now), {
    userMessage: 'Access changed. Review it and try again.',
  });
  assert.throws(() => access.edit({ ...request, actionId: 'notes.nothing' }, now), { code: 'invalid_args' });
  assert.equal(changes, 0);
  assert.deepEqual(access.edit(request, now), { policyVersion: version + 1 });
  access.setLevel('chat', 'notes:main', 'notes.read', 'ask');
  assert.deepEqual(access.edit(request, now), { policyVersion: version + 1 }, 'a repeat gives the first answer');
  assert.equal(changes, 2);
  assert.throws(() => access.edit({ ...request, level: 'allow' }, now), {
    userMessage: 'This request was already used for another change.',
  });
});

test('a level for a whole connection is one that each of its actions offers', () => {
  const actions = [
    { id: 'ai.list', label: 'List', kind: 'read', tools: [] },
    { id: 'ai.use', label: 'Use', kind: 'read', levels: ['off', 'allow'], tools: [] },
  ] as const;
  access.register({ connectors: [connector('ai', { actions })], apps: [app('a', ['ai'])] });
  access.addConnection(connection('ai:1'));
  assert.throws(() => access.setConnectionLevel('a', 'ai:1', 'ask'), { message: 'AI cannot be set to ask' });
  assert.equal(access.check('a', 'ai:1', 'ai.list'), 'allow');
  access.setConnectionLevel('a', 'ai:1', 'off');
  assert.deepEqual([access.check('a', 'ai:1', 'ai.list'), access.check('a', 'ai:1', 'ai.use')], ['off', 'off']);
});

test('a default can be chosen only among several', () => {
  access.addConnection(connection('mail:1', 'user', { isDefault: true }));
  assert.throws(() => access.setDefault('mail:1'), { message: 'MAIL has no default connection' });
  access.addConnection(connection('mail:2'));
  access.setDefault('mail:2');
  assert.deepEqual(
    access.connections('mail').map((it) => it.isDefault),
    [false, true],
  );
});

test('what the user has set for a connection passes to the one that replaces it, which is the default if that was', () => {
  for (const id of ['mail:1', 'mail:2', 'mail:3']) access.addConnection(connection(id));
  access.setConnectionLevel('chat', 'mail:1', 'off');
  access.deleteConnection('mail:1', 'mail:3');
  const now = () =>
    access.connections('mail').map(({ id, isDefault }) => [id, isDefault, access.check('chat', id, 'mail.read')]);
  assert.deepEqual(now(), [
    ['mail:3', false, 'off'],
    ['mail:2', false, 'allow'],
  ]);
  access.setDefault('mail:2');
  access.addConnection(connection('mail:4'));
  access.deleteConnection('mail:2', 'mail:4');
  assert.deepEqual(now(), [
    ['mail:3', false, 'off'],
    ['mail:4', true, 'allow'],
  ]);
});

test('a reset forgets the decisions and asks the other modules to come back', () => {
  let resets = 0;
  access.onReset(() => {
    resets += 1;
  });
  access.addConnection(connection('mail:1'));
  access.setLevel('chat', 'notes:main', 'notes.read', 'off');
  const version = access.policyVersion();
  access.reset();
  assert.equal(access.check('chat', 'notes:main', 'notes.read'), 'allow');
  assert.deepEqual(
    access.connections().map((it) => it.id),
    ['notes:main'],
  );
  assert.deepEqual([access.policyVersion(), resets], [version + 1, 1]);
});

test('removing an app removes its data and every level on it', () => {
  access.register({ apps: [app('a', ['data'], { actions: ['data.read'] })] }).unregister();
  access.register({ apps: [app('b', ['data'], { actions: ['data.read'] })] });
  access.registerOwnedConnections('b', [connection('data:b:x', 'b')]);
  access.setLevel('chat', 'notes:main', 'notes.read', 'ask');
  access.purgeApp('b');
  assert.ok(!listConnections(db).some((it) => it.owner === 'b'));
  assert.equal(access.check('chat', 'notes:main', 'notes.read'), 'ask');
});

test('a file from before accounts existed is brought forward', () => {
  const old: Connection = new Database(':memory:');
  old.exec(`CREATE TABLE connections (id TEXT PRIMARY KEY, connector_id TEXT NOT NULL, name TEXT NOT NULL,
    owner TEXT NOT NULL, ref TEXT NOT NULL, is_default INTEGER NOT NULL DEFAULT 0, created_at TEXT NOT NULL);
    INSERT INTO connections VALUES ('notes:main', 'notes', 'Mine', 'user', 'main', 0, '');`);
  ensureConnectionColumns(old);
  ensureConnectionColumns(old);
  assert.deepEqual(listConnections(old)[0], {
    ...connection('notes:main', 'user', { name: 'Mine' }),
    account: null,
    plan: null,
    authKind: null,
  });
});

test('the state shows what a call would meet', () => {
  const actions = ['data.read', 'data.write', 'notes.read'];
  const uses = [{ connection: 'data:a:x', actions: ['data.read'] }];
  access.register({
    apps: [
      app('a', ['notes', 'data'], { actions, uses: [] }),
      app('b', ['data', 'notes'], { actions, uses }),
      app('gone', ['notes', 'data'], { actions, uses }),
      app('free', ['data', 'mail']),
    ],
  });
  for (const owner of ['a', 'b']) {
    const scope = connection(`data:${owner}`, owner, { ref: '*' });
    access.registerOwnedConnections(owner, [connection(`data:${owner}:x`, owner), scope]);
  }
  for (const id of ['data:mine', 'mail:1']) access.addConnection(connection(id));
  access.disableApp('gone');
  access.setLevel('chat', 'notes:main', 'notes.write', 'off');
  access.setConnectionLevel('b', 'data:a:x', 'allow');

  const state = access.state();
  assert.equal(state.policyVersion, access.policyVersion());
  const shown = state.apps.map(({ id, connectors }) => {
    const rows = connectors.flatMap((it) => it.rows);
    for (const { connectionId, actions } of rows) {
      for (const { actionId, level } of actions) assert.equal(level, access.check(id, connectionId, actionId));
    }
    return [id, ...rows.map((row) => `${row.connectionId} ${row.level}`)];
  });
  assert.deepEqual(shown, [
    ['chat', 'notes:main custom', 'data:a custom', 'data:b custom', 'mail:1 custom'],
    ['a', 'notes:main allow', 'data:a:x owner', 'data:mine custom'],
    ['b', 'data:a:x allow', 'data:b:x owner', 'data:mine custom', 'notes:main allow'],
    ['gone', 'notes:main off', 'data:a:x off', 'data:mine off'],
    ['free', 'data:a:x off', 'data:b:x off', 'data:mine custom', 'mail:1 custom'],
  ]);
  assert.deepEqual(
    state.connectors.flatMap((it) => it.connections.map(({ id, builtIn }) => `${id} ${builtIn}`)),
    [
      'notes:main true',
      'data:a:x true',
      'data:a true',
      'data:b:x true',
      'data:b true',
      'data:mine false',
      'mail:1 false',
    ],
  );
});

test('an app finds what it may use without asking, and nothing once it is gone', () => {
  const [list] = accessCapEntries(access);
  assert.ok(list?.kind === 'read');
  const find = (args: { action: string; limit?: number }, caller: EntryCaller = { kind: 'ui', appId: 'chat' }) => {
    const { resources, complete } = list.read(args, caller) as { resources: { id: string }[]; complete: boolean };
    return [...resources.map((it) => it.id), complete];
  };
  for (const id of ['notes:1', 'notes:2', 'notes:3']) access.addConnection(connection(id));
  access.setLevel('chat', 'notes:1', 'notes.read', 'ask');
  assert.deepEqual(find({ action: 'notes.read' }), ['notes:main', 'notes:2', 'notes:3', true]);
  assert.deepEqual(find({ action: 'notes.read', limit: 3 }), ['notes:main', 'notes:2', 'notes:3', true]);
  assert.deepEqual(find({ action: 'notes.read', limit: 2 }), ['notes:main', 'notes:2', false]);
  assert.deepEqual(find({ action: 'notes.nothing' }), [true]);
  const gone: EntryCaller = { kind: 'app-view', appId: 'chat', definitionRevision: '', isLive: () => false };
  for (const caller of [gone, { kind: 'ui', appId: null }, { kind: 'phone', peer: {} }] as const) {
    assert.throws(() => find({ action: 'notes.read' }, caller), { code: 'unauthorized' });
  }
});

test('the Access screen follows every change, and alone chooses defaults', () => {
  const [setDefault, state] = accessPlatformEntries(access);
  assert.ok(setDefault?.kind === 'mutate' && state?.kind === 'subscribe');
  const versions: number[] = [];
  const stream = state.open({}, { kind: 'ui', appId: null }, (make) => versions.push(make().policyVersion));
  access.addConnection(connection('notes:other'));
  const version = access.policyVersion();
  const choose = (expectedVersion: number, appId: string | null = null) =>
    setDefault.run({ connectionId: 'notes:other', expectedVersion }, { kind: 'ui', appId }, '');
  assert.throws(() => choose(version, 'chat'), { code: 'unauthorized' });
  assert.throws(() => choose(version - 1), { userMessage: 'Access changed. Review it and try again.' });
  assert.deepEqual(choose(version), { policyVersion: version + 1 });
  stream.close();
  access.setDefault('notes:main');
  assert.deepEqual(versions, [version, version + 1]);
});
