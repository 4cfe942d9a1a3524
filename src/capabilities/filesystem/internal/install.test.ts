import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { beforeEach, test } from 'node:test';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { createTestContext } from '../../../platform/context/testing.ts';
import { clearAllTables } from '../../../platform/db/index.ts';
import { DesktopDispatcher } from '../../../platform/ingress/ipc/index.ts';
import type { EntryCaller } from '../../../platform/registry/index.ts';
import { createTestDisk } from '../../../platform/vfs/testing.ts';
import { ATTACHMENTS_FOLDER, UNFINISHED_COPY } from '../../../shared/chat/attachments.ts';
import { FILESYSTEM_CONNECTIONS, FILESYSTEM_CONNECTOR, filesystemConnection } from '../connector.ts';
import { install } from './install.ts';

const DEFAULT_MOUNTS = ['/apps', '/references', '/skills'].map((path) => ({ path, readOnly: false }));
const VIEW: EntryCaller = { kind: 'app-view', appId: 'notes', definitionRevision: 'r', isLive: () => true };

let program: ReturnType<typeof start>;
beforeEach(() => {
  program = start();
});

function start() {
  const { access } = createTestAccess({
    connectors: [FILESYSTEM_CONNECTOR],
    connections: FILESYSTEM_CONNECTIONS,
    apps: [{ id: 'notes', name: 'Notes', description: '', connectors: ['fs'] }],
  });
  const { db } = createTestDisk();
  const ctx = createTestContext('filesystem', { db: () => db, isTestMode: true });
  const unused = async () => assert.fail();
  const { service } = install(ctx, access, { preview: unused, load: unused, update: unused });
  const questions: unknown[] = [];
  const confirm = async (question: unknown) => questions.push(question) > 0;
  const dispatcher = new DesktopDispatcher({ ...ctx.entries, access, confirm, warn: assert.fail });
  return {
    access,
    db,
    service,
    entries: ctx.entries,
    questions,
    reset: ctx.reset,
    connections: () => access.connections('fs').map(({ id }) => id),
    cap: (name: string, args: Record<string, unknown>, caller = VIEW) =>
      dispatcher.call({ bridge: 'cap', name, args }, undefined, undefined, caller),
    platform: (name: string, args: Record<string, unknown> = {}, caller?: EntryCaller) =>
      dispatcher.call({ bridge: 'platform', name, args }, undefined, undefined, caller),
  };
}

test('an app writes, finds, moves and removes a file', async () => {
  const { cap, service, db } = program;
  const key = () => ({ requestKey: randomUUID() });
  const done = async (name: string, args: Record<string, unknown>) => {
    const answer = await cap(name, args);
    assert.ok(answer.ok, JSON.stringify(answer));
    return answer.result as { state: string; entry: { path: string; revision: string } };
  };
  await done('fs.mkdir', { path: '/references/a', ...key() });
  const written = { path: '/references/a/b.txt', content: 'One\nTwo', expectedRevision: null, ...key() };
  const { entry } = await done('fs.write', written);
  assert.deepEqual(db.prepare('SELECT DISTINCT caller FROM vfs_receipts').pluck().all(), ['app:notes']);
  assert.deepEqual(await done('fs.stat', { path: entry.path }), { entry });
  assert.partialDeepStrictEqual(await done('fs.read', { path: entry.path }), { content: 'One\nTwo' });
  assert.partialDeepStrictEqual(await done('fs.list', { path: '/references/a' }), { entries: [entry] });
  assert.partialDeepStrictEqual(await done('fs.search', { path: '/references', query: 'two' }), {
    matches: [{ path: entry.path, line: 2, column: 1, snippet: 'Two' }],
  });
  const move = { path: entry.path, to: '/references/c.txt', expectedRevision: entry.revision, ...key() };
  const moved = await done('fs.rename', move);
  await done('fs.remove', { path: moved.entry.path, expectedRevision: moved.entry.revision, ...key() });
  assert.deepEqual(
    service.list({ path: '/references' }).entries.map(({ path }) => path),
    ['/references/a'],
  );
});

test('a file that was attached in pieces makes room on a full disk', async () => {
  const { cap, db, service } = program;
  const half = 'a'.repeat(49_152);
  const write = async (path: string, content: string, offset = 0) => {
    const expectedRevision = service.stat(path)?.revision ?? null;
    const args = { path, content, offset, truncate: false, expectedRevision, requestKey: randomUUID() };
    assert.ok((await cap('fs.write', args)).ok);
  };
  const folder = `${ATTACHMENTS_FOLDER}/1`;
  const path = `${folder}/${UNFINISHED_COPY}`;
  await cap('fs.mkdir', { path: folder, parents: true, requestKey: randomUUID() });
  for (const offset of [0, half.length]) await write(path, half, offset);
  const { revision: expectedRevision } = service.stat(path)!;
  await cap('fs.rename', { path, to: `${folder}/a.csv`, expectedRevision, requestKey: randomUUID() });
  await write('/references/rest', 'a');
  db.prepare(
    "UPDATE vfs_files SET body = zeroblob(?) WHERE node_id = (SELECT id FROM vfs_nodes WHERE name = 'rest')",
  ).run(256 * 2 ** 20 - 2 * half.length);

  await write('/references/new', 'a');
  assert.equal(service.stat(folder), null);
});

