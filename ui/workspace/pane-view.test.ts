/*
 * Checks which content and which tab the pane shows after a run of choices. Choices go into the
 * pane stores through showInPane, and look() reads them back through pseudoTabs, paneContent and
 * stripTabs, so the path from a choice to the active tab is covered without rendering. The stores
 * outlive a single test, so they are emptied before each one. Expected values are texts of the
 * form "view: title of the active tab".
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { WorkspaceResource, WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import type { ChatToolRow } from '../../src/shared/sdk/index.ts';
import {
  clearWorkspaceApp,
  clearWorkspaceFile,
  closeNewTab,
  closePicker,
  closeToolInspection,
  type PaneChoice,
  pseudoTabs,
  resetPaneOverlay,
  showInPane,
} from './pane-stores.ts';
import { paneContent } from './pane-view.ts';
import { stripTabs } from './strip-tabs.ts';

const live = { tabId: 'tab_1', loading: false };
/**
 * Only "page" counts as a live page: "closed" has live null, and the others are not of kind
 * browser. "preview" needs its preview object, since pickWorkspaceView does not choose app-preview
 * without one.
 */
const resources = [
  { id: 'page', title: 'Page', kind: 'browser', live },
  { id: 'closed', title: 'Closed', kind: 'browser', live: null },
  { id: 'card', title: 'Card', kind: 'record' },
  { id: 'job', title: 'Job', kind: 'job' },
  { id: 'preview', title: 'Preview', kind: 'app-preview', preview: {} },
] as WorkspaceResource[];
const app = { appId: 'diary', name: 'Diary', revision: '1', view: 'main', runtime: 'sandbox' } as const;
/**
 * The empty text of "selection" means that the expectation comes from the selected resource. The
 * picker texts end after the colon because the tab beneath a picker varies.
 */
const views: Record<PaneChoice['view'], { choice: PaneChoice; shown: string }> = {
  tool: { choice: { view: 'tool', tool: { service: 'Search' } as ChatToolRow }, shown: 'tool: Search' },
  'new-tab': { choice: { view: 'new-tab' }, shown: 'new-tab: New tab' },
  file: { choice: { view: 'file', path: '/references/roof.md' }, shown: 'file: roof.md' },
  app: { choice: { view: 'app', app }, shown: 'app: Diary' },
  tasks: { choice: { view: 'tasks' }, shown: 'tasks: Tasks' },
  selection: { choice: { view: 'selection' }, shown: '' },
  'app-picker': { choice: { view: 'app-picker' }, shown: 'app-picker: ' },
  'file-picker': { choice: { view: 'file-picker' }, shown: 'file-picker: ' },
};
const selections = {
  page: 'browser: Page',
  card: 'details: Card',
  job: 'details: Job',
  preview: 'app-preview: Preview',
};

beforeEach(() => {
  closeToolInspection();
  closeNewTab();
  clearWorkspaceApp();
  clearWorkspaceFile();
  resetPaneOverlay();
});

function open(...opened: PaneChoice['view'][]): void {
  for (const view of opened) showInPane('chat/a', views[view].choice);
}

/**
 * Fields in `more` win over the defaults, so the tabs are read by the snapshot's own key and not
 * by 'chat/a'. Without an active tab the title is empty, as in "browser: ".
 */
function look(selectedResourceId: string | null = 'page', more: Partial<WorkspaceSnapshot> = {}) {
  const panel = { selectedResourceId };
  const snapshot = { workspaceKey: 'chat/a', panel, resources, ...more } as WorkspaceSnapshot;
  const tabs = pseudoTabs(snapshot.workspaceKey);
  const content = paneContent(snapshot, tabs);
  const strip = stripTabs(snapshot, tabs, content);
  const selectedTab = strip.find(({ active }) => active);
  return { shown: `${content.view}: ${selectedTab?.title ?? ''}`, page: content.page, strip, selectedTab };
}

