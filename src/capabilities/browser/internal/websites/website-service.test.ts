import assert from 'node:assert/strict';
import { after, afterEach, before, beforeEach, test } from 'node:test';
import type { AccessService } from '../../../../platform/access/index.ts';
import type { EntryCaller } from '../../../../platform/registry/index.ts';
import type { WebsiteRecipe } from '../../../../shared/sdk/index.ts';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import type { TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import type { Page } from '../../../../shell/types.ts';
import { BROWSER_CONNECTION } from '../../connector.ts';
import { TabManager } from '../tab-manager.ts';
import { appCaller, createBrowserAccess, startTestTabs } from '../testing-tabs.ts';
import { WebsiteBrowser } from './website-service.ts';

const PAGES: Record<string, string> = {
  '/list?page=1': '<ul><li>1<li>2<li>3</ul><a class=next href="?page=2">next</a>',
  '/list?page=2': '<ul><li>4<li>5<li>6</ul><a class=next href="?page=1">next</a>',
  '/list?page=away': '<ul><li>1</ul><a class=next href="https://elsewhere.example/">next</a>',
  // Shows an advertisement, opens windows, and goes on by itself while it still loads.
  '/list?page=restless': `<iframe src="OTHER/ad"></iframe><img src="/never">
    <script>open('/popup'); open('OTHER/popup', '', 'popup'); location.href = '/list?page=late'</script>`,
  '/list?page=late': `<script>setTimeout(() => document.write('<ul><li>late</ul>'), 300)</script>`,
  '/list?page=shop': `<a href="/list?page=offers">offers</a>`,
  '/list?page=offers': `<button type=button onclick="setTimeout(() => box.hidden = false, 200)">all</button>
    <dialog open hidden id=box><ul><li>offer</ul></dialog>`,
  '/list?page=leaves': `<script>setTimeout(() => (location.href = 'OTHER/'), 100)</script>`,
  '/list?page=hangs': '<script>onload = () => setTimeout(() => { for (;;); })</script>',
  '/list?page=waits': '<p>one moment</p>',
};

let engine: TestPages;
let tabs: TabManager;
let site: string;
let other: string;
let access: AccessService;
let websites: WebsiteBrowser;

before(async () => {
  ({ engine, tabs } = await startTestTabs(({ url = '' }, response) => {
    if (url === '/never') return;
    if (url === '/list?page=redirects') response.writeHead(302, { location: other }).end();
    else if (url === '/list?page=download') response.writeHead(204).end();
    else {
      response.writeHead(200, { 'content-type': 'text/html' });
      response.end(PAGES[url]?.replaceAll('OTHER', other));
    }
  }));
  site = engine.site;
  other = site.replace('127.0.0.1', 'localhost');
});
after(() => engine.close());
beforeEach(() => {
  access = createBrowserAccess();
  websites = new WebsiteBrowser(tabs, access);
});
afterEach(() => assert.deepEqual(tabs.getAllTabs(), [], 'every tab is closed again'));

function request(page: string, change: Partial<WebsiteRecipe> = {}) {
  const recipe: WebsiteRecipe = {
    version: 1,
    name: 'list',
    description: 'A list.',
    origin: site,
    urlTemplate: `${site}/list?page={page}`,
    inputs: ['page'],
    ready: 'ul',
    rows: 'li',
    fields: [{ name: 'text', read: 'text', required: true }],
    next: '.next',
    limit: 100,
    maxPages: 10,
    ...change,
  };
  return { recipe, inputs: { page } };
}

const lists: { name: string; page: string; change?: Partial<WebsiteRecipe>; rows: string[]; ends: object }[] = [
  {
    name: 'a list until its pages repeat',
    page: '1',
    rows: [],
    ends: { state: 'source_changed', issues: ['pagination_loop'], pages: 2 },
  },
  {
    name: 'as many rows as wanted',
    page: '1',
    change: { limit: 5 },
    rows: ['1', '2', '3', '4', '5'],
    ends: { state: 'incomplete', issues: ['limit_reached'], pages: 2 },
  },
  {
    name: 'as many pages as wanted',
    page: '1',
    change: { maxPages: 1 },
    rows: ['1', '2', '3'],
    ends: { state: 'incomplete', issues: ['limit_reached'], pages: 1 },
  },
  {
    name: 'a restless page that fills late, without opening its windows',
    page: 'restless',
    rows: ['late'],
    ends: { state: 'ok', complete: true, pages: 1, issues: [] },
  },
];
for (const { name, page, change, rows, ends } of lists) {
  test(`a recipe reads ${name}`, async () => {
    const result = await websites.extract(request(page, change), appCaller());
    assert.deepEqual(
      result.rows.map((row) => row.text),
      rows,
    );
    assert.deepEqual({ ...result, ...ends }, result);
  });
}

test('a workflow clicks from page to page before it reads', async () => {
  const steps = [
    { action: 'click' as const, selector: 'a', ready: 'button' },
    { action: 'click' as const, selector: 'button', ready: 'dialog' },
  ];
  const result = await websites.workflow({ ...request('shop'), steps }, appCaller());
  assert.deepEqual([result.state, result.rows], ['ok', [{ text: 'offer' }]]);
  assert.equal(result.sourceUrl, `${site}/list?page=offers`);

  const [first] = steps;
  const failed = await websites.workflow({ ...request('1'), steps: [{ ...first!, selector: 'li' }] }, appCaller());
  assert.deepEqual([failed.state, failed.issues, failed.pages], ['source_changed', ['ambiguous_click'], 0]);
  const none = { ...request('1'), steps: [] };
  await assert.rejects(websites.workflow(none, appCaller()), { userMessage: 'Invalid website workflow.' });
});

test('an inspection sees the page as a desktop browser shows it', async () => {
  const { elements, ...rest } = await websites.inspect({ url: `${site}/list?page=1`, scope: 'ul' }, appCaller());
  assert.deepEqual(rest, { state: 'ok', sourceUrl: `${site}/list?page=1`, title: '', truncated: false });
  assert.equal(elements.length, 4);
});

test('a tab is open once the page has loaded to which its first one went on', async () => {
  const tabId = await tabs.createTab(`${site}/list?page=restless`, { visible: false, owner: 'chat/one' });
  const { url, view } = tabs.getTab(tabId)!;
  assert.deepEqual([url, view.page.isLoading], [`${site}/list?page=late`, false]);
  tabs.closeTab(tabId);
});

const LEFT = { code: 'unauthorized', userMessage: 'Navigation left the website command origin.' };
const UNREADABLE = { code: 'unavailable', userMessage: 'The website command could not read the page.' };
const failures: { name: string; page: string; error: object }[] = [
  { name: 'is redirected to another site', page: 'redirects', error: LEFT },
  { name: 'leaves for another site', page: 'leaves', error: LEFT },
  { name: 'goes on at another site', page: 'away', error: { code: 'invalid_args' } },
  { name: 'has nothing to show', page: 'download', error: UNREADABLE },
];
for (const { name, page, error } of failures) {
  test(`a command fails when its page ${name}`, async () => {
    await assert.rejects(websites.extract(request(page), appCaller()), error);
  });
}

const stops: {
  name: string;
  page: string;
  stop: (page: Page, caller: { isLive: boolean }) => unknown;
  code: string;
}[] = [
  {
    name: 'its access is taken away',
    page: 'waits',
    stop: () => access.setLevel('shop', BROWSER_CONNECTION.id, 'browser.read', 'off'),
    code: 'unauthorized',
  },
  {
    name: 'its caller has gone, though the page hangs',
    page: 'hangs',
    stop(_, caller) {
      caller.isLive = false;
    },
    code: 'unauthorized',
  },
  {
    name: 'its page crashes',
    page: 'waits',
    async stop({ debugger: client }) {
      await client.attach();
      client.send('Page.crash').catch(() => {}); // nobody is left to answer
    },
    code: 'unavailable',
  },
];
for (const { name, page, stop, code } of stops) {
  test(`a command ends at once when ${name}`, async () => {
    const state = { isLive: true };
    const command = websites.extract(request(page), appCaller({ isLive: () => state.isLive }));
    const refused = assert.rejects(command, { code, userMessage: undefined });
    await until(() => tabs.getAllTabs()[0]?.url.endsWith(page));
    await stop(tabs.getAllTabs()[0]!.view.page, state);
    await refused;
  });
}

test('a command begins only for an app that may use the browser', async () => {
  const callers: EntryCaller[] = [
    { kind: 'phone', peer: null },
    { kind: 'ui', appId: null },
    { kind: 'ui', appId: 'unknown' },
    appCaller({ isLive: () => false }),
  ];
  for (const caller of callers) {
    await assert.rejects(websites.inspect({ url: site }, caller), { code: 'unauthorized', userMessage: undefined });
  }
});

test('at most eight commands run at once, each for at most 20 seconds', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  const shell = createMemoryShell();
  shell.answers.load = () => new Promise(() => {});
  const window = shell.createWindow({ width: 1, height: 1, minWidth: 1, minHeight: 1, title: 'Test' });
  const memoryTabs = new TabManager(shell, window, { openExternal() {} });
  const slow = new WebsiteBrowser(memoryTabs, access);
  const run = () => slow.inspect({ url: 'https://slow.example' }, appCaller());

  const running = Array.from({ length: 8 }, run);
  await assert.rejects(run(), { code: 'rate_limited' });
  t.mock.timers.tick(19_900);
  assert.equal(memoryTabs.getAllTabs().length, 8);
  t.mock.timers.tick(100);
  for (const command of running) await assert.rejects(command, { userMessage: 'Website command timed out.' });

  const last = run();
  slow.close();
  await assert.rejects(last, { code: 'unavailable' });
  assert.deepEqual(memoryTabs.getAllTabs(), []);
});
