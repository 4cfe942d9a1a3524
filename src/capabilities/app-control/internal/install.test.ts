import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { createTestAccess } from '../../../platform/access/testing.ts';
import { createTestContext } from '../../../platform/context/testing.ts';
import { DesktopDispatcher } from '../../../platform/ingress/ipc/index.ts';
import type { UiCommand } from '../../../shared/platform-contracts/app-control.ts';
import type { WorkspaceResource } from '../../../shared/platform-contracts/workspace.ts';
import { ZIVRA_CONNECTION, ZIVRA_CONNECTOR } from '../connector.ts';
import type { AppControlWorkspace } from './app-control-run.ts';
import { install } from './install.ts';
import { APP_CONTROL_TOOLS } from './tools.ts';

const KEY = 'chat/c1';
const SCREEN = { path: '/chat/c1', app: null, workspaceKey: KEY };
const privacy = {
  redactText: (text: string) => text.replaceAll('Avery', '[NAME]'),
  scrubDetails: (value: unknown) => value,
  maskImage: assert.fail,
};
const { access } = createTestAccess({ connectors: [ZIVRA_CONNECTOR], connections: [ZIVRA_CONNECTION], apps: [] });

let changes: unknown[];
let resources: WorkspaceResource[];

beforeEach(() => {
  changes = [];
  resources = [
    resource({ id: 'page', kind: 'browser', url: 'https://example.com/', title: 'Example' }),
    resource({ id: 'card', kind: 'record', title: 'Avery', detail: '{"city":"Oslo"}' }),
    resource({ id: 'cut', kind: 'record', title: 'Long', detail: '{"city":"Os…[cut at 16 KiB]' }),
  ];
});

function resource(given: Pick<WorkspaceResource, 'id' | 'kind' | 'title'> & Partial<WorkspaceResource>) {
  const times = { createdAt: '2026-01-01T00:00:00.000Z', updatedAt: '2026-01-01T00:00:00.000Z' };
  return { workspaceKey: KEY, entityKey: null, url: null, contextResourceId: null, live: null, ...times, ...given };
}

const workspace: AppControlWorkspace = {
  snapshot: (workspaceKey) => ({
    ...{ workspaceKey, epoch: 'e', revision: 1, resumeReady: false },
    ...{ panel: { selectedResourceId: 'card' }, resources },
  }),
  resource: (_key, id) => resources.find((it) => it.id === id) ?? null,
  select: (input) => void changes.push(['select', input]),
  closeResource: (...input) => void changes.push(['close', ...input]),
  async openPage(input) {
    changes.push(['open', input]);
    return resource({ id: 'new', kind: 'browser', url: input.url, title: 'New' });
  },
};

/** The module with its tools in one chat run, as the model calls them. */
function openRun({ isTestMode = false, signal = new AbortController().signal } = {}) {
  const ctx = createTestContext('app-control', { isTestMode });
  const settings = { read: () => ({ theme: 'dark', keepAwake: true }) as const };
  const module = install(ctx, { workspace, settings });
  const dispatcher = new DesktopDispatcher({ ...ctx.entries, access, confirm: async () => false, warn: assert.fail });
  const { context = {} } = module.runRequest(KEY, privacy, signal, 'run-1');

  return {
    async call(name: string, params: object = {}): Promise<unknown> {
      const tool = APP_CONTROL_TOOLS.find((it) => it.name === name) ?? assert.fail(name);
      const invocation = { abortSignal: undefined };
      const { content } = await tool.execute('call-1', params, () => {}, context, undefined, invocation);
      assert(content.length === 1 && content[0]?.type === 'text');
      return JSON.parse(content[0].text);
    },
    /** Answers every command as the window does, and gives what was asked. */
    async openWindow(answer: (command: UiCommand) => object = () => ({ ok: true, result: { ok: true } })) {
      const asked: unknown[] = [];
      const request = { bridge: 'platform', name: 'ui.commands', args: {}, id: 'commands' } as const;
      const opened = await dispatcher.watch(1, request, (event) => {
        assert('data' in event);
        const { command } = event.data as { command: UiCommand };
        asked.push([command.command, command.args]);
        const args = { id: command.id, ...answer(command) };
        void dispatcher.call({ bridge: 'platform', name: 'ui.answer', args });
      });
      assert(opened.ok);
      assert.deepEqual(opened.result, { kind: 'none' });
      return asked;
    },
  };
}

test('reads the screen with the tabs of the chat, and hides private values', async () => {
  const run = openRun();
  await run.openWindow(() => ({ ok: true, result: SCREEN }));
  assert.deepEqual(await run.call('read_screen'), {
    path: '/chat/c1',
    app: null,
    tabs: [
      { id: 'page', kind: 'browser', title: 'Example', url: 'https://example.com/', selected: false },
      { id: 'card', kind: 'record', title: '[NAME]', url: null, selected: true },
      { id: 'cut', kind: 'record', title: 'Long', url: null, selected: false },
    ],
  });
});

const screenCases: { tool: string; params: object; command?: string; args?: object }[] = [
  { tool: 'set_workspace_open', params: { open: true }, args: { key: KEY, open: true } },
  { tool: 'go_to_app', params: { app: 'notes' }, args: { app: 'notes', key: KEY } },
  { tool: 'open_item', params: { app: 'notes', view: 'main' } },
  { tool: 'set_app_nav', params: { visible: false } },
  { tool: 'set_sidebar', params: { expanded: true } },
  { tool: 'change_setting', params: { key: 'theme', value: 'dark' }, command: 'set_setting' },
  { tool: 'change_setting', params: { key: 'keep_awake', value: false }, command: 'set_setting' },
];

