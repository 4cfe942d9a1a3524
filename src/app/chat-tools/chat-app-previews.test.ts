/*
 * Runs ChatAppPreviews with a workspace service, source reviews and test sandboxes, and checks
 * that a tab, its review and its running view end together. A review is opened as a view, attached
 * to the workspace of a chat, and taken down from whichever side ends first. The results are read
 * back through the workspace snapshot, the page contents and the count of views in the sandboxes.
 * Everything is built anew before each test, so a changed access level or a leftover review does
 * not reach the next one.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { install as installWorkspace, type WorkspaceService } from '../../capabilities/workspace/index.ts';
import { WORKSPACE_SCHEMA } from '../../capabilities/workspace/schema.ts';
import { MemoryTabs } from '../../capabilities/workspace/testing.ts';
import type { AccessService } from '../../platform/access/index.ts';
import { createTestAccess } from '../../platform/access/testing.ts';
import { AppSourceReviews } from '../../platform/app-host/index.ts';
import { TestSandboxes } from '../../platform/app-host/internal/testing-sandboxes.ts';
import { testPackage } from '../../platform/app-host/testing.ts';
import { createTestContext } from '../../platform/context/testing.ts';
import type { RunResource, ToolContext } from '../../platform/tool-base/index.ts';
import type { AppSourceReview } from '../../shared/sdk/index.ts';
import { ACCESS_REGISTRATION } from '../access-registration.ts';
import { ChatAppPreviews } from './chat-app-previews.ts';
import { jsonResult } from './json-result.ts';
import { withPreviews } from './open-preview-tool.ts';

const KEY = 'chat/one';
const HELLO = testPackage({
  id: 'hello',
  name: 'Hello',
  views: [
    { name: 'main', entry: 'view.js' },
    { name: 'more', entry: 'view.js' },
  ],
});

let access: AccessService;
let workspace: WorkspaceService;
let sandboxes: TestSandboxes;
let sources: AppSourceReviews;
let previews: ChatAppPreviews;

beforeEach(() => {
  const created = createTestAccess(ACCESS_REGISTRATION);
  const db = created.db.exec(WORKSPACE_SCHEMA);
  ({ access } = created);
  const deps = { tabs: new MemoryTabs(() => {}) };
  workspace = installWorkspace(createTestContext('workspace', { db: () => db }), deps).service;
  sandboxes = new TestSandboxes();
  // A preview has to run without its app being installed, so an attempt to install fails the test.
  const catalog = { checkImport() {}, installedRevision: () => null, installSnapshot: async () => assert.fail() };
  sources = new AppSourceReviews(catalog, sandboxes, access);
  previews = new ChatAppPreviews({ sources, workspace, sandbox: sandboxes, access });
});

/**
 * The same revision gives the same review again. The tests rely on that when they compare the
 * token or the expiry of one call with those of another.
 */
const review = (): AppSourceReview => sources.review(HELLO, '/apps/hello', 'r1', 'chat');
/** The previews that the chat's workspace lists. */
const listed = (key = KEY) => workspace.snapshot(key).resources.map(({ preview }) => preview?.view);

test('an app runs beside the chat that asked for it, once for each', async () => {
  const { token } = review();
  const first = await previews.open(KEY, review(), 'main');
  assert.deepEqual([first.kind, first.title, first.preview?.token], ['app-preview', 'Preview: Hello', token]);
  // Opening the same view of the same review again gives the resource that is already there, so
  // three calls leave two views, one for each chat.
  assert.equal((await previews.open(KEY, review(), 'main')).id, first.id);
  const elsewhere = await previews.open('chat/two', review(), 'main');
  assert.equal(sandboxes.views.size, 2);
  assert.equal(workspace.snapshot(KEY).panel.selectedResourceId, first.id);
  assert.equal(previews.contents(KEY, first.id)?.page, sandboxes.contents(first.preview!.viewId));
  // A resource id works only together with the key of its own chat, in either direction.
  assert.equal(previews.contents(KEY, elsewhere.id), undefined);
  assert.equal(previews.contents('chat/two', first.id), undefined);
});

const ends: { name: string; end: (token: string, id: string) => unknown }[] = [
  { name: 'another view takes its place', end: (_, id) => openMore(id) },
  { name: 'its review is discarded', end: (token) => sources.discard(token) },
  { name: 'the user closes its tab', end: (_, id) => workspace.closeResource(KEY, id) },
  { name: 'the app ends by itself', end: () => sandboxes.closeViews() },
  {
    name: 'the chat may no longer read the source',
    // The level change does not name the preview. It makes ChatAppPreviews look again at what it
    // holds and close what the chat may no longer read or show.
    end: () => access.setLevel('chat', 'fs:mount:apps', 'fs.read', 'off'),
  },
  { name: 'the chat may no longer show it', end: () => access.setLevel('chat', 'zivra:app', 'zivra.workspace', 'off') },
  { name: 'the program ends', end: () => previews.close() },
];

async function openMore(id: string): Promise<void> {
  const more = await previews.open(KEY, review(), 'more');
  // Both views belong to one review, and #endOlder skips previews with the same token, so it is
  // not what removes the first.
  assert.deepEqual(listed(), ['more']);
  assert.notEqual(more.id, id);
  // The shared test expects an empty workspace afterwards, so the replacement has to go too.
  workspace.closeResource(KEY, more.id);
}

