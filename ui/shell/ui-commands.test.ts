/*
 * Checks the command runner against a recording shell and a store of three sample apps. Each entry
 * in the tables becomes one test: the first table gives the expected call or result, the second
 * the exact error message. Both go through run, which hands the runner a fresh shell and returns
 * what came of it. The apps are set once at load, and the tests share them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { AppsStore } from './apps-store.ts';
import { type ShellContext, UiCommandRunner } from './ui-commands.ts';

/**
 * Lower case matters: the same path in upper case is expected to give no workspace key.
 */
const CHAT = 'chat/6f1c1a52-6f0b-4b7c-9d3e-0b9f6f1c1a52';
/**
 * Ready, with views, so going to it leads to its first view, /apps/notes/main.
 */
const notes = { id: 'notes', name: 'Notes', desiredState: 'enabled', state: 'ready', revision: '1' };
/**
 * Still loading and without views, so its path is expected to stop at /apps/lists.
 */
const loading = { ...notes, id: 'lists', name: 'Lists', state: 'loading' };
/**
 * Expected to be refused by name, although the store holds it.
 */
const removed = { ...notes, id: 'old', desiredState: 'removed' };
AppsStore.setState({
  apps: [
    { ...notes, views: [{ name: 'main' }, { name: 'a b' }] },
    { ...loading, views: [] },
    { ...removed, views: [] },
  ] as unknown as AppSummary[],
});

/** The result of a command, and what it did to the shell. */
async function run(command: string, args: object, pathname = '/settings') {
  // Each entry is the name of a shell method followed by its arguments, as in ['setNavHidden',
  // false].
  const done: unknown[] = [];
  const note =
    (name: string) =>
    (...values: unknown[]) =>
      void done.push([name, ...values]);
  const shell = {
    pathname,
    navigate: note('navigate'),
    setNavHidden: note('setNavHidden'),
    setRailCollapsed: note('setRailCollapsed'),
    setPaneCollapsed: note('setPaneCollapsed'),
    saveSetting: async (...values) => note('saveSetting')(...values),
  } satisfies ShellContext;
  const result = await UiCommandRunner({ id: '1', command, args } as Parameters<typeof UiCommandRunner>[0], shell);
  // A recorded call wins over the result. Only commands that leave the shell alone, such as
  // read_screen, are compared by what they return.
  return done.length > 0 ? done[0] : result;
}

/**
 * In does, an array is the recorded shell call and an object is the result. Without at, the
 * command runs on /settings.
 */
const cases: { command: string; args: object; at?: string; does: unknown }[] = [
  { command: 'read_screen', args: {}, at: `/${CHAT}`, does: { path: `/${CHAT}`, app: null, workspaceKey: CHAT } },
  {
    command: 'read_screen',
    args: {},
    at: '/apps/notes/main',
    does: { path: '/apps/notes/main', app: 'notes', workspaceKey: null },
  },
  {
    command: 'read_screen',
    args: {},
    at: `/${CHAT.toUpperCase()}`,
    does: { path: `/${CHAT.toUpperCase()}`, app: null, workspaceKey: null },
  },
  { command: 'go_to_app', args: { app: 'phone-chat', key: CHAT }, does: ['navigate', `/${CHAT}`] },
  { command: 'go_to_app', args: { app: 'chat', key: 'notes/all' }, does: ['navigate', '/chat'] },
  { command: 'go_to_app', args: { app: 'notes' }, does: ['navigate', '/apps/notes/main'] },
  { command: 'go_to_app', args: { app: 'lists' }, does: ['navigate', '/apps/lists'] },
  { command: 'open_item', args: { app: 'notes', view: 'main' }, does: ['navigate', '/apps/notes/main'] },
  { command: 'set_app_nav', args: { visible: true }, does: ['setNavHidden', false] },
  { command: 'set_sidebar', args: { expanded: 'true' }, does: ['setRailCollapsed', true] },
  { command: 'set_workspace_open', args: { key: 'notes/1', open: true }, does: ['setPaneCollapsed', 'notes/1', false] },
  { command: 'set_workspace_open', args: { open: false }, at: `/${CHAT}`, does: ['setPaneCollapsed', CHAT, true] },
  { command: 'set_setting', args: { key: 'keep_awake', value: true }, does: ['saveSetting', 'keep_awake', true] },
];

for (const { command, args, at, does } of cases) {
  test(`${command} ${JSON.stringify(args)} at ${at ?? '/settings'}`, async () => {
    assert.deepEqual(await run(command, args, at), does);
  });
}

/**
 * These run on /settings, which has no workspace to fall back on. The view 'a b' does exist in the
 * sample app and is refused for its space alone.
 */
const refusals: { command: string; args: object; message: string }[] = [
  { command: 'go_to_app', args: { app: 'old' }, message: "Unknown app 'old'" },
  { command: 'open_item', args: { app: 'notes', view: 'a b' }, message: "Notes has no view 'a b'" },
  { command: 'open_item', args: { app: 'lists', view: 'main' }, message: "Lists has no view 'main'" },
  { command: 'set_workspace_open', args: { open: true }, message: 'This screen has no workspace' },
  {
    command: 'set_setting',
    args: { key: 'theme', value: 'blue' },
    message: 'The theme is one of: light, dark, system',
  },
  { command: 'restart', args: {}, message: "Unknown command 'restart'" },
];

for (const { command, args, message } of refusals) {
  test(`refuses ${command} ${JSON.stringify(args)}`, () => assert.rejects(run(command, args), { message }));
}
