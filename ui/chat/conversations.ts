import type { ConversationView } from '../../src/shared/sdk/index.ts';
import { watchPlatform } from '../bridge/calls.ts';
import { useWatched } from '../bridge/use-watched.ts';
import type { ConversationListValue } from './open-chat.ts';

export type ConversationResult =
  { status: 'loading' | 'gone'; view?: undefined } | { status: 'ready'; view: ConversationView };

export function isConversationBusy({ state }: ConversationView): boolean {
  return state === 'running' || state === 'waiting';
}

/** After a failure the last list stays. */
export function useConversationList() {
  const { value, hasEnded, watchAgain } = useWatched<ConversationListValue>('conversations', (onValue, onEnd) =>
    watchPlatform('conversations.watch', {}, onValue, onEnd),
  );
  return { list: value, failed: hasEnded, retry: watchAgain };
}

/** A chat that has not been sent yet has no id, and stays loading. */
export function useConversation(conversationId: string | null): ConversationResult {
  const { value, hasEnded } = useWatched<{ conversation: ConversationView | null }>(conversationId, (onValue, onEnd) =>
    watchPlatform('conversations.get', { conversationId: conversationId! }, onValue, onEnd),
  );
  if (hasEnded || value?.conversation === null) return { status: 'gone' };
  return value ? { status: 'ready', view: value.conversation } : { status: 'loading' };
}
