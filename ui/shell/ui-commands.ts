import { CHAT_APPS, CHAT_PATH, checkUiSetting } from '../../src/shared/interface/ui-commands.ts';
import type { UiCommand, UiCommands } from '../../src/shared/platform-contracts/app-control.ts';
import { AppsStore } from './apps-store.ts';
import { isHiddenApp } from './hidden-apps.ts';
import { type AppNavItem, appForPath, appNavItems, workspaceKeyForPath } from './nav-items.ts';

/** What a command may do to the shell. */
export interface ShellContext {
  pathname: string;
  navigate(path: string): void;
  setNavHidden(flag: boolean): void;
  setRailCollapsed(flag: boolean): void;
  setPaneCollapsed(workspaceKey: string, flag: boolean): void;
  saveSetting(key: string, value: unknown): Promise<void>;
}

const VIEW_NAME = /^[A-Za-z0-9_-]{1,128}$/;
/**
 * A lower-case name, one slash, then at least one character: 'notes/1' fits, 'Notes/1' and
 * 'notes/' do not.
 */
const WORKSPACE_KEY = /^[a-z][a-z0-9-]*\/[A-Za-z0-9._:-]+$/;

const DONE = { ok: true } as const;

/**
 * Runs one command and gives its result. The messages of its errors are for the agent. The types say what the
 * agent's tools send; whatever else arrives chooses the quieter state: hidden, collapsed, closed.
 */
export async function UiCommandRunner(
  { command, args }: UiCommand,
  shell: ShellContext,
): Promise<UiCommands[keyof UiCommands]['result']> {
  switch (command) {
    case 'read_screen':
      return {
        path: shell.pathname,
        app: appForPath(shell.pathname)?.id ?? null,
        workspaceKey: workspaceKeyForPath(shell.pathname),
      };
    case 'go_to_app': {
      const isChat = CHAT_APPS.some((app) => app === args.app);
      // Chat apps have no lookup by id: they lead to the chat of the key, or to the chat's start
      // page.
      shell.navigate(isChat ? chatPathForKey(args.key) : findCommandApp(args.app).path);
      return DONE;
    }
    case 'open_item':
      shell.navigate(viewPath(args.app, args.view));
      return DONE;
    case 'set_app_nav':
      shell.setNavHidden(args.visible !== true);
      return DONE;
    case 'set_sidebar':
      shell.setRailCollapsed(args.expanded !== true);
      return DONE;
    case 'set_workspace_open': {
      // A missing or malformed key falls back to the workspace of the current screen instead of
      // failing.
      const key = matching(WORKSPACE_KEY, args.key) ?? workspaceKeyForPath(shell.pathname);
      if (!key) throw new Error('This screen has no workspace');
      shell.setPaneCollapsed(key, args.open !== true);
      return DONE;
    }
    case 'set_setting':
      // Throws on a bad value, such as the theme 'blue', so nothing is saved then.
      checkUiSetting(args.key, args.value);
      await shell.saveSetting(args.key, args.value);
      return DONE;
    default:
      // The satisfies check stops compilation when a command has no case. At run time an unknown
      // name still ends here.
      throw new Error(`Unknown command '${command satisfies never}'`);
  }
}

/**
 * With 'notes/all' the path /notes/all names no workspace, so the result is CHAT_PATH.
 */
export function chatPathForKey(key: unknown): string {
  const path = `/${key}`; // the workspace of a chat is named like its route
  return workspaceKeyForPath(path) ? path : CHAT_PATH;
}

function viewPath(appId: unknown, view: unknown): string {
  const { id, label } = findCommandApp(appId);
  const app = AppsStore.getState().apps.find((it) => it.id === id);
  // Null for a malformed name, which equals no view's name, so both kinds of bad view end in the
  // same error.
  const name = matching(VIEW_NAME, view);
  if (!app?.views.some((it) => it.name === name)) throw new Error(`${label} has no view '${view}'`);
  return `/apps/${id}/${name}`;
}

export function findCommandApp(appId: unknown): AppNavItem {
  const item = appNavItems().find(({ id }) => id === appId && !isHiddenApp(id));
  if (!item) throw new Error(`Unknown app '${appId}'`);
  return item;
}

function matching(pattern: RegExp, value: unknown): string | null {
  return typeof value === 'string' && pattern.test(value) ? value : null;
}
