/*
 * Runs the virtual disk and its app entries through a real dispatcher and access service, while
 * the catalog of apps and the source reviews are fakes that each test puts into the Late holder.
 * The tests follow a folder from its files to a reviewed, installed or updated app, and check
 * revisions, rights and error texts on the way. The last test needs no disk: it sends page events
 * through a memory shell and counts how often the source views are closed.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { FILESYSTEM_CONNECTIONS, FILESYSTEM_CONNECTOR } from '../../capabilities/filesystem/index.ts';
import { createTestAccess } from '../../platform/access/testing.ts';
import { createTestContext } from '../../platform/context/testing.ts';
import { clearAllTables } from '../../platform/db/index.ts';
import { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import { createTestDisk } from '../../platform/vfs/testing.ts';
import type { Late } from '../../shared/late.ts';
import type { AppSourceReview, CapEntries, LoadedApp } from '../../shared/sdk/index.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { closeSourceViewsWithDocument, installSourceApps, type SourceApps } from './source-apps.ts';

const REVIEW: AppSourceReview = {
  token: 't',
  path: '/apps/hello',
  sourceRevision: 's',
  installedRevision: null,
  expiresAt: 0,
  id: 'hello',
  name: 'Hello',
  revision: 'r',
  byteLength: 1,
  actions: [],
  views: [],
  schedules: [],
};
const APP: LoadedApp = {
  id: 'hello',
  name: 'Hello',
  revision: 'r',
  source: 'imported',
  desiredState: 'enabled',
  state: 'ready',
  error: null,
  views: [],
};

/** The installed disk with the app in /apps/hello that `apps.describe` gives to begin with. */
async function start() {
  const { access } = createTestAccess({
    connectors: [FILESYSTEM_CONNECTOR],
    connections: FILESYSTEM_CONNECTIONS,
    apps: [{ id: 'notes', name: 'Notes', description: '', connectors: ['fs'] }],
  });
  // The tests start from a fully allowed mount, and the one about rights then switches off single
  // actions.
  access.setConnectionLevel('notes', 'fs:mount:apps', 'allow');
  const { db } = createTestDisk();
  const ctx = createTestContext('filesystem', { db: () => db });
  // Left empty on purpose: each test sets apps.current itself if it needs the catalog.
  const apps: Late<SourceApps> = {};
  const filesystem = installSourceApps(ctx, access, apps);
  const { service } = filesystem;
  // A call that would ask or warn the user fails the test, so an allowed action must pass without
  // either.
  const dispatcher = new DesktopDispatcher({ ...ctx.entries, access, confirm: assert.fail, warn: assert.fail });
  const call = (name: string, args: Record<string, unknown> = {}) =>
    dispatcher.call({ bridge: 'cap', name, args, appId: 'notes' });
  // The starter files come from the entry itself, so the tests also show that what it hands out
  // makes a valid app.
  const described = await call('apps.describe');
  assert(described.ok);
  service.mkdir('test', { path: '/apps/hello', parents: true, requestKey: randomUUID() });
  for (const { key, content } of (described.result as CapEntries['apps.describe']['result']).starter) {
    service.write('test', { path: `/apps/hello/${key}`, content, expectedRevision: null, requestKey: randomUUID() });
  }
  // Taken after the last file is written, so it stands for the complete folder.
  return { ...filesystem, access, apps, db, call, revision: service.stat('/apps/hello')!.revision };
}

test('an app has source reviewed, installed and updated at exactly one revision', async () => {
  const { apps, call, readSource, revision } = await start();
  // The doubled and the trailing slash must not matter: the review below is expected to get
  // '/apps/hello'.
  const source = { path: '/apps//hello/', expectedRevision: revision };
  const update = { ...source, appId: 'hello', expectedInstalledRevision: 'r' };
  // The holder is still empty, so the call is refused instead of failing on a missing catalog.
  assert.deepEqual(await call('apps.load', source), { ok: false, code: 'unavailable' });

  const taken: unknown[][] = [];
  // Every fake records into the same list, which lets the test check the order of calls across
  // reviews and catalog as well as their arguments.
  const take = <Result>(result: Result) => {
    return (...args: unknown[]) => {
      taken.push(args);
      return result;
    };
  };
  apps.current = {
    sources: { review: take(REVIEW), settle: take(Promise.resolve()) },
    catalog: { installSnapshot: take(Promise.resolve(APP)), updateSnapshot: take(Promise.resolve(APP)) },
  };
  assert.deepEqual(await call('apps.preview', source), { ok: true, result: REVIEW });
  assert.deepEqual(await call('apps.load', source), { ok: true, result: APP });
  assert.deepEqual(await call('apps.update', update), { ok: true, result: APP });
  const { snapshot } = readSource('/apps/hello');
  const loadedBy = 'notes';
  const updated = ['hello', snapshot, { expectedRevision: 'r', loadedBy }];
  // The expected calls are an install, a settle, an update and a settle. Each settle gets 'r', the
  // revision of the app that the catalog returned.
  const installed = [[snapshot, { loadedBy }], ['r'], updated, ['r']]; // and no review of it is left
  assert.deepEqual(taken, [[snapshot, '/apps/hello', revision, 'notes'], ...installed]);

  // The folder itself has not changed, but a caller that names another revision than the current
  // one must read it again first.
  assert.deepEqual(await call('apps.load', { ...source, expectedRevision: 'old' }), {
    ok: false,
    code: 'invalid_args',
    message: 'Source changed. Read its current directory revision.',
  });
});

