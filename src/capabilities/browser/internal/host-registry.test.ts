/*
 * Checks which tab is on screen after panes come, report and go. Each test gets a new in-memory
 * shell, a real `TabManager` with three tabs and a registry on top of it. `report` sends what a
 * pane would send, and `visible` asks the tab manager for the result, so the answer and its effect
 * are compared together.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { createMemoryShell } from '../../../shell/memory/index.ts';
import { BrowserHostRegistry } from './host-registry.ts';
import { TabManager } from './tab-manager.ts';

const BOUNDS = { x: 300, y: 50, width: 800, height: 600 };

let tabs: TabManager;
let hosts: BrowserHostRegistry;
/** Two tabs of one workspace and one of another. */
let [first, second, foreign] = ['', '', ''];

beforeEach(async () => {
  const shell = createMemoryShell();
  const window = shell.createWindow({ width: 1280, height: 800, minWidth: 900, minHeight: 600, title: '' });
  tabs = new TabManager(shell, window, { openExternal() {} });
  // Opened out of sight, so a tab that is visible later was shown by the registry.
  const open = (owner: string) => tabs.createTab('', { owner, visible: false });
  [first, second, foreign] = [await open('chat/one'), await open('chat/one'), await open('chat/two')];
  hosts = new BrowserHostRegistry({
    tabs,
    resolveTab: (owner, resourceId) => (owner === 'chat/one' && resourceId === 'page' ? first : null),
    // Doubles everything, so that bounds passed on without conversion would be noticed: x 300 and
    // width 800 must arrive as 600 and 1600.
    toWindow: ({ x, y, width, height }) => ({ x: x * 2, y: y * 2, width: width * 2, height: height * 2 }),
  });
});

const visible = () => tabs.getAllTabs().find(({ id }) => tabs.isVisible(id))?.id;
const report = (hostToken: string, seq: number, visibleTabId: string | null, visibleResourceId: string | null = null) =>
  hosts.update({ hostToken, seq, bounds: BOUNDS, visibleResourceId, visibleTabId });

test('a pane shows the pages of its own workspace, and only by reports that are new', () => {
  const { hostToken } = hosts.acquire('chat/one');
  // A new host starts at 0, so 0 is already stale, while gaps such as 1 to 3 are fine. A refused
  // report does not use up its number, which is why 4 comes three times. With both a tab and a
  // resource, the tab decides: the foreign one is refused although "page" would resolve. The last
  // row asks for nothing, which counts and hides the tab.
  const reports: { seq: number; tab?: string; resource?: string; answer: string | true; shown?: string }[] = [
    { seq: 0, resource: 'page', answer: 'stale-seq' },
    { seq: 1, resource: 'page', answer: true, shown: first },
    { seq: 1, tab: second, answer: 'stale-seq', shown: first },
    { seq: 3, tab: second, answer: true, shown: second },
    { seq: 4, tab: foreign, resource: 'page', answer: 'not-owned', shown: second },
    { seq: 4, resource: 'gone', answer: 'not-owned', shown: second },
    { seq: 4, answer: true },
  ];
  for (const { seq, tab = null, resource = null, answer, shown } of reports) {
    const expected = answer === true ? { accepted: true } : { accepted: false, reason: answer };
    assert.deepEqual([report(hostToken, seq, tab, resource), visible()], [expected, shown]);
  }
  report(hostToken, 5, first);
  assert.deepEqual(tabs.getBounds(first), { x: 600, y: 100, width: 1600, height: 1200 });
  // A pane without width hides the tab, even though the report names one.
  const folded = { ...BOUNDS, width: 0 };
  hosts.update({ hostToken, seq: 6, bounds: folded, visibleResourceId: null, visibleTabId: first });
  assert.equal(visible(), undefined);
});

test('a new pane takes over at once, and the old one changes nothing any more', () => {
  const old = hosts.acquire('chat/one').hostToken;
  report(old, 1, first);
  const { hostToken } = hosts.acquire('chat/two');
  // Acquiring alone hides the old pane's tab, before the new pane has reported.
  assert.equal(visible(), undefined);
  report(hostToken, 1, foreign);
  assert.deepEqual(report(old, 2, first), { accepted: false, reason: 'stale-token' });
  // A token that is no longer current releases nothing, so the new pane keeps its tab.
  hosts.release(old);
  assert.equal(visible(), foreign);
  hosts.release(hostToken);
  assert.equal(visible(), undefined);
});

test('while a dialog is open no page is shown, and afterwards the one that was reported last', () => {
  // Without a host or a report there is nothing to bring back.
  hosts.setSuppressed(false);
  const { hostToken } = hosts.acquire('chat/one');
  hosts.setSuppressed(true);
  // The report is accepted and remembered while the tab stays hidden.
  assert.deepEqual([report(hostToken, 1, first), visible()], [{ accepted: true }, undefined]);
  hosts.setSuppressed(false);
  assert.equal(visible(), first);

  hosts.setSuppressed(true);
  // The remembered report now names a tab that is gone, so lifting the suppression shows none. The
  // host itself remains and takes the next report.
  tabs.closeTab(first);
  hosts.setSuppressed(false);
  assert.equal(visible(), undefined);
  assert.deepEqual([report(hostToken, 2, second), visible()], [{ accepted: true }, second]);
});

test('a dialog whose document is gone keeps no page from the next document', () => {
  const old = hosts.acquire('chat/one').hostToken;
  report(old, 1, first);
  hosts.setSuppressed(true);
  // Drops the host as well as the suppression. The next host therefore shows its tab without a
  // call to `setSuppressed(false)`.
  hosts.documentClosed();
  assert.deepEqual([report(old, 2, first), visible()], [{ accepted: false, reason: 'stale-token' }, undefined]);
  report(hosts.acquire('chat/one').hostToken, 1, first);
  assert.equal(visible(), first);
});
