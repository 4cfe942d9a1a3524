import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mock, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import Database from 'better-sqlite3-multiple-ciphers';
import { onDiskChange } from '../../../platform/db/index.ts';
import type { WorkspaceEvent } from '../../../shared/platform-contracts/workspace.ts';
import { RECORD_DETAIL_BYTES, RECORD_DETAIL_CUT } from '../../../shared/workspace-contracts.ts';
import type { WindowRequest } from '../../../shell/types.ts';
import { WORKSPACE_SCHEMA } from '../schema.ts';
import { MemoryTabs } from '../testing.ts';
import { PAGE_LOAD_LIMIT_MS, WorkspaceService } from './service.ts';
import { createSqliteWorkspaceStore } from './store.ts';

const key = 'chat/one';
const url = 'https://example.com/';
const preview = { token: 't', viewId: 'v', view: 'main' };
const card = { entityKey: 'jobs/1', title: 'Job', detail: 'first', requestId: null };

/** A started program; given the database of another one, the next start of it. */
function start(db = new Database(':memory:').exec(`PRAGMA foreign_keys = ON; ${WORKSPACE_SCHEMA}`)) {
  const events: WorkspaceEvent[] = [];
  const tabs = new MemoryTabs((tabId) => service.onTabClosed(tabId));
  const create = mock.method(tabs, 'create');
  const store = createSqliteWorkspaceStore(() => db);
  const service: WorkspaceService = new WorkspaceService({
    store,
    tabs,
    publish: (event) => void events.push(event),
    newId: randomUUID,
    epoch: randomUUID(),
    newEpoch: randomUUID,
  });
  /** The changes since the last look, in short. */
  const changes = () =>
    events.splice(0).map(({ change }) => {
      return change.type === 'resource' && change.resource.live ? 'live resource' : change.type;
    });
  return { db, events, tabs, create, store, service, changes };
}

const closings: { name: string; close(service: WorkspaceService, id: string): void; changes: string[] }[] = [
  {
    name: 'closing keeps the page',
    close: (service, id) => service.closeResource(key, id),
    changes: ['resource', 'resource'],
  },
  {
    name: 'removing takes it away',
    close: (service, id) => service.closeResource(key, id, { remove: true }),
    changes: ['resource', 'snapshot'],
  },
  {
    name: 'deleting the workspace ends it',
    close: (service) => service.delete(key),
    changes: ['resource', 'deleted'],
  },
  {
    name: 'deleting the app does too',
    close: (service) => service.deleteApp('chat'),
    changes: ['resource', 'deleted'],
  },
  { name: 'deleting everything says nothing more', close: (service) => service.deleteAll(), changes: ['resource'] },
];

for (const { name, close, changes: expected } of closings) {
  test(`an open page: ${name}`, async () => {
    const { service, tabs, changes } = start();
    const page = await service.openPage({ key, url });
    const tabId = page.live?.tabId ?? assert.fail('not live');
    assert.deepEqual(changes(), ['live resource', 'selection']);
    assert.deepEqual(service.resourceForTab(tabId), { key, resourceId: page.id });
    assert.equal(service.tabForResource('chat/two', page.id), null);

    close(service, page.id);
    assert.deepEqual(changes(), expected);
    assert.equal(tabs.info(tabId), null);
    assert.equal(service.tabForResource(key, page.id), null);
  });
}

test('events continue the snapshot by one revision each, and a new epoch starts over', async () => {
  const { service, events } = start();
  const before = service.snapshot(key);
  assert.deepEqual([before.revision, before.resources, before.panel], [0, [], { selectedResourceId: null }]);
  const { id } = await service.openPage({ key, url });
  service.closeResource(key, id, { remove: true });
  assert.deepEqual(
    events.map(({ revision }) => revision),
    [1, 2, 3, 4],
  );
  assert.deepEqual(events.at(-1)?.change, { type: 'snapshot', snapshot: service.snapshot(key) });
  service.deleteAll();
  const after = service.snapshot(key);
  assert.equal(after.revision, 0);
  assert.notEqual(after.epoch, before.epoch);
});

