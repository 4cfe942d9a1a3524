/*
 * Builds a tool from a name, an action and a reading function, whose awaited result goes back to
 * the model as JSON.
 */
import type { HostTool } from '../../capabilities/harness/index.ts';
import { CHAT_APP_ID } from '../../platform/chat/index.ts';
import { EmptyArgs } from '../../platform/registry/index.ts';
import { assertChat } from './chat-only.ts';
import { jsonResult } from './json-result.ts';

/** A tool without arguments that only the chat may use. */
export function chatRead(name: string, action: string, description: string, read: () => unknown): HostTool {
  return {
    appId: CHAT_APP_ID,
    actions: [action],
    tool: {
      name,
      label: name,
      description,
      parameters: EmptyArgs,
      async execute(_toolCallId, _args, _onUpdate, { appId }) {
        // Comes before the read, so a run of another app, or without one, gets nothing.
        assertChat(appId);
        return jsonResult(await read());
      },
    },
  };
}
