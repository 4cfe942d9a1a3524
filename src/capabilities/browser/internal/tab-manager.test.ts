/*
 * Runs the real `TabManager` against a shell in memory, whose pages record their loads and whose
 * boxes, menus and page events the tests drive by hand. Before each test a new shell, window and
 * manager are made; a test that needs options puts its own manager into `tabs`, which the helpers
 * read only when called. What is checked is mostly the outcome: which tab is active, which views
 * are visible, and how they are stacked in the window. Tab ids count from `tab_1` in each manager,
 * and some tests rely on that.
 */
import assert from 'node:assert/strict';
import { beforeEach, mock, test } from 'node:test';
import {
  createMemoryShell,
  type MemoryShell,
  type MemoryView,
  type MemoryWindow,
} from '../../../shell/memory/index.ts';
import { wireTabEvents } from './tab-events.ts';
import { isBrowsableUrl, TabManager, type TabManagerOptions } from './tab-manager.ts';

const PANE = { x: 300, y: 50, width: 800, height: 600 };

let shell: MemoryShell;
let window: MemoryWindow;
let tabs: TabManager;

beforeEach(() => {
  shell = createMemoryShell();
  window = shell.createWindow({ width: 1280, height: 800, minWidth: 900, minHeight: 600, title: '' });
  // Takes the lowest place at first, so a tab at index 0 lies below it and a raised tab above it.
  // It also counts in `window.views.length`.
  window.addView(shell.createView()); // the user interface
  tabs = manager();
});

function manager(options: Partial<TabManagerOptions> = {}): TabManager {
  const made = new TabManager(shell, window, { openExternal() {}, ...options });
  // Without a pane that has an area, tabs would be put below the interface at the fallback size;
  // tests of that case set empty bounds again.
  made.setContentBounds(PANE);
  return made;
}

/**
 * With another owner than `browse` and `visible: false`, the tab is not shown when its first load
 * ends and does not become the active one.
 */
const inWorkspace = { owner: 'chat/one', visible: false };
const pageOf = (tabId: string) => shell.page(tabs.getTabPage(tabId)!);
const visible = () => tabs.getAllTabs().flatMap(({ id }) => (tabs.isVisible(id) ? [id] : []));
/**
 * The last view of the window is the uppermost. Undefined when that is the interface.
 */
const top = () => tabs.getAllTabs().find(({ view }) => view === window.views.at(-1))?.id;

/**
 * `inTestMode` is given only where test mode changes the answer. `about:blank` has to match
 * exactly, so a fragment is enough to refuse it.
 */
const addresses: { url: string; allowed: boolean; inTestMode?: boolean }[] = [
  { url: 'HTTPS://a.example/', allowed: true },
  { url: 'about:blank', allowed: true },
  { url: 'about:blank#a', allowed: false },
  { url: 'file:///etc/passwd', allowed: false, inTestMode: true },
  { url: 'javascript:alert(1)', allowed: false },
  { url: 'app://local/', allowed: false },
];
for (const { url, allowed, inTestMode = allowed } of addresses) {
  test(`${url} ${allowed ? 'opens' : 'does not open'} in a tab`, async () => {
    assert.deepEqual([isBrowsableUrl(url), isBrowsableUrl(url, true)], [allowed, inTestMode]);
    const tabId = await tabs.createTab(url);
    // A refused address still yields a tab, but one that has loaded nothing. `about:blank` needs
    // no load either.
    assert.deepEqual(pageOf(tabId).loads, allowed && url !== 'about:blank' ? [url] : []);
    if (allowed) await tabs.navigateTab(tabId, url);
    else
      await assert.rejects(tabs.navigateTab(tabId, url), /^Error: Only http\(s\) URLs can be opened in a browse tab$/);
  });
}

