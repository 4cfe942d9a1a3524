/*
 * Covers how a workspace's resources turn into tabs, how a file name gets its label, and which
 * view the pane picks. The resources below are shared by the tab test and the table of views, so a
 * change to one of them can affect both. Each is built by the same helper and differs only in the
 * fields that decide its case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkspaceResource, WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';
import { fileKindLabel, workspaceTabs } from './pane-tabs.ts';
import { pickWorkspaceView } from './pane-view.ts';

/**
 * The title defaults to the id, so the expected tab titles name the resource they come from.
 */
const resource = (id: string, kind: WorkspaceResource['kind'], more: Partial<WorkspaceResource> = {}) => ({
  id,
  workspaceKey: 'chat/a',
  kind,
  entityKey: null,
  url: null,
  title: id,
  contextResourceId: null,
  live: null,
  createdAt: '',
  updatedAt: '',
  ...more,
});
const live = { tabId: 'tab_1', loading: false };
const page = resource('page', 'browser', { live });
const other = resource('other', 'browser', { live });
/**
 * Without live data it counts as closed: it gets no tab, and the pane does not show it even when
 * it is selected.
 */
const closed = resource('closed', 'browser');
const card = resource('card', 'record');
const job = resource('job', 'job');
const preview = resource('preview', 'app-preview', { preview: { token: 't', viewId: 'v', view: 'main' } });
/**
 * It has no preview data, so it must get no tab either.
 */
const stalePreview = resource('stale', 'app-preview');

test('the tabs of a pane, in their order', () => {
  const app = { appId: 'diary', name: 'Plant diary', revision: '1', view: 'main', runtime: 'sandbox' } as const;
  // Has neither title nor address, which leads to the fallback title "Application page".
  const nameless = resource('nameless', 'browser', { live, title: '' });
  // The record comes first here and the preview last, to show that the order of the tabs follows
  // their kind and not the order of the resources. Within a kind the given order stays: "page"
  // before "nameless".
  const tabs = workspaceTabs({
    chat: true,
    file: '/references/roof/reply.md',
    app,
    resources: [card, stalePreview, page, closed, nameless, preview],
    job,
  });
  assert.deepEqual(
    tabs.map(({ title, detail }) => `${title}: ${detail}`),
    [
      'Tasks: Plan and sources',
      'reply.md: Text file',
      'Plant diary: Mini app',
      'preview: App preview',
      'page: Web page',
      'Application page: Web page',
      'card: Record',
      'job: Task',
    ],
  );
});

test('the kind of a file is that of its extension', () => {
  // The last dot counts, so "a.b.jpeg" is an image. ".png" has nothing before its dot and "a."
  // nothing after it, so both are plain files. "constructor" is a property that ordinary objects
  // inherit, and must not be taken for a known extension.
  const names = ['a.PDF', 'a.b.jpeg', 'a.csv', '.png', 'png', 'a.', 'a.constructor'];
  assert.deepEqual(names.map(fileKindLabel), ['PDF', 'Image', 'Text file', 'File', 'File', 'File', 'File']);
});

/**
 * The expected text is the view, followed by the id of the page, record or preview if there is
 * one. A job adds no id, hence the bare "details". In the last row the card is still picked while
 * the new tab is in front.
 */
const cases: { name: string; selected?: string; resources: WorkspaceResource[]; newTab?: boolean; shown: string }[] = [
  { name: 'nothing', resources: [], shown: 'browser' },
  { name: 'the selected page', selected: 'other', resources: [page, other], shown: 'browser other' },
  {
    name: 'a closed page gives way to an open one',
    selected: 'closed',
    resources: [closed, page],
    shown: 'browser page',
  },
  { name: 'a closed page and a job', selected: 'closed', resources: [closed, job], shown: 'browser' },
  { name: 'the selected card', selected: 'card', resources: [page, card], shown: 'details card' },
  { name: 'the selected preview', selected: 'preview', resources: [page, preview], shown: 'app-preview preview' },
  { name: 'a preview without a view', selected: 'stale', resources: [stalePreview], shown: 'browser' },
  { name: 'a job without an open page', resources: [job], shown: 'details' },
  { name: 'a job beside an open page', resources: [job, page], shown: 'browser page' },
  { name: 'the new tab before all', selected: 'card', resources: [card], newTab: true, shown: 'new-tab card' },
];

for (const { name, selected = null, resources, newTab = false, shown } of cases) {
  test(`the pane shows ${name}`, () => {
    // Holds just the selection and the resources, hence the cast.
    const snapshot = { panel: { selectedResourceId: selected }, resources } as WorkspaceSnapshot;
    const { view, page, record, preview } = pickWorkspaceView(snapshot, newTab);
    assert.equal([view, (page ?? record ?? preview)?.id].filter(Boolean).join(' '), shown);
  });
}
