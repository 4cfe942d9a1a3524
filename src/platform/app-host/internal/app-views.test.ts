/*
 * Checks which views AppViews keeps open, which of them may call the platform, and how each one
 * ends. The real class runs against a catalog built over the `apps` map and against TestSandboxes,
 * and the owners whose streams it closes are collected in `closedOwners`. All of this is rebuilt
 * before each test. A test changes `apps` midway to move an app on, which works because AppViews
 * asks the catalog again whenever it checks that a view is live.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { AppSummary } from '../../../shared/platform-contracts/apps.ts';
import { EntryError } from '../../registry/index.ts';
import { testPackage } from '../testing.ts';
import { AppViews } from './app-views.ts';
import { TestSandboxes } from './testing-sandboxes.ts';

const BOUNDS = { x: 0, y: 0, width: 10, height: 10 };

let apps: Map<string, Pick<AppSummary, 'revision' | 'state' | 'views'>>;
let sandboxes: TestSandboxes;
let closedOwners: number[];
let views: AppViews;

beforeEach(() => {
  apps = new Map([
    ['notes', { revision: '1', state: 'ready', views: [{ name: 'main', runtime: 'sandbox' }] }],
    ['profile', { revision: '1', state: 'ready', views: [{ name: 'main', runtime: 'trusted-ui' }] }],
  ]);
  // The runtime of a view comes from the entry in `apps`, so the snapshot here can have no views.
  // AppViews takes only the page and the scope from this object.
  const profile = {
    snapshot: testPackage({ id: 'profile', views: [] }),
    trustedViews: { main: 'profile.main' },
    platformScope: ['a.b'],
    icon: 'user',
  };
  const catalog = {
    get(id: string) {
      const app = apps.get(id);
      if (!app) throw new EntryError('not_found');
      return { id, name: id, source: 'imported' as const, desiredState: 'enabled' as const, error: null, ...app };
    },
    // Null for a deleted app differs from the revision of any open view, so the liveness check
    // ends before it reaches `get`, which would throw.
    installedRevision: (id: string) => apps.get(id)?.revision ?? null,
    trusted: (id: string, revision: string) => (id === 'profile' && revision === '1' ? profile : undefined),
    documentClosed() {},
  };
  sandboxes = new TestSandboxes();
  closedOwners = [];
  views = new AppViews(catalog, sandboxes, (owner) => closedOwners.push(owner));
});

/** As while the app updates or stops. */
function leaveReady(appId: string): void {
  // The revision stays as it was, so an open view passes the revision check and fails on the state
  // alone.
  apps.set(appId, { ...apps.get(appId)!, state: 'stopping', views: [] });
}

test('a view of an installed app runs in a sandbox, is placed there and closes there', async () => {
  const { viewId, ...descriptor } = await views.open('notes', 'main');
  assert.deepEqual(descriptor, { appId: 'notes', revision: '1', view: 'main', runtime: 'sandbox', module: null });
  // The id handed out is the one the sandbox gave. It replaces the random id that the view had
  // while it was opening.
  assert.deepEqual([...sandboxes.views], [[viewId, 'notes']]);
  views.layout(viewId, BOUNDS, true);
  assert.deepEqual(sandboxes.layouts, [[viewId, BOUNDS, true]]);
  assert.equal(views.context(viewId), null, 'it has its own way to the program');

  await views.close(viewId);
  await views.close(viewId);
  assert.equal(sandboxes.views.size, 0);
  assert.throws(() => views.layout(viewId, BOUNDS, true), { code: 'not_found' });
});

test('a page of the user interface calls for a view of the program as long as the view and its app live', async () => {
  const first = await views.open('profile', 'main');
  const second = await views.open('profile', 'main');
  assert.deepEqual([first.runtime, first.module], ['trusted-ui', 'profile.main']);
  const context = views.context(first.viewId)!;
  // `isLive` is a new function for each view, so it is taken out before the comparison and called
  // later.
  const { isLive, ...caller } = context.caller as Extract<typeof context.caller, { kind: 'app-view' }>;
  assert.deepEqual(caller, {
    kind: 'app-view',
    appId: 'profile',
    definitionRevision: '1',
    platformScope: ['a.b'],
  });
  assert.deepEqual([context.owner, views.context(second.viewId)?.owner], [-1, -2]);
  views.layout(first.viewId, BOUNDS, true);
  assert.deepEqual(sandboxes.layouts, [], 'the page places it itself');

  await views.close(first.viewId);
  assert.deepEqual([closedOwners, context.signal.aborted, isLive()], [[-1], true, false]);
  assert.equal(views.context(first.viewId), null);
  assert(views.context(second.viewId));
  leaveReady('profile');
  // The view is still held at this point, and only its context is refused. Its streams end when
  // `closeApp` runs.
  assert.equal(views.context(second.viewId), null);
  await views.closeApp('profile');
  assert.deepEqual(closedOwners, [-1, -2]);
});

test('nothing opens for an app that is not ready, nor a view that it has not', async () => {
  await assert.rejects(views.open('none', 'main'), { code: 'not_found' });
  await assert.rejects(views.open('notes', 'other'), { code: 'unavailable' });
  leaveReady('notes');
  await assert.rejects(views.open('notes', 'main'), { code: 'unavailable' });
});

const interruptions: { name: string; interrupt: () => unknown }[] = [
  { name: 'its app stops', interrupt: () => leaveReady('notes') },
  { name: 'its app is updated', interrupt: () => (apps.get('notes')!.revision = '2') },
  { name: 'its app is deleted', interrupt: () => apps.delete('notes') },
  { name: 'the views of its app are closed', interrupt: () => views.closeApp('notes') },
  { name: 'the document is gone', interrupt: () => views.documentClosed() },
];

for (const { name, interrupt } of interruptions) {
  test(`a view that opens while ${name} does not stay`, async () => {
    // Not awaited, so that the view is already held but its sandbox has not yet answered when the
    // interruption comes.
    const opening = views.open('notes', 'main');
    await interrupt();
    await assert.rejects(opening, { code: 'unavailable' });
    assert.equal(sandboxes.views.size, 0);
  });
}