// The three tabs stand for the three ways the question can end: the user stays, the user leaves,
// or the tab is closed while the box is open.
test('the user is asked once before a page with something unsaved closes, unless it closes meanwhile', async () => {
  const [kept, left, gone] = await Promise.all(['a', 'b', 'c'].map((it) => tabs.createTab(`https://${it}.example/`)));
  assert.equal(await tabs.mayClose(kept!), true);
  for (const tabId of [kept!, left!, gone!]) pageOf(tabId).isUnsaved = true;
  pageOf(left!).changeTitle('blob:https://b.example/7d4aeb03'); // as a document that the site has made is called
  const ask = async (tabId: string) => {
    // Both calls come before the first is answered, so the second has to get the same promise and
    // no second box.
    const answers = Promise.all([tabs.mayClose(tabId), tabs.mayClose(tabId)]);
    await new Promise(setImmediate);
    // Emptying the list lets the next round see only its own box.
    const [box, ...others] = shell.boxes.asked.splice(0);
    assert.deepEqual([box?.detail, others], [tabs.getTab(tabId)!.url, []]);
    return { box: box!, answers };
  };
  // The index doubles as the button: 0 keeps the first tab and answers false, 1 lets the second go
  // and answers true.
  for (const [button, tabId] of [kept!, left!].entries()) {
    const { box, answers } = await ask(tabId);
    box.answer(button);
    assert.deepEqual(await answers, [button === 1, button === 1]);
  }
  const { box, answers } = await ask(gone!);
  // Closing destroys the page, which aborts the signal of the box. Both callers get false, as
  // there is nothing left for them to close.
  tabs.closeTab(gone!);
  assert.deepEqual(await answers, [false, false]);
  assert.equal(box.isOpen, false);
});

test('a tab knows where its page is and what it is called', async () => {
  const tabId = await tabs.createTab('https://a.example/', inWorkspace);
  const tab = tabs.getTab(tabId)!;
  const page = pageOf(tabId);
  assert.equal(tab.title, 'https://a.example/', 'a page without a title shows its address');
  page.changeTitle('A');
  page.navigateWithin('https://a.example/#b');
  // Frames inside the page report their moves too; neither this one nor the next may replace the
  // address of the tab.
  page.events.emit('navigatedWithinDocument', { url: 'https://ad.example/#c', isMainFrame: false });
  await page.navigate('https://ad.example/', { isMainFrame: false });
  assert.deepEqual([tab.url, tab.title], ['https://a.example/#b', 'A']);
});

test('a tab opens at once, and its first load ends with the page, with the tab or after half a minute', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  // This load never settles, so only the end of the page or the time limit can end the wait.
  shell.answers.load = () => new Promise(() => {});
  const closed = tabs.openTab('https://a.example/');
  tabs.closeTab(closed.tabId);
  // No time has passed on the mocked clock, so it is the closing that ends this wait.
  await closed.loaded;

  const created = mock.fn();
  tabs.created.listen(created);
  const slow = tabs.createTab('https://a.example/');
  t.mock.timers.tick(30_000);
  // The limit has just run out, but the tab is shown in a promise callback, which cannot run
  // before the `await` below.
  assert.deepEqual(visible(), []);
  assert.equal(await slow, 'tab_2');
  assert.deepEqual([visible(), created.mock.callCount()], [['tab_2'], 1]);

  // A failed first load is logged, not thrown: `createTab` still gives an id, and the tab stays.
  shell.answers.load = () => 'net::ERR_CONNECTION_REFUSED';
  const failed = await tabs.createTab('https://a.example/');
  assert.ok(tabs.getTab(failed));
});

test('a crashed page is loaded again once', async () => {
  const tabId = await tabs.createTab('https://a.example/', inWorkspace);
  const page = pageOf(tabId);
  // Nothing has crashed yet, so this loads nothing. After the crash the first call loads the page
  // and thereby clears the mark, which leaves the last call nothing to do: two loads in all, the
  // opening one included.
  await tabs.reviveTab(tabId);
  page.events.emit('rendererGone', { reason: 'crashed', exitCode: 1 });
  await tabs.reviveTab(tabId);
  await tabs.reviveTab(tabId);
  assert.deepEqual(page.loads, ['https://a.example/', 'https://a.example/']);
});

