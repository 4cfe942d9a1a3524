/*
 * Takes the example from the guides through the life of an app: written to the virtual disk,
 * loaded, run on a feed from a local server, shown, updated and removed. The requests are made in
 * the page of the running app, some as the owner's screens and some as the chat, and a refusal
 * fails the test at once. Changes carry the revision or version that was read before them, so the
 * steps build on each other and cannot be reordered.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

const EXAMPLE = join(import.meta.dirname, '../guides/examples/headlines');
const ID = 'headlines';
const FOLDER = `/apps/${ID}`;
const FEED = `<rss version="2.0"><channel><title>News</title><link>https://example.com</link>
  <item><title>Snow in the south</title><link>https://example.com/snow</link></item></channel></rss>`;

/**
 * Gives the same feed for every path, whatever the script asks for.
 */
const server = createServer((_request, response) => response.setHeader('content-type', 'text/xml').end(FEED));
let app: App;
let ui: DrivenPage;

before(async () => {
  // The port is known only once the server listens, and the app gets it through its environment at
  // the start.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const env = {
    LOCAL_WEB: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    NODE_OPTIONS: `--import=${join(import.meta.dirname, 'local-web.ts')}`,
  };
  app = await startApp({ mode: 'demo', env });
  ui = await app.view('http://localhost:');
});
after(async () => {
  // If the start failed, `app` was never assigned, and the server must still be closed.
  await app?.stop();
  server.close();
});

// biome-ignore lint/suspicious/noExplicitAny: each caller knows its entry
type Result = any;

/** Calls an entry as the owner's own screens do, or as the chat. */
async function call(name: string, args: object, client: 'platform' | 'chat' = 'platform'): Promise<Result> {
  // The arguments are pasted in as JSON, which is valid script: the page runs for example
  // `cap.app('chat').call('fs.stat', {"path":"/apps/headlines"})`.
  const caller = client === 'chat' ? `cap.app('chat')` : client;
  const reply = await ui.evaluate<Result>(`${caller}.call('${name}', ${JSON.stringify(args)})`);
  assert.ok(reply.ok, `${name}: ${JSON.stringify(reply)}`);
  return reply.result;
}

/** Lets the app do with one resource all that it asks for. */
async function allow(appId: string, connectionId: string): Promise<void> {
  // A watch used for a single reading: the promise settles with the first value and ignores later
  // ones. The version in it goes back with the change.
  const state = `new Promise((resolve) => platform.watch('access.state', {}, resolve, resolve))`;
  const { policyVersion: expectedVersion } = await ui.evaluate<Result>(state);
  const requestKey = crypto.randomUUID();
  await call('access.setLevel', { appId, connectionId, level: 'allow', expectedVersion, requestKey });
}

async function write(key: string, content: string): Promise<void> {
  const path = `${FOLDER}/${key}`;
  const { entry } = await call('fs.stat', { path }, 'chat');
  // Null stands for a file that does not exist yet. When collect.js is written a second time, its
  // present revision is sent instead.
  const expectedRevision = entry?.revision ?? null;
  await call('fs.write', { path, content, expectedRevision, requestKey: crypto.randomUUID() }, 'chat');
}

/**
 * Names the folder together with its revision, so it has to be called after the last write, not
 * before.
 */
async function sourceNow(): Promise<{ path: string; expectedRevision: string }> {
  const { entry } = await call('fs.stat', { path: FOLDER }, 'chat');
  return { path: FOLDER, expectedRevision: entry.revision };
}

const scheduled = async () => (await call('scheduleAdmin.list', { appId: ID })).schedules[0];

/** What the script returned, or how the run ended without that. */
function resultOf(runId: string): Promise<object> {
  // Waits through the three states of a run that is still under way. A run that ends without a
  // result yields its state and error, which then show up in the failed comparison.
  return ui.evaluate(`new Promise((resolve) => {
    platform.watch('scriptRuns.watch', { appId: '${ID}', runId: '${runId}' }, ({ state, result, error }) => {
      if (!['queued', 'running', 'finishing'].includes(state)) resolve(result ?? { state, error });
    }, resolve);
  })`);
}

test('the example of the guides is installed, collects, shows what it has, is updated and removed', async () => {
  // The chat writes the files, so it needs the disk before the first of them; the app itself gets
  // the web only after it is loaded.
  await allow('chat', 'fs:mount:apps');
  await call('fs.mkdir', { path: FOLDER, requestKey: crypto.randomUUID() }, 'chat');
  for (const key of readdirSync(EXAMPLE)) await write(key, readFileSync(join(EXAMPLE, key), 'utf8'));
  await call('apps.load', await sourceNow(), 'chat');
  await allow(ID, 'web:public');

  await ui.evaluate(`void location.replace('/apps/${ID}/main')`);
  const view = await app.view('zivra-app://');
  await view.waitFor('document.querySelector("button")');
  // Nothing is collected yet, so the item found later must come from the run.
  assert.equal(await view.evaluate('document.querySelectorAll("li").length'), 0);

  const { id, name, enabled, version: expectedVersion } = await scheduled();
  // The schedule arrives switched off, and a run by hand works all the same.
  assert.deepEqual([name, enabled], ['every-morning', false]);
  const { runId } = await call('scheduleAdmin.runNow', { id, expectedVersion, requestKey: crypto.randomUUID() });
  // The run must be over before the view is refreshed, or the list could be read too early.
  assert.deepEqual(await resultOf(runId), { saved: true });
  await view.click('button', 'Refresh');
  assert.match(await view.waitFor('document.querySelector("li")?.innerText'), /^\d{4}-\d\d-\d\d: Snow in the south$/);

  await view.evaluate('getSelection().selectAllChildren(document.querySelector("li"))');
  const press = { type: 'mousePressed', button: 'right', clickCount: 1, x: 60, y: 60 } as const;
  await view.send('Input.dispatchMouseEvent', press);
  // The right click goes to the app's view, but its menu is looked for in a window of its own.
  await (await app.window()).click('.menu-item span', 'Copy');

  // Switched on only to show that the update switches it off again.
  assert.ok((await call('scheduleAdmin.setEnabled', { id, expectedVersion, enabled: true })).enabled);
  await write('collect.js', 'export default () => ({ saved: false });');
  const source = await sourceNow();
  // The same `source` goes to the preview and the update, and the installed revision from the
  // preview ties the update to the version it was compared with.
  const { installedRevision: expectedInstalledRevision } = await call('apps.preview', source, 'chat');
  await call('apps.update', { appId: ID, ...source, expectedInstalledRevision }, 'chat');
  const updated = await scheduled();
  assert.deepEqual([updated.enabled, updated.available], [false, true]);
  // The page opens the new version by itself, and the records are still there.
  const reopened = await app.view('zivra-app://');
  await reopened.waitFor('document.querySelector("li")');

  await call('app.remove', { appId: ID });
  const { apps } = await call('app.list', {});
  assert.ok(!apps.some((it: Result) => it.id === ID));
});