for (const { name, end } of ends) {
  test(`a preview goes with its tab when ${name}`, async () => {
    const { id, preview } = await previews.open(KEY, review(), 'main');
    await end(preview!.token, id);
    assert.equal(previews.contents(KEY, id), undefined);
    assert.deepEqual(listed(), []);
    // Closing a tab stops its view through a promise that nobody waits for, so the event loop gets
    // a turn before the views are counted.
    await turn();
    assert.equal(sandboxes.views.size, 0);
  });
}

test('an agent can try as many states of its source as it likes, and the chat shows the last', async () => {
  const ofRevision = (revision: string) => sources.review(HELLO, '/apps/hello', revision, 'chat');
  const elsewhere = await previews.open('chat/two', ofRevision('r0'), 'main');
  for (let number = 0; number < 12; number++) await previews.open(KEY, ofRevision(`r${number}`), 'main');
  assert.deepEqual(listed(), ['main']);
  assert.ok(previews.contents('chat/two', elsewhere.id), 'another chat still shows what it asked for');
  // Left are r0, which the other chat still shows, and r11. When r1 replaced r0 in this chat, the
  // review of r0 stayed because of the other chat; r1 to r10 were each discarded when the next one
  // opened.
  assert.equal(sources.list().reviews.length, 2);
});

test('a preview ends with its review after five minutes', async (t) => {
  // Comes before the review is made, so that its expiry is set and reached on the mocked clock.
  // The two ticks add up to 300,000 ms.
  t.mock.timers.enable({ apis: ['Date', 'setTimeout'] });
  await previews.open(KEY, review(), 'main');
  t.mock.timers.tick(299_999);
  assert.deepEqual(listed(), ['main']);
  t.mock.timers.tick(1);
  assert.deepEqual(listed(), []);
});

test('a preview that cannot be shown, or no longer may be, does not stay open', async () => {
  // A valid workspace key, but not one of a chat, so it is refused before a view is opened.
  await assert.rejects(previews.open('diary/one', review(), 'main'), { code: 'unauthorized' });
  const cancelled = new AbortController();
  const opening = previews.open(KEY, review(), 'main', cancelled.signal);
  // By now open has passed its first check and waits for the view. The check after that wait sees
  // the abort, and the view is stopped before the error goes on.
  cancelled.abort();
  await assert.rejects(opening, { name: 'AbortError' });
  const refused = previews.open(KEY, review(), 'main');
  // Access is lost during the same wait. The call after this one starts without access and is
  // refused at the first check.
  access.setLevel('chat', 'fs:mount:apps', 'fs.read', 'off');
  await assert.rejects(refused, { code: 'unauthorized' });
  await assert.rejects(previews.open(KEY, review(), 'main'), { code: 'unauthorized' });
  assert.equal(sandboxes.views.size, 0);
  // Without access the next call would never get as far as the workspace.
  access.setLevel('chat', 'fs:mount:apps', 'fs.read', 'allow');
  const full = new Error('the disk is full');
  // Fails when the view is already open, so open has to stop it and pass on the same error.
  mock.method(workspace, 'attachAppPreview', () => {
    throw full;
  });
  await assert.rejects(previews.open(KEY, review(), 'main'), full);
  assert.equal(sandboxes.views.size, 0);
  assert.deepEqual(listed(), []);
});

test('the agent opens a preview in its own chat, and takes the page of that chat for it', async () => {
  const asked: unknown[] = [];
  const claimed: RunResource[] = [];
  const reviewTool = {
    name: 'apps_preview',
    label: '',
    description: '',
    parameters: {},
    async execute(callId: string, args: unknown) {
      asked.push([callId, args]);
      return jsonResult(review());
    },
  };
  const tools = withPreviews(new Map([['apps_preview', { actions: [], tool: reviewTool }]]), { current: previews });
  const { tool } = tools.get('apps_open_preview')!;
  const source = { path: '/apps/hello', expectedRevision: 'r1' };
  const call = (context: ToolContext) =>
    tool.execute('call', { ...source, view: 'main' }, () => {}, context, undefined, { abortSignal: undefined });
  const run = { appId: 'chat', phoneChat: { runId: 'run', workspaceKey: KEY } };

  await assert.rejects(call({ ...run, appId: 'notes' }), { message: 'App preview is unavailable in this run.' });
  // The right app and chat, but no claimResource, so the run cannot take the page for itself.
  await assert.rejects(call(run), { message: 'This run cannot claim the Chat preview.' });
  const { content } = await call({ ...run, claimResource: (resource) => void claimed.push(resource) });
  const [shown] = workspace.snapshot(KEY).resources;
  assert.deepEqual(JSON.parse((content[0] as { text: string }).text), {
    resourceId: shown?.id,
    title: 'Preview: Hello',
    expiresAt: review().expiresAt,
  });
  // The review tool ran once, so both refused calls ended before it, and it was given the
  // arguments without the view.
  assert.deepEqual([asked, claimed], [[['call', source]], [{ key: 'chat-browser:chat/one' }]]);
});