test('a hidden window pane stays hidden until somebody asks to see a tab', async () => {
  const loading = Promise.withResolvers<undefined>();
  shell.answers.load = () => loading.promise;
  const opening = tabs.createTab('https://a.example/');
  tabs.hideAllViews();
  loading.resolve(undefined);
  const older = await opening;
  // The tab becomes active and is raised although it stays invisible, so that it is the one to
  // appear later.
  assert.deepEqual([tabs.getActiveTabId(), top(), visible()], [older, older, []]);

  const newer = await tabs.createTab();
  const other = await tabs.createTab('', inWorkspace);
  assert.equal(tabs.getActiveTabId(), newer);
  // The next tab of the same owner takes over, but it too stays hidden, as nobody has asked to see
  // one.
  tabs.closeTab(newer);
  assert.deepEqual([tabs.getActiveTabId(), visible()], [older, []]);
  tabs.showTab(other);
  // An unknown id must return before anything is hidden, or the pane would be left empty.
  tabs.showTab('tab_99');
  assert.deepEqual([visible(), tabs.getBounds(other)], [[other], PANE]);
  tabs.closeTab(other);
  assert.equal(tabs.getActiveTabId(), null, 'a tab of another owner never takes its place');
});

test('a tab lies below the interface until there is a pane, and is raised once, however often the pane moves', async () => {
  // Empty bounds mean that no pane has reported. The tab is then visible at the fallback size, but
  // at index 0, below the interface.
  tabs.setContentBounds({ x: 0, y: 0, width: 0, height: 0 });
  const tabId = await tabs.createTab();
  assert.equal(window.views[0], tabs.getTab(tabId)!.view);
  assert.deepEqual([visible(), tabs.cssSize(tabId)], [[tabId], { width: 1280, height: 900 }]);

  const restacked = mock.fn();
  tabs.restacked.listen(restacked);
  // The first round raises the tab, since it was visible only below the interface. The other two
  // merely move it, hence one `restacked` for three moves.
  for (const x of [300, 310, 320]) {
    tabs.setContentBounds({ ...PANE, x });
    tabs.showTab(tabId);
  }
  assert.deepEqual([top(), tabs.getBounds(tabId)?.x, restacked.mock.callCount()], [tabId, 320, 1]);
});

test('a page that closes itself takes its tab along', async () => {
  const closed = mock.fn();
  tabs.closed.listen(closed);
  const tabId = await tabs.createTab();
  // Closing the tab ends the page, and the end of the page closes the tab. The tab is forgotten
  // first, so `closed` is emitted once.
  pageOf(tabId).close();
  assert.deepEqual([tabs.getAllTabs(), closed.mock.callCount(), window.views.length], [[], 1, 1]);
  assert.equal(tabs.closeTab(tabId), false);
});

test('a hidden tab is shown below all others for the begin of a capture, unless the user wants to see it', async () => {
  tabs.setContentBounds({ x: 0, y: 0, width: 0, height: 0 }); // no pane has reported yet
  const hidden = await tabs.createTab('', inWorkspace);
  const seen = () => [window.views.indexOf(tabs.getTab(hidden)!.view as MemoryView), visible()];
  assert.deepEqual(tabs.cssSize(hidden), { width: 1280, height: 900 }, 'large enough to be read and used');
  // A view without width has no usable size, so `withSurface` has to give it the fallback bounds,
  // which it keeps afterwards.
  tabs.getTab(hidden)!.view.setBounds({ x: 0, y: 0, width: 0, height: 600 });
  assert.equal(tabs.cssSize(hidden), null);
  assert.deepEqual(await tabs.withSurface(hidden, async () => seen()), [0, [hidden]]);
  assert.deepEqual([visible(), tabs.cssSize(hidden)], [[], { width: 1280, height: 900 }]);
  // The tab must be hidden again after a failure too.
  await assert.rejects(
    tabs.withSurface(hidden, () => Promise.reject(new Error('no picture'))),
    /no picture/,
  );
  assert.deepEqual(visible(), []);

  tabs.setContentBounds(PANE);
  // Showing the tab during the run takes it out of the surfaced set, so the end of the run no
  // longer hides it.
  await tabs.withSurface(hidden, async () => tabs.showTab(hidden));
  assert.deepEqual(visible(), [hidden]);
  // A view that is visible already is used where it lies; moving it to index 0 would put it below
  // the interface.
  await tabs.withSurface(hidden, async () => {});
  assert.deepEqual([visible(), top()], [[hidden], hidden]);
  pageOf(hidden).setZoom(1.25);
  // The pane of 800 by 600 divided by the zoom of 1.25.
  assert.deepEqual(tabs.cssSize(hidden), { width: 640, height: 480 });
});

