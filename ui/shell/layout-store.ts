import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { isPlainObject } from '../../src/shared/plain-object.ts';
import {
  isChatWorkspace,
  parseWorkspaceKey,
  WORKSPACE_ALL_ITEM,
  workspaceKey,
} from '../../src/shared/workspace-contracts.ts';
import { PANE_DEFAULT_WIDTH } from './pane-geometry.ts';

export interface PaneState {
  collapsed: boolean;
  width: number;
}

/** Which side of the chat page has all the room. */
export type ChatFocus = 'none' | 'workspace' | 'conversation';

export interface ShellLayout {
  railCollapsed: boolean;
  navHidden: boolean;
  chatListHidden: boolean;
  chatFocus: ChatFocus;
  /** By pane key. */
  panes: Record<string, PaneState>;
}

const LAYOUT_KEY = 'zivra-shell-layout';
const CHAT_PANE_KEY = workspaceKey('chat', WORKSPACE_ALL_ITEM);
const DEFAULT_PANE: PaneState = { collapsed: true, width: PANE_DEFAULT_WIDTH };
const CHAT_DEFAULT_PANE: PaneState = { collapsed: false, width: 460 };

/** The defaults when anything about the stored layout is wrong. */
export function readShellLayout(): ShellLayout {
  try {
    return parseShellLayout(JSON.parse(localStorage.getItem(LAYOUT_KEY) || '{}'));
  } catch {
    return parseShellLayout({});
  }
}

function parseShellLayout(stored: unknown): ShellLayout {
  const { railCollapsed, navHidden, chatListHidden, panes = {} } = plainObject(stored);
  return {
    railCollapsed: railCollapsed !== false,
    navHidden: navHidden === true,
    chatListHidden: chatListHidden === true,
    chatFocus: 'none', // the next start shows both sides again
    panes: Object.fromEntries(Object.entries(plainObject(panes)).map(([key, pane]) => [key, parsePane(pane)])),
  };
}

function parsePane(stored: unknown): PaneState {
  const { collapsed, width } = plainObject(stored);
  const isWidth = typeof width === 'number' && Number.isFinite(width) && width > 0;
  return { collapsed: collapsed !== false, width: isWidth ? width : PANE_DEFAULT_WIDTH };
}

function plainObject(value: unknown): Record<string, unknown> {
  if (!isPlainObject(value)) throw new Error('the stored layout is malformed');
  return value;
}

export function writeShellLayout(layout: ShellLayout): void {
  try {
    localStorage.setItem(LAYOUT_KEY, JSON.stringify(layout));
  } catch {
    // without storage the layout lasts as long as the page
  }
}

export const ShellLayoutStore = createStore<ShellLayout>(readShellLayout);
ShellLayoutStore.subscribe(writeShellLayout);

const { getState, setState } = ShellLayoutStore;

export const setRailCollapsed = (railCollapsed: boolean) => setState({ railCollapsed });
export const toggleRail = () => setRailCollapsed(!getState().railCollapsed);
export const setNavHidden = (navHidden: boolean) => setState({ navHidden });
export const toggleNav = () => setNavHidden(!getState().navHidden);
export const setChatFocus = (chatFocus: ChatFocus) => setState({ chatFocus });
export const setChatListHidden = (chatListHidden: boolean) => setState({ chatListHidden });
export const setPaneWidth = (key: string, width: number) => changePane(key, { width });

/** The workspace that lies over the page, where the window is too narrow for both. */
export const WorkspaceSheetStore = createStore<{ openKey: string | null }>(() => ({ openKey: null }));

export const openWorkspaceSheet = (openKey: string) => WorkspaceSheetStore.setState({ openKey });
export const closeWorkspaceSheet = () => WorkspaceSheetStore.setState({ openKey: null });

/** Also opens or closes the sheet, so that whoever asks for the workspace sees it in a narrow window, too. */
export function setPaneCollapsed(key: string, collapsed: boolean): void {
  changePane(key, { collapsed });
  if (collapsed) closeWorkspaceSheet();
  else openWorkspaceSheet(key);
}

/** Makes room for the workspace beside what the window shows. */
export function showWorkspace(key: string): void {
  setChatFocus('none');
  setPaneCollapsed(key, false);
}

export function hideWorkspace(key: string): void {
  if (getState().chatFocus === 'workspace') setChatFocus('none');
  setPaneCollapsed(key, true);
}

function changePane(key: string, change: Partial<PaneState>): void {
  const { panes } = getState();
  setState({ panes: { ...panes, [paneKey(key)]: { ...paneFor(panes, key), ...change } } });
}

/** The pane of a workspace, also of none. */
export function usePane(workspaceKey: string | null): PaneState {
  return useStore(ShellLayoutStore, ({ panes }) => paneFor(panes, workspaceKey));
}

/** All chats share one pane. */
export function paneKey(workspaceKey: string): string {
  return isChatWorkspace(workspaceKey) ? CHAT_PANE_KEY : workspaceKey;
}

export function paneFor(panes: Record<string, PaneState>, key: string | null): PaneState {
  if (key === null) return DEFAULT_PANE;
  const own = panes[paneKey(key)];
  if (own) return own;
  return isChatWorkspace(key) ? CHAT_DEFAULT_PANE : (panes[sharedPaneKey(key)] ?? DEFAULT_PANE);
}

/** The key whose pane holds for every item of the app that has none of its own. */
function sharedPaneKey(key: string): string {
  try {
    return workspaceKey(parseWorkspaceKey(key).app, WORKSPACE_ALL_ITEM);
  } catch {
    return key;
  }
}
