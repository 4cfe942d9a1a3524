/*
 * Sends one chat message from inside the driven page, then watches its conversation until the
 * state is no longer `running`.
 */
import { randomUUID } from 'node:crypto';
import type { ConversationView } from '../src/shared/sdk/index.ts';
import type { DrivenPage } from './driver/page.ts';

/** Has the scripted model make these calls, and gives the conversation when it has answered. */
export function ask(ui: DrivenPage, conversationId: string | null, calls: string[]): Promise<ConversationView> {
  // Each call becomes a line of the message. With a null id, the conversation to watch is known
  // from the result of the sending.
  const message = { conversationId, text: calls.join('\n'), model: null, requestKey: randomUUID() };
  return ui.evaluate(`(async () => {
    const { result } = await platform.call('chat.send', ${JSON.stringify(message)});
    const { conversationId } = result;
    return new Promise((resolve) => {
      platform.watch('conversations.get', { conversationId }, ({ conversation }) => {
        if (conversation.state !== 'running') resolve(conversation);
      });
    });
  })()`);
}
