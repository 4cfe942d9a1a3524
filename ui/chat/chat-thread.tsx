/*
 * Shows a conversation as a loading note, a welcome or its messages, and announces changes of its
 * state to screen readers. Each new view renders the whole list again, so the values handed to the
 * memoized messages are kept identical where nothing changed. The file changes are therefore
 * derived from the tool calls alone and shared by all messages.
 */
import { useMemo, useRef, useState } from 'react';
import type { ConversationView, MessageView, PendingInteraction } from '../../src/shared/sdk/index.ts';
import { reuseEqual } from '../bridge/reuse-equal.ts';
import { Loading } from '../kit/index.ts';
import { ChatMessage } from './chat-message.tsx';
import { ChatWelcome } from './chat-welcome.tsx';
import { isConversationBusy } from './conversations.ts';
import { useStayAtEnd } from './stay-at-end.ts';
import { fileChangesFromTools } from './tools/file-changes.ts';

interface ChatThreadProps {
  view: ConversationView | undefined;
  loading: boolean;
  pending: PendingInteraction[];
  onSuggest(text: string): void;
}

export function ChatThread({ view, loading, pending, onSuggest }: ChatThreadProps) {
  if (loading) {
    return (
      <div className="thread empty">
        <Loading role="status">Loading the chat…</Loading>
      </div>
    );
  }
  // A missing view and one without messages both end here.
  if (!view?.messages.length) return <ChatWelcome onSuggest={onSuggest} />;
  return <Messages view={view} pending={pending} />;
}

function Messages({ view, pending }: { view: ConversationView; pending: PendingInteraction[] }) {
  const { id, messages } = view;
  // This id changes with a new message from the user, not while an answer grows.
  const thread = useStayAtEnd(messages.findLast(({ role }) => role === 'user')?.id);
  const changes = useFileChanges(messages);
  // Just the last message can be working; when the conversation is not busy, undefined matches no
  // id.
  const workingId = isConversationBusy(view) ? messages.at(-1)?.id : undefined;
  return (
    <>
      <SpokenState state={view.state} />
      <div ref={thread} className="thread">
        <div>
          {view.hasMore && <p className="thread-start">Older messages are not shown.</p>}
          {messages.map((message) => (
            <ChatMessage
              key={message.id}
              message={message}
              conversationId={id}
              pending={pending}
              working={message.id === workingId}
              changes={changes}
            />
          ))}
        </div>
      </div>
    </>
  );
}

const SPOKEN_STATES: Record<ConversationView['state'], string> = {
  running: '',
  waiting: 'Zivra needs you.',
  idle: 'Zivra has answered.',
  error: 'Zivra could not answer.',
};

/** Tells a screen reader once what others see happen in the thread. A growing answer would be read word by word. */
function SpokenState({ state }: Pick<ConversationView, 'state'>) {
  // Nothing is spoken for the state found on opening. Once it has changed, the flag stays set, so
  // idle, running, idle announces the second idle although it equals the first.
  const [isNews, setIsNews] = useState(false);
  const [first] = useState(state);
  if (!isNews && state !== first) setIsNews(true);
  return (
    <p className="sr-only" role="status">
      {isNews && SPOKEN_STATES[state]}
    </p>
  );
}

/** Reads the recorded calls again when one of them changed, not with each word of an answer. */
function useFileChanges(messages: MessageView[]) {
  const last = useRef<Pick<MessageView, 'id' | 'tools'>[]>([]);
  // The mapped array is new on each render. Where ids and tools are equal to the last ones,
  // `reuseEqual` returns the former array, and the memo below holds.
  const calls = reuseEqual(
    last.current,
    messages.map(({ id, tools }) => ({ id, tools })),
  );
  // Without this the comparison would always be with the empty first list, and each word of an
  // answer would recompute the changes.
  last.current = calls;
  return useMemo(() => fileChangesFromTools(calls), [calls]);
}
