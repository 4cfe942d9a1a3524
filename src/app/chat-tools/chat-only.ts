import { CHAT_APP_ID } from '../../platform/chat/index.ts';

/** The first thing that a tool of the chat checks: no other app may run it, whatever its profile selects. */
export function assertChat(appId: string | undefined): void {
  if (appId !== CHAT_APP_ID) throw new Error('This tool is for Chat only.');
}