test('a new window becomes a page of the workspace, else a tab of the same owner', async () => {
  // Knows only the first tab, so a request from the second falls back to a tab of its own.
  const openWorkspacePage = mock.fn((sourceTabId: string) => sourceTabId === 'tab_1');
  tabs = manager({ openWorkspacePage });
  const [known, unknown] = [await tabs.createTab('', inWorkspace), await tabs.createTab('', inWorkspace)];
  const ask = (tabId: string, url: string) => {
    pageOf(tabId).openWindow(url);
    return tabs.getAllTabs().length;
  };
  assert.equal(ask(known, 'https://b.example/'), 2);
  assert.equal(ask(unknown, 'file:///etc/passwd'), 2);
  assert.equal(ask(unknown, 'about:blank'), 2);
  // Only the request of the known tab got this far; the other two were dropped before the
  // workspace was asked.
  assert.equal(openWorkspacePage.mock.callCount(), 1);
  assert.equal(ask(unknown, 'https://b.example/'), 3);
  const { owner, resourceId, url } = tabs.getTab('tab_3')!;
  assert.deepEqual([owner, resourceId, url, visible()], ['chat/one', null, 'https://b.example/', []]);
  assert.deepEqual(pageOf('tab_3').loads, [], 'it loads by itself, as the site has asked for it');

  const made = 'blob:https://b.example/7d4aeb03';
  assert.equal(ask(unknown, made), 4);
  assert.deepEqual(pageOf('tab_4').loads, [made], 'no window can be taken for what a site has made itself');
  assert.equal(ask(unknown, 'blob:app://local/7d4aeb03'), 4);
});

test('while an agent works in the tabs of a workspace, no site leads it to a local address', async () => {
  const openWorkspacePage = mock.fn(() => true);
  tabs = manager({ openWorkspacePage });
  const [site, own] = await Promise.all(
    ['https://a.example/', 'http://localhost:3000/'].map((url) => tabs.createTab(url, inWorkspace)),
  );
  const router = 'http://192.168.1.1/';
  const onRefused = mock.fn();
  // The tabs were opened before this, and the hosts they had visited count as known: `localhost`
  // stays open to both tabs of this owner.
  const letGo = tabs.keepFromLocal('chat/one', onRefused);
  const go = (tabId: string, url: string, isRedirect = false) => pageOf(tabId).navigate(url, { isRedirect });
  pageOf(site!).openWindow(router);
  assert.deepEqual(
    [await go(site!, router), await go(site!, router), await go(own!, router, true)],
    Array(3).fill(false),
  );
  assert.deepEqual([onRefused.mock.callCount(), openWorkspacePage.mock.callCount()], [4, 0]);

  assert.equal(await go(site!, 'https://b.example/'), true);
  assert.equal(await go(site!, 'http://localhost:3000/signed-in', true), true, 'the user has opened this host');
  assert.equal(await go(own!, 'http://127.0.0.1:8000/'), true, 'a local page may lead to another');
  // The tab now stands on `localhost`, from where a link to the router would be let through
  // anyway. Back on a public site, the last check proves that `letGo` has lifted the guard.
  await tabs.navigateTab(site!, 'https://a.example/');
  assert.equal(await go(await tabs.createTab('https://a.example/'), router), true, 'the tab of somebody else');
  letGo();
  assert.equal(await go(site!, router), true);
});

test('a link that the user opens behind the page stays there', async () => {
  const source = await tabs.createTab('https://a.example/');
  const created = new Promise((resolve) => tabs.created.listen(resolve));
  // A tab of `browse` would otherwise be shown after its first load; the disposition alone
  // prevents it.
  pageOf(source).openWindow('https://b.example/', 'background');
  await created;
  assert.deepEqual([tabs.getActiveTabId(), visible()], [source, [source]]);
});