test('on a full disk tabs are switched and closed at once, the user hears of it, and it is stored once there is space', async (t) => {
  const { db, service, changes } = start();
  const [first, second] = [await service.openPage({ key, url }), await service.openPage({ key, url: `${url}2` })];
  const heard: boolean[] = [];
  t.after(onDiskChange(({ isFull }) => heard.push(isFull)));
  db.exec(`CREATE TABLE filler (bytes); PRAGMA max_page_count = 1; -- as many as there are
    CREATE TEMP TRIGGER full BEFORE UPDATE ON workspaces BEGIN INSERT INTO filler VALUES (zeroblob(1048576)); END`);
  changes();
  const { revision } = service.snapshot(key);

  service.select({ key, resourceId: first.id });
  assert.deepEqual([changes(), heard], [['selection'], [true]]);
  service.closeResource(key, second.id);
  service.onTabChanged(first.live!.tabId);
  const large = { ...card, detail: 'x'.repeat(RECORD_DETAIL_BYTES) };
  assert.throws(() => service.attachRecord(key, large), { code: 'SQLITE_FULL' });
  assert.deepEqual(changes(), ['resource', 'resource', 'live resource']);
  const shown = service.snapshot(key);
  assert.deepEqual([shown.panel.selectedResourceId, shown.revision], [first.id, revision + 4]);
  assert.notDeepEqual(start(db).service.snapshot(key).panel, shown.panel);

  db.exec('DROP TRIGGER full');
  while (heard.length < 2) await nextTurn();
  assert.deepEqual(heard, [true, false]);
  const stored = start(db).service.snapshot(key);
  assert.deepEqual([stored.panel, stored.revision], [shown.panel, shown.revision]);
});

test('a page opens once for one request, and once for one address', async () => {
  const { service, tabs, create, changes } = start();
  const [first, overlapping] = await Promise.all([
    service.openPage({ key, url, requestId: 'r' }),
    service.openPage({ key, url, requestId: 'r' }),
  ]);
  assert.ok(first.live);
  assert.deepEqual(overlapping, first);
  changes();
  service.select({ key, resourceId: null });
  const revive = mock.method(tabs, 'revive');
  assert.deepEqual(await service.openPage({ key, url }), first);
  assert.deepEqual(revive.mock.calls[0]?.arguments, [first.live.tabId]);
  assert.equal(service.snapshot(key).panel.selectedResourceId, first.id);

  service.closeResource(key, first.id);
  assert.equal((await service.openPage({ key, url: 'https://other.example/', requestId: 'r' })).live, null);
  assert.equal(create.mock.callCount(), 1);
  const reopened = await service.openPage({ key, url: 'https://other.example/', resourceId: first.id });
  assert.deepEqual([reopened.id, reopened.url], [first.id, url]);
});

test('a name and password open the page, and are neither stored nor shown', async () => {
  const { service, create } = start();
  const { id } = await service.openPage({ key, url: 'https://www.bank.example:secret@example.com/' });
  assert.equal(create.mock.calls[0]?.arguments[0], 'https://www.bank.example:secret@example.com/');
  service.closeResource(key, id);
  assert.equal(service.snapshot(key).resources[0]?.url, url);
});

test('a workspace shows no more of an address than a user could read, and no name that would pass for the host', async () => {
  const { service, tabs } = start();
  await service.openPage({ key, url });
  const path = 'x'.repeat(2_000_000);
  const there = `https://www.bank.example:sign-in@example.com/${path}`;
  mock.method(tabs, 'info', () => ({ url: there, firstUrl: there, title: there, loading: false }));
  const shown = `${url}${path}`.slice(0, 32_768);
  assert.partialDeepStrictEqual(service.snapshot(key).resources, [{ url: shown, title: shown }]);
});

test('an address that the user opens again is opened anew if its page has gone elsewhere', async () => {
  const { service, tabs } = start();
  const open = () => service.openPage({ key, url, isForUser: true });
  const first = await open();
  service.select({ key, resourceId: null });
  assert.equal((await open()).id, first.id);
  assert.equal(service.snapshot(key).panel.selectedResourceId, first.id);
  tabs.go(first.live!.tabId, `${url}#part`);
  assert.equal((await open()).id, first.id);
  tabs.go(first.live!.tabId, `${url}article`);
  const second = await open();
  assert.notEqual(second.id, first.id);
  assert.equal((await open()).id, second.id);
});

