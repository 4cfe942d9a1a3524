import type { RunPrivacy, ToolContext } from '../../../platform/tool-base/index.ts';
import type { PhoneChatBrowser } from './phone-chat-browser.ts';

/** What the tools of one answer in the chat share. */
export interface ChatRun {
  runId: string;
  /** Of the conversation's own workspace. */
  workspaceKey: string;
  browser: PhoneChatBrowser;
  /** Its images show the current page, without the user's own values. */
  privacy: RunPrivacy;
}

export function chatRunOf({ phoneChat }: ToolContext): ChatRun | undefined {
  return phoneChat as ChatRun | undefined;
}