test('a link that leads to a hidden tab brings it to the front, and a hidden tab that goes on by itself stays there', async () => {
  const selected: string[] = [];
  tabs = manager({
    // False for tabs of `browse`, so the manager shows those itself. For others the id is noted,
    // and the new length makes the answer true.
    selectWorkspacePage: (tabId) => tabs.getTab(tabId)!.owner !== 'browse' && selected.push(tabId) > 0,
  });
  const sendOn = async (tabId: string, isSeenTouched: boolean) => {
    // Answers the question whether the user has just touched the page in view, which tells a
    // followed link from a hidden page that moves by itself.
    shell.answers.script = () => isSeenTouched;
    pageOf(tabId).events.emit('sentOn', undefined);
    await new Promise(setImmediate);
    return tabs.getActiveTabId();
  };
  const [hidden, seen] = [await tabs.createTab('https://a.example/'), await tabs.createTab('https://b.example/')];
  const [page, opener] = [await tabs.createTab('', inWorkspace), await tabs.createTab('', inWorkspace)];
  assert.equal(await sendOn(hidden, false), seen);
  assert.equal(await sendOn(page, true), seen, 'the user looks at something else');
  assert.equal(await sendOn(hidden, true), hidden);

  // Gives the tab a first address; until it has one, being sent on counts as part of its opening
  // and is ignored.
  await tabs.navigateTab(page, 'https://a.example/');
  tabs.showTab(opener);
  assert.deepEqual([await sendOn(page, true), selected], [opener, [page]], 'the workspace decides what its pane shows');
});

test('the menu of a page hands only web addresses to the system', async () => {
  const openExternal = mock.fn();
  tabs = manager({ openExternal });
  const page = pageOf(await tabs.createTab('https://a.example/'));
  const labels = (linkUrl: string) => {
    const edits = { undo: false, redo: false, cut: false, copy: false, paste: false, selectAll: true };
    page.events.emit('contextMenu', { x: 1, y: 1, linkUrl, selectionText: '', edits });
    // Own entries have a label, standard ones a role, and separators neither.
    return shell.menus.popups.at(-1)!.menu.map(({ label, role }) => label ?? role ?? '-');
  };
  const [history, edit] = [
    ['Back', 'Forward', 'Reload', '-'],
    ['copy', 'paste', 'selectAll'],
  ];
  assert.deepEqual(labels(''), [...history, ...edit]);
  assert.deepEqual(labels('mailto:a@example.com'), [...history, 'Copy Link Address', '-', ...edit]);
  assert.deepEqual(labels('https://b.example/'), [
    ...history,
    'Copy Link Address',
    'Open in External Browser',
    '-',
    ...edit,
  ]);
  shell.menus.popups.at(-1)!.choose('Open in External Browser');
  await new Promise(setImmediate);
  assert.deepEqual(openExternal.mock.calls[0]?.arguments, ['https://b.example/']);
});

test('whoever follows the tabs hears of every change of a page, its first load included', async () => {
  const [onChanged, onClosed, onResized] = [mock.fn(), mock.fn(), mock.fn()];
  wireTabEvents(tabs, { onChanged, onClosed, onResized });
  const tabId = await tabs.createTab('https://a.example/', inWorkspace);
  // The listeners are attached when `created` is emitted, which comes before the first load
  // begins.
  assert.ok(onChanged.mock.callCount() > 0);
  onChanged.mock.resetCalls();
  const page = pageOf(tabId);
  await page.navigate('https://ad.example/', { isMainFrame: false });
  assert.equal(onChanged.mock.callCount(), 0);
  page.changeTitle('A');
  await page.navigate('https://b.example/');
  assert.ok(onChanged.mock.callCount() > 1);
  tabs.getTab(tabId)!.view.setBounds({ ...PANE, width: 400 });
  tabs.closeTab(tabId);
  // The bounds set while the tab was opened do not count, as they precede `created`.
  assert.deepEqual([onResized.mock.callCount(), onClosed.mock.callCount()], [1, 1]);
});
