/** The item of the key under which all chats share one pane layout. */
export const WORKSPACE_ALL_ITEM = 'all';

/** The largest detail of a record card, in bytes of UTF-8. */
export const RECORD_DETAIL_BYTES = 16 * 1024;

/** Ends a detail that was cut to that size. */
export const RECORD_DETAIL_CUT = '…[cut at 16 KiB]';

const APP = /^[a-z][a-z0-9-]*$/;
const ITEM = /^[A-Za-z0-9._:-]+$/;

export function workspaceKey(app: string, item: string): string {
  if (!APP.test(app) || !ITEM.test(item)) throw new Error('invalid-workspace-key');
  return `${app}/${item}`;
}

export function parseWorkspaceKey(key: string): { app: string; item: string } {
  const [, app = '', item = ''] = /^([^/]*)\/(.*)$/s.exec(key) ?? [];
  workspaceKey(app, item);
  return { app, item };
}

export function chatWorkspaceKey(conversationId: string): string {
  return workspaceKey('chat', conversationId);
}

/** True for every key of a chat, the shared pane layout included. */
export function isChatWorkspace(key: string): boolean {
  return key.startsWith('chat/');
}