const refused: { name: string; entry: string; args: Record<string, unknown>; code: string; message?: string }[] = [
  {
    name: 'the root',
    entry: 'fs.stat',
    args: { path: '/' },
    code: 'invalid_args',
    message: 'Use a path within a mount.',
  },
  {
    name: 'a first segment that is no mount name',
    entry: 'fs.list',
    args: { path: '/Apps' },
    code: 'invalid_args',
    message: 'Use a top-level mount such as /references.',
  },
  { name: 'a mount that does not exist', entry: 'fs.stat', args: { path: '/notes/a' }, code: 'unauthorized' },
  {
    name: 'a move to another mount',
    entry: 'fs.rename',
    args: { path: '/apps/a', to: '/skills/a', expectedRevision: 'r', requestKey: 'k' },
    code: 'invalid_args',
    message: 'Rename must stay within one mount.',
  },
];

for (const { name, entry, args, code, message } of refused) {
  test(`${name} is refused before the user is asked`, async () => {
    assert.deepEqual(await program.cap(entry, args), { ok: false, code, ...(message && { message }) });
    assert.deepEqual(program.questions, []);
  });
}

test('each mount has its own level', async () => {
  const { access, cap } = program;
  access.setLevel('notes', 'fs:mount:references', 'fs.read', 'off');
  assert.deepEqual(await cap('fs.list', { path: '/references' }), { ok: false, code: 'unauthorized' });
  assert.equal((await cap('fs.list', { path: '/apps' })).ok, true);
});

test('no file is open to a phone or to a caller without an app', () => {
  const { cap } = program.entries;
  for (const caller of [
    { kind: 'phone', peer: {} },
    { kind: 'ui', appId: null },
  ] satisfies EntryCaller[]) {
    for (const name of ['search', 'stat', 'list', 'read', 'write', 'mkdir', 'rename', 'remove']) {
      const entry = cap.get(`fs.${name}`)!;
      const call = () =>
        entry.kind === 'read' ? entry.read({}, caller) : entry.kind === 'mutate' && entry.run({}, caller, 'r');
      assert.throws(call, { code: 'unauthorized' }, name);
    }
  }
});

test('the user adds a mount, which has a connection until all data is deleted', async () => {
  const { access, connections, db, platform } = program;
  const mount = { path: '/notes', readOnly: true };
  assert.deepEqual(await platform('vfs.mount', mount, VIEW), { ok: false, code: 'unauthorized' });
  for (let time = 0; time < 2; time++) {
    assert.deepEqual(await platform('vfs.mount', mount), { ok: true, result: mount });
  }
  assert.deepEqual(await platform('vfs.mount', { path: '/notes' }), {
    ok: false,
    code: 'invalid_args',
    message: 'Mount policy already exists.',
  });
  assert.ok(connections().includes('fs:mount:notes'));
  assert.equal(access.check('notes', 'fs:mount:notes', 'fs.write'), 'ask');

  clearAllTables(db);
  access.reset();
  assert.deepEqual(await platform('vfs.mounts'), { ok: true, result: { mounts: DEFAULT_MOUNTS } });
  assert.deepEqual(connections(), ['fs:mount:apps', 'fs:mount:skills', 'fs:mount:references']);
});

test('a new mount starts at the default levels, whatever an earlier one of its name has left', async () => {
  const { access, platform } = program;
  const earlier = access.registerUserConnection(filesystemConnection('/notes'));
  access.setLevel('notes', 'fs:mount:notes', 'fs.write', 'allow');
  earlier.unregister({ retain: true });
  await platform('vfs.mount', { path: '/notes' });
  assert.equal(access.check('notes', 'fs:mount:notes', 'fs.write'), 'ask');
  access.setLevel('notes', 'fs:mount:notes', 'fs.write', 'allow');
  await platform('vfs.mount', { path: '/notes' });
  assert.equal(access.check('notes', 'fs:mount:notes', 'fs.write'), 'allow');
});

test('connections without a mount go, and a test reset empties the disk', async () => {
  const { access, connections, platform, reset, service } = program;
  access.addConnection({ ...FILESYSTEM_CONNECTIONS[0]!, id: 'fs:disk', ref: 'disk' });
  await platform('vfs.mount', { path: '/notes' });
  assert.equal(connections().includes('fs:disk'), false);
  service.mkdir('test', { path: '/apps/a', requestKey: 'k' });
  await reset();
  assert.deepEqual(service.mounts(), DEFAULT_MOUNTS);
  assert.equal(service.stat('/apps/a'), null);
  assert.equal(connections().includes('fs:mount:notes'), false);
});