test('the tools that change the screen ask the window, and fail without one', async () => {
  const run = openRun();
  for (const { tool, params, command = tool } of screenCases) {
    await assert.rejects(run.call(tool, params), { message: `The app is not open to run '${command}'` });
  }
  const asked = await run.openWindow();
  for (const { tool, params } of screenCases) assert.deepEqual(await run.call(tool, params), { ok: true });
  assert.deepEqual(
    asked,
    screenCases.map(({ tool, params, command = tool, args = params }) => [command, args]),
  );
});

test('reads and changes the tabs of its own chat and reads the settings without a window', async () => {
  const run = openRun();
  const url = 'https://example.com/';
  assert.deepEqual(await run.call('switch_tab', { resourceId: 'page' }), { ok: true });
  assert.deepEqual(await run.call('close_tab', { resourceId: 'page' }), { ok: true });
  assert.deepEqual(await run.call('open_page', { url }), { resourceId: 'new', title: 'New', url });
  assert.deepEqual(changes, [
    ['select', { key: KEY, resourceId: 'page' }],
    ['close', KEY, 'page'],
    ['open', { key: KEY, url, contextResourceId: null, requestId: '8f47a924-30cf-4e94-8f3f-e33bcf128384' }],
  ]);
  const page = { id: 'page', kind: 'browser', title: 'Example', url, fields: null };
  assert.deepEqual(await run.call('read_resource', { resourceId: 'page' }), page);
  const card = { id: 'card', kind: 'record', title: '[NAME]', url: null, fields: { city: 'Oslo' } };
  assert.deepEqual(await run.call('read_resource', { resourceId: 'card' }), card);
  assert.deepEqual(await run.call('read_settings'), { theme: 'dark', keep_awake: true });
});

test('tells of a page that was listed but no longer open that what was typed there is gone', async (t) => {
  t.mock.method(workspace, 'openPage', async () => {
    resources = resources.with(0, { ...resources[0]!, live: { tabId: 'tab', loading: false } });
    return resources[0];
  });
  const run = openRun();
  const url = 'https://example.com/';
  const page = { resourceId: 'page', title: 'Example', url };
  const state = 'loaded anew: what was typed there is gone';
  assert.deepEqual(await run.call('open_page', { url }), { ...page, state });
  assert.deepEqual(await run.call('open_page', { url }), page);
});

const refusals: { tool: string; params: object; message: string }[] = [
  { tool: 'read_resource', params: { resourceId: 'x' }, message: "No tab 'x' in this workspace" },
  {
    tool: 'read_resource',
    params: { resourceId: 'cut' },
    message: "The record card 'cut' has no readable fields",
  },
  { tool: 'change_setting', params: { key: 'font', value: 'big' }, message: "Zivra cannot change 'font'" },
  {
    tool: 'change_setting',
    params: { key: 'theme', value: 'pink' },
    message: 'The theme is one of: light, dark, system',
  },
  {
    tool: 'change_setting',
    params: { key: 'keep_awake', value: 'true' },
    message: 'Keep awake is true or false',
  },
  ...['file:///etc/passwd', 'http://localhost:3000/', 'http://192.168.0.1/'].map((url) => ({
    tool: 'open_page',
    params: { url },
    message: 'unsupported-url: open_page opens only public http or https pages.',
  })),
];

test('refuses what it may not do before anything changes', async () => {
  const run = openRun();
  const asked = await run.openWindow();
  for (const { tool, params, message } of refusals) await assert.rejects(run.call(tool, params), { message });
  assert.deepEqual([asked, changes], [[], []]);
});

test('opens pages of this computer only in test mode, and other schemes never', async () => {
  const run = openRun({ isTestMode: true });
  await run.call('open_page', { url: 'http://localhost:3000/' });
  await assert.rejects(run.call('open_page', { url: 'file:///etc/passwd' }), /^Error: unsupported-url/);
  assert.equal(changes.length, 1);
});

test('a cancelled run and a run of no chat have no use of the tools', async () => {
  const run = openRun({ signal: AbortSignal.abort() });
  await run.openWindow();
  await assert.rejects(run.call('read_screen'), { message: 'Cancelled' });
  for (const tool of APP_CONTROL_TOOLS) {
    const call = tool.execute('call-1', {}, () => {}, {}, undefined, { abortSignal: undefined });
    await assert.rejects(call, { message: 'This run has no app context' });
  }
});

test('a cancelled run does not wait for a page that still loads', async (t) => {
  t.mock.method(workspace, 'openPage', () => new Promise(() => {}));
  const cancel = new AbortController();
  const opening = openRun({ signal: cancel.signal }).call('open_page', { url: 'https://example.com/' });
  cancel.abort();
  await assert.rejects(opening, { name: 'AbortError' });
});

test('every tool but open_page, which the browser offers, is named by one action', () => {
  const named = ZIVRA_CONNECTOR.actions.flatMap(({ tools = [] }) => tools);
  const unnamed = APP_CONTROL_TOOLS.filter(({ name }) => named.filter((it) => it === name).length !== 1);
  assert.deepEqual(
    unnamed.map(({ name }) => name),
    ['open_page'],
  );
});
