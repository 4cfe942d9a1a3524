/*
 * Watches the chat list and single conversations for React. Each followed conversation has one
 * entry in a module-wide map, with its latest result, its readers and its stop function. The first
 * reader opens the stream, each event replaces the result and tells the readers, and the last one
 * to leave closes it.
 */
import { useCallback, useSyncExternalStore } from 'react';
import type { ConversationView } from '../../src/shared/sdk/index.ts';
import { watchPlatform } from '../bridge/calls.ts';
import { useWatched } from '../bridge/use-watched.ts';
import type { ConversationListValue } from './open-chat.ts';

export type ConversationResult =
  { status: 'loading' | 'gone'; view?: undefined } | { status: 'ready'; view: ConversationView };

/**
 * One fixed object per state. React compares snapshots by identity, so a new object on each read
 * would make it render without end.
 */
const LOADING: ConversationResult = { status: 'loading' };
const GONE: ConversationResult = { status: 'gone' };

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
  // React subscribes anew whenever this function changes. Without the fixed identity, a lone
  // reader would close and reopen the stream on each render.
  const follow = useCallback(
    (onChange: () => void) => (conversationId ? followConversation(conversationId, onChange) : () => {}),
    [conversationId],
  );
  return useSyncExternalStore(follow, () => followedConversation(conversationId));
}

export function followedConversation(conversationId: string | null): ConversationResult {
  return followed.get(conversationId ?? '')?.result ?? LOADING;
}

interface FollowedConversation {
  result: ConversationResult;
  readers: Set<() => void>;
  stop(): void;
}

/** A conversation changes with each word of an answer, so all views of it share one stream. */
const followed = new Map<string, FollowedConversation>();

export function followConversation(conversationId: string, onChange: () => void): () => void {
  const conversation = followed.get(conversationId) ?? openConversation(conversationId);
  conversation.readers.add(onChange);
  // Call it once the reader is done; the entry lives as long as it has readers.
  return () => {
    conversation.readers.delete(onChange);
    if (conversation.readers.size > 0) return;
    conversation.stop();
    followed.delete(conversationId);
  };
}

function openConversation(conversationId: string): FollowedConversation {
  const conversation: FollowedConversation = { result: LOADING, readers: new Set(), stop() {} };
  const show = (result: ConversationResult) => {
    conversation.result = result;
    // Goes through a copy, since a reader may leave or join while it is told.
    for (const tell of [...conversation.readers]) tell();
  };
  // Stored before the watch begins, so that an event which comes at once already finds the entry;
  // until then stop does nothing.
  followed.set(conversationId, conversation);
  // A null conversation means that there is none under this id.
  const onView = ({ conversation: view }: { conversation: ConversationView | null }) =>
    show(view ? { status: 'ready', view } : GONE);
  conversation.stop = watchPlatform('conversations.get', { conversationId }, onView, () => show(GONE));
  return conversation;
}