test('a window that a site opens has a tab of its own, in front or behind, and its end leads back to its opener', async () => {
  const { service, create } = start();
  const opener = await service.openPage({ key, url });
  const selected = () => service.snapshot(key).panel.selectedResourceId;
  const open = (disposition: WindowRequest['disposition'], from = opener, address = url) => {
    const window = { url: address, disposition, take: () => assert.fail('only the tab does') };
    return service.openPage({ key, url: address, contextResourceId: from.id, window });
  };
  const behind = await open('background');
  assert.equal(selected(), opener.id);
  const inFront = await open('foreground');
  assert.equal(selected(), inFront.id);
  assert.equal(new Set([opener.id, behind.id, inFront.id]).size, 3);
  assert.equal(create.mock.calls[2]?.arguments.length, 4);
  service.closeResource(key, inFront.id);
  assert.equal(selected(), opener.id);

  const other = await service.openPage({ key, url: `${url}other` });
  for (const from of [opener, other]) {
    const signIn = await open('foreground', from, `${url}sign-in`);
    service.closeResource(key, signIn.id);
    assert.equal(selected(), from.id);
  }
});

test('a document that a site has made opens under the name of the site, and nothing is left of it once it is closed', async () => {
  const { db, service, changes } = start();
  const opener = await service.openPage({ key, url });
  const made = `blob:${url}7d4aeb03`;
  await assert.rejects(service.openPage({ key, url: made }), new Error('unsupported-url'));
  const window = { url: made, disposition: 'foreground', take: () => assert.fail('only the tab does') } as const;
  const open = () => service.openPage({ key, url: made, contextResourceId: opener.id, window });
  const [first, second] = [await open(), await open()];
  assert.notEqual(first.id, second.id);
  assert.equal(first.url, url);
  changes();
  service.closeResource(key, second.id);
  assert.deepEqual(changes(), ['snapshot', 'selection', 'snapshot']);
  const idsIn = (program: WorkspaceService) => new Set(program.snapshot(key).resources.map(({ id }) => id));
  assert.deepEqual(idsIn(service), new Set([opener.id, first.id]));
  assert.deepEqual(idsIn(start(db).service), new Set([opener.id]));
});

test('when what is selected closes, the page beside it is, and a page behind closes without effect', async () => {
  const { service } = start();
  for (const path of ['a', 'b', 'c', 'd']) await service.openPage({ key, url: url + path });
  const [first, second, third, last] = service.snapshot(key).resources.map(({ id }) => id);
  service.select({ key, resourceId: last! });
  const selectedAfter = (id: string | undefined, remove: boolean) => {
    service.closeResource(key, id!, { remove });
    return service.snapshot(key).panel.selectedResourceId;
  };
  assert.equal(selectedAfter(third, false), last);
  assert.equal(selectedAfter(last, true), second);
  const app = service.attachAppPreview(key, 'App', preview, () => {});
  assert.equal(selectedAfter(app.id, false), second);
  service.select({ key, resourceId: first! });
  assert.equal(selectedAfter(first, false), second);
});

test('a page whose tab could not be created opens when the request is repeated', async () => {
  const { service, create, changes } = start();
  create.mock.mockImplementationOnce(() => Promise.reject(new Error('no engine')));
  await assert.rejects(service.openPage({ key, url, requestId: 'r' }), new Error('no engine'));
  assert.deepEqual(changes(), []);
  assert.ok((await service.openPage({ key, url, requestId: 'r' })).live);
  assert.equal(service.snapshot(key).resources.length, 1);
});

test('a workspace deleted while a page opens leaves no tab behind', async () => {
  const { service, tabs, changes } = start();
  const opening = service.openPage({ key, url });
  service.delete(key);
  assert.deepEqual(changes(), ['deleted']);
  await assert.rejects(opening, new Error('not-found'));
  assert.equal(tabs.info('tab_1'), null);
  assert.deepEqual(changes(), []);
});

/** A program whose pages never stop loading. */
function startLoading() {
  const { service, create, tabs } = start();
  create.mock.mockImplementation(async () => {
    const { tabId } = await MemoryTabs.prototype.create.call(tabs, url);
    return { tabId, loaded: new Promise<void>(() => {}) };
  });
  return { service, tabs, loadBegun: () => new Promise(setImmediate) };
}

