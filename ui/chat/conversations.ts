import { useCallback, useEffect, useState } from 'react';
import type { ConversationView } from '../../src/shared/sdk/index.ts';
import { watchPlatform } from '../bridge/calls.ts';
import type { ConversationListValue } from './open-chat.ts';
import { reuseEqual } from './reuse-equal.ts';

export type ConversationResult =
  { status: 'loading' | 'gone'; view?: undefined } | { status: 'ready'; view: ConversationView };

const LOADING: ConversationResult = { status: 'loading' };
const GONE: ConversationResult = { status: 'gone' };

export function isConversationBusy({ state }: ConversationView): boolean {
  return state === 'running' || state === 'waiting';
}

/** Follows the list of chats. After a failure the last list stays, and `retry` asks again. */
export function useConversationList() {
  const [list, setList] = useState<ConversationListValue>();
  const [failed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt opens a new watch
  useEffect(() => {
    const onList = (value: ConversationListValue) => {
      setList((last) => reuseEqual(last, value));
      setFailed(false);
    };
    return watchPlatform('conversations.watch', {}, onList, () => setFailed(true));
  }, [attempt]);

  const retry = useCallback(() => setAttempt((last) => last + 1), []);
  return { list, failed, retry };
}

/** Follows one conversation. What did not change keeps its identity, so that only the growing answer is drawn again. */
export function useConversation(conversationId: string | null): ConversationResult {
  const [latest, setLatest] = useState({ conversationId, result: LOADING });

  useEffect(() => {
    if (!conversationId) return;
    const show = (result: ConversationResult) => setLatest((last) => reuseEqual(last, { conversationId, result }));
    return watchPlatform(
      'conversations.get',
      { conversationId },
      ({ conversation }) => show(conversation ? { status: 'ready', view: conversation } : GONE),
      () => show(GONE),
    );
  }, [conversationId]);

  return latest.conversationId === conversationId ? latest.result : LOADING;
}