for (const [view, { shown }] of Object.entries(views)) {
  test(`the pane shows what was asked for last: ${view}`, () => {
    // Eight earlier views times four selections make 32 combinations in each test. Nothing is
    // reset between them, so leftovers of one combination must not show in the next.
    for (const before of Object.keys(views)) {
      for (const [selected, selection] of Object.entries(selections)) {
        open(before as PaneChoice['view'], view as PaneChoice['view']);
        const found = look(selected);
        assert.ok(found.shown.startsWith(shown || selection), `${found.shown} after ${before}, ${selected} selected`);
        assert.equal(found.page?.id, found.shown === 'browser: Page' ? 'page' : undefined); // no key for pages acts on it
      }
    }
  });
}

/**
 * The last view opened is closed again, and `under` is what must then show. Not everything comes
 * back: a tool leaves the file beneath it in place, but a file opened after an app leaves the
 * page.
 */
const closings: { opened: PaneChoice['view'][]; under: string }[] = [
  { opened: ['file', 'tool'], under: 'file: roof.md' },
  { opened: ['app', 'tool'], under: 'app: Diary' },
  { opened: ['new-tab', 'tool'], under: 'new-tab: New tab' },
  { opened: ['tasks', 'tool'], under: 'tasks: Tasks' },
  { opened: ['tasks', 'file'], under: 'tasks: Tasks' },
  { opened: ['tasks', 'app'], under: 'tasks: Tasks' },
  { opened: ['tasks', 'new-tab'], under: 'browser: Page' },
  { opened: ['app', 'file'], under: 'browser: Page' },
  { opened: ['file', 'new-tab'], under: 'browser: Page' },
  { opened: ['new-tab', 'file-picker'], under: 'new-tab: New tab' },
  { opened: ['tasks', 'app-picker'], under: 'tasks: Tasks' },
  { opened: ['file', 'file-picker'], under: 'browser: Page' },
];

for (const { opened, under } of closings) {
  test(`behind ${opened.toReversed().join(' and ')} comes ${under}`, () => {
    open(...opened);
    // A picker has no tab of its own: the selected tab is then the one beneath it, and closing
    // that would test something else.
    if (opened.at(-1)!.endsWith('picker')) closePicker();
    else look().selectedTab!.onClose!();
    assert.equal(look().shown, under);
  });
}

test('each tab shows what it stands for', () => {
  open('file', 'app', 'new-tab', 'tool');
  const { strip } = look();
  // Seven tabs come from workspaceTabs; stripTabs adds the tool and the new tab.
  assert.equal(strip.length, 9);
  for (const { id, choice } of strip) {
    // The strip was taken once, so each choice must carry enough to bring its tab back after other
    // choices replaced it. For pseudo tabs the id passed to look() matches no resource.
    showInPane('chat/a', choice);
    assert.equal(look(id).selectedTab?.id, id);
  }
});

test('a pane in which nothing was asked for shows the tasks of a chat only as long as it has nothing else', () => {
  // Keeps the card, the job and the preview too, as they have no `live`. With the closed page
  // selected, the tasks still win over the job.
  const closed = resources.filter(({ live }) => !live);
  assert.equal(look(null).shown, 'browser: Page');
  assert.equal(look(null, { resources: [] }).shown, 'tasks: Tasks');
  assert.equal(look('closed', { resources: closed }).shown, 'tasks: Tasks');
  assert.equal(look(null, { workspaceKey: 'diary/a', resources: [] }).shown, 'browser: ');
});

test('what one workspace has open is not shown in another', () => {
  for (const view of ['file', 'app', 'new-tab', 'tool'] as const) {
    open(view);
    assert.equal(look('page', { workspaceKey: 'chat/b' }).shown, 'browser: Page');
  }
  // Forced tasks are checked within the same workspace: resetPaneOverlay has to end them, and the
  // live page shows again.
  open('tasks');
  resetPaneOverlay();
  assert.equal(look().shown, 'browser: Page');
});