test('a page is shown while it loads, and counts as open when it never stops', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { service, loadBegun } = startLoading();
  const opening = service.openPage({ key, url });
  await loadBegun();
  const { panel, resources } = service.snapshot(key);
  assert.ok(resources[0]?.live && panel.selectedResourceId === resources[0].id);
  t.mock.timers.tick(PAGE_LOAD_LIMIT_MS);
  assert.ok((await opening).live);
});

test('a page closed while it loads can be opened again at once', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { service, tabs, loadBegun } = startLoading();
  const closed = service.openPage({ key, url });
  await loadBegun();
  tabs.close('tab_1');
  const reopened = service.openPage({ key, url });
  await loadBegun();
  t.mock.timers.tick(PAGE_LOAD_LIMIT_MS);
  assert.equal((await reopened).live?.tabId, 'tab_2');
  assert.equal((await closed).id, (await reopened).id);
});

test('a record has one card, whose detail is renewed', () => {
  const { service, changes } = start();
  const first = service.attachRecord(key, card);
  const second = service.attachRecord(key, { ...card, title: 'Renamed', detail: 'second' });
  assert.deepEqual([second.id, second.title, second.detail], [first.id, 'Job', 'second']);
  assert.deepEqual(changes(), ['resource', 'selection', 'resource', 'selection']);
  assert.deepEqual(service.keysWithResource('record', card.entityKey, 'chat'), [key]);
  assert.deepEqual(service.keysWithResource('record', card.entityKey, 'cha'), []);
});

test('the cards of an app are deleted with it', () => {
  const { service } = start();
  for (const app of ['notes', 'notes-2']) service.attachRecord(key, { ...card, entityKey: `database:${app}:all/1` });
  service.deleteApp('notes');
  assert.deepEqual(
    service.snapshot(key).resources.map((it) => it.entityKey),
    ['database:notes-2:all/1'],
  );
});

test('a long detail is cut between two characters', () => {
  const { service } = start();
  const stored = (detail: string) => service.attachRecord(key, { ...card, detail }).detail;
  const whole = 'a'.repeat(RECORD_DETAIL_BYTES);
  assert.equal(stored(whole), whole);
  assert.equal(stored(`${whole}a`), whole.slice(Buffer.byteLength(RECORD_DETAIL_CUT)) + RECORD_DETAIL_CUT);
  assert.match(stored(`a${'😀'.repeat(5_000)}`) ?? '', /^a(😀)+…\[cut at 16 KiB\]$/u);
});

test('a preview is closed with its resource, and one of an earlier run is not shown', () => {
  const { db, service, changes } = start();
  const close = mock.fn();
  const { id } = service.attachAppPreview(key, 'App', preview, close);
  changes();
  service.closeResource(key, id);
  assert.equal(close.mock.callCount(), 1);
  assert.deepEqual(changes(), ['snapshot']);

  const stale = service.attachAppPreview(key, 'App', preview, close);
  const next = start(db).service;
  assert.deepEqual(next.snapshot(key).resources, []);
  const renewed = next.attachAppPreview(key, 'App', preview, close);
  assert.notEqual(renewed.id, stale.id);
  assert.deepEqual(next.snapshot(key).resources, [renewed]);
  assert.deepEqual(renewed.preview, preview);
});

test('a change that cannot be stored is undone and not told, and the next one works', () => {
  const { db, service, store, changes } = start();
  service.snapshot(key);
  assert.throws(() => service.select({ key: 'chat/new', resourceId: 'unknown' }), new Error('not-found'));
  assert.deepEqual(store.appKeys('chat'), [key]);

  // Checked only at the commit, so every statement before it succeeds.
  db.exec(`
    CREATE TABLE broken (key REFERENCES workspaces(key) DEFERRABLE INITIALLY DEFERRED);
    CREATE TRIGGER break_commit AFTER UPDATE ON workspaces BEGIN INSERT INTO broken VALUES ('none'); END;
  `);
  assert.throws(() => service.select({ key, resourceId: null }), /FOREIGN KEY/);
  assert.deepEqual(changes(), []);
  assert.equal(store.getRevision(key), 0);

  db.exec('DROP TRIGGER break_commit');
  service.select({ key, resourceId: null });
  assert.deepEqual(changes(), ['selection']);
});