test('whoever writes an app hears where its fault lies; the user reads only that there is one', async () => {
  const { apps, call, readSource, service } = await start();
  // A broken package has to be refused before any of these is reached.
  apps.current = {
    sources: { review: assert.fail, settle: assert.fail },
    catalog: { installSnapshot: assert.fail, updateSnapshot: assert.fail },
  };
  // Valid JSON with an id but no name, which makes the definition invalid and names the missing
  // field in the detail.
  const content = JSON.stringify({ id: 'hello', formatVersion: 2 });
  service.write('test', {
    ...{ path: '/apps/hello/manifest.json', content, requestKey: randomUUID() },
    expectedRevision: service.stat('/apps/hello/manifest.json')!.revision,
  });
  // Read again after the write, because the calls below have to name the folder's current
  // revision.
  const source = { path: '/apps/hello', expectedRevision: service.stat('/apps/hello')!.revision };
  const update = { ...source, appId: 'hello', expectedInstalledRevision: 'r' };
  for (const [name, args] of Object.entries({ 'apps.preview': source, 'apps.load': source, 'apps.update': update })) {
    const answer = await call(name, args);
    // A call that succeeds yields an empty string here, which does not match, so it fails the test
    // too.
    assert.match(!answer.ok ? answer.message! : '', /^Invalid app definition\. must have required properties name, /);
  }
  // The host's own way to the source leaves the error as it is, so userMessage carries no detail.
  assert.throws(() => readSource('/apps/hello'), { userMessage: 'Invalid app definition.' });
});

test('source is reviewed by the right to read its mount, and installed by the right to load apps from it', async () => {
  const { access, apps, call, revision } = await start();
  apps.current = {
    sources: { review: () => REVIEW, settle: async () => {} },
    catalog: { installSnapshot: async () => APP, updateSnapshot: async () => APP },
  };
  const source = { path: '/apps/hello', expectedRevision: revision };
  // With reading off, the preview is refused while loading still works: the two rights do not
  // imply each other.
  access.setLevel('notes', 'fs:mount:apps', 'fs.read', 'off');
  assert.deepEqual(await call('apps.preview', source), { ok: false, code: 'unauthorized' });
  assert.equal((await call('apps.load', source)).ok, true);
  access.setLevel('notes', 'fs:mount:apps', 'fs.loadApp', 'off');
  assert.deepEqual(await call('apps.load', source), { ok: false, code: 'unauthorized' });
  // Describing the format needs neither of the two rights, but it does need an app that is
  // enabled, as the last step shows.
  assert.equal((await call('apps.describe')).ok, true);
  access.disableApp('notes');
  assert.deepEqual(await call('apps.describe'), { ok: false, code: 'unauthorized' });
});

test('the source of a folder is read as it is now or at the given revision', async () => {
  const { readSource, revision } = await start();
  // What is left beside the snapshot is the path, without its trailing slash, and the revision.
  const { snapshot, ...place } = readSource('/apps/hello/');
  assert.deepEqual(place, { path: '/apps/hello', revision });
  assert.equal(snapshot.definition.id, 'hello-app');
  // The manifest is in the folder too, but it is not listed among the keys of the package.
  assert.deepEqual(snapshot.keys(), ['view.js']);
  assert.deepEqual(readSource('/apps/hello', revision), { snapshot, ...place });
  // Without a revision, stat finds nothing and readSource refuses by itself. With one, that check
  // passes and the refusal comes from reading the tree; callers see the same code.
  assert.throws(() => readSource('/apps/none'), { code: 'not_found' });
  assert.throws(() => readSource('/apps/none', revision), { code: 'not_found' });
  // The first path is the mount itself and the second is a file, so neither is a folder that can
  // hold one app.
  for (const path of ['/apps', '/apps/hello/manifest.json']) {
    assert.throws(() => readSource(path), { userMessage: 'Select an app directory within a mount.' });
  }
});

test('a disk whose data was deleted gets its mounts and guides again', async () => {
  const { db, seed, service } = await start();
  clearAllTables(db);
  // Mounts have to come before the content, because the guides and skills are written into them.
  seed();
  assert.deepEqual(
    service.mounts().map(({ path }) => path),
    ['/apps', '/references', '/skills'],
  );
  assert(service.stat('/references/developers/README.md'));
  // Seeding restores only what the program supplies, so the folder written by the test stays gone.
  assert.equal(service.stat('/apps/hello'), null);
});

test('source views end with the document that shows them, not with a move within it', async () => {
  const shell = createMemoryShell();
  const { page } = shell.createView({});
  let closed = 0;
  const views = {
    // It counts first and then rejects, so the test also covers that a failed close is swallowed
    // rather than left as an unhandled rejection.
    async documentClosed() {
      closed += 1;
      throw new Error('gone');
    },
  };
  const apps: Late<{ views: typeof views }> = {};
  closeSourceViewsWithDocument(page, apps);
  const { events } = shell.page(page);
  // The difference can be taken at once, because an async function runs synchronously up to its
  // first await and the count goes up before that.
  const heard = (happens: () => void) => {
    const before = closed;
    happens();
    return closed - before;
  };
  const url = 'https://a.example/';
  assert.equal(
    heard(() => events.emit('navigationStarted', { url, isMainFrame: true })),
    0,
    'there are no apps yet',
  );
  apps.current = { views };
  assert.equal(
    heard(() => events.emit('navigatedWithinDocument', { url, isMainFrame: true })),
    0,
  );
  // A frame inside the page that navigates leaves the document around it in place.
  assert.equal(
    heard(() => events.emit('navigationStarted', { url, isMainFrame: false })),
    0,
  );
  assert.equal(
    heard(() => events.emit('navigationStarted', { url, isMainFrame: true })),
    1,
  );
  assert.equal(
    heard(() => events.emit('rendererGone', { reason: 'crashed', exitCode: 1 })),
    1,
  );
  // Closing the page counts once, by way of its 'destroyed' event.
  assert.equal(
    heard(() => page.close()),
    1,
  );
});
