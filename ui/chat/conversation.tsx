/*
 * Joins the head, the thread and the composer of one chat around a single watched view. The slot
 * is a conversation id or the mark of a new chat, which has no id until its first message is sent.
 * The unsent message object links the parts: this component gives it a send function, and both the
 * composer and the thread's suggestions use that object. Sent text is not added here; the thread
 * renders what the watched view holds.
 */
import { type Ref, useEffect, useMemo, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import type { ThinkingLevel } from '../../src/shared/models/thinking-levels.ts';
import type { ChatModelList, PendingInteraction } from '../../src/shared/sdk/index.ts';
import { callPlatform } from '../bridge/calls.ts';
import { Button } from '../kit/index.ts';
import { ChatThread } from './chat-thread.tsx';
import { ChatComposer } from './composer/chat-composer.tsx';
import type { Account } from './composer/model-choice.ts';
import { ConversationHead } from './conversation-head.tsx';
import { isConversationBusy, useConversation } from './conversations.ts';
import { focusMessageField } from './focus-message-field.ts';
import { type ChatSlot, NEW_CHAT_ID } from './open-chat.ts';
import { keepNewMessageFor, unsentMessage } from './unsent-messages.ts';

interface ConversationProps {
  slot: ChatSlot;
  isMain: boolean;
  pending: PendingInteraction[];
  models: ChatModelList | undefined;
  pick: string | undefined;
  onPick(ref: string): void;
  onReplace(connectionId: string, added: Account): void;
  effort: ThinkingLevel;
  onEffort(level: ThinkingLevel): void;
  /** Null while the list is shown. */
  onShowList: (() => void) | null;
  showButton: Ref<HTMLButtonElement>;
  /** The first message of a new chat has made it a conversation. */
  onStarted(conversationId: string): void;
}

/** One chat: its head, its thread and the composer. */
export function Conversation(props: ConversationProps) {
  const { slot, pick, effort, onStarted } = props;
  const conversationId = slot === NEW_CHAT_ID ? null : slot;
  const navigate = useNavigate();
  // Without an id the status stays loading, which is why the thread below also checks the id
  // before it shows itself as loading.
  const { status, view } = useConversation(conversationId);
  const isGone = status === 'gone';
  const hiddenTexts = useMemo(() => view?.messages.flatMap((it) => it.redactedText ?? []) ?? [], [view]);

  // Tells a send that ends late whether this chat is still on screen. The effect sets it to true
  // on each run, because React's strict mode runs the cleanup and then the effect again on the
  // same ref.
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
    return () => {
      isShown.current = false;
    };
  }, []);

  const questions = props.pending.filter(({ kind }) => kind === 'question').map(({ id }) => id);
  // The first pending question in the order of the thread, not of the pending list: with q2 and q1
  // pending and q1 named earlier in the messages, it is q1.
  const question = view?.messages.flatMap((it) => it.interactionIds).find((id) => questions.includes(id));

  // Looked up once per mount; a changed slot without a new mount would keep the earlier message.
  const [message] = useState(() => unsentMessage(slot));
  // Has no dependency list on purpose: it runs after each render, so send uses the latest model,
  // effort and conversation id.
  useEffect(() => {
    message.send = async (text, requestKey) => {
      const request = { conversationId, text, model: pick ?? null, requestKey, thinkingLevel: effort };
      const sent = await callPlatform('chat.send', request);
      // A chat with an id needs no more. For a new one, a user who has left meanwhile is not
      // pulled back into it.
      if (conversationId || !isShown.current) return;
      keepNewMessageFor(sent.conversationId);
      onStarted(sent.conversationId);
    };
  });

  return (
    <div className="conversation">
      <ConversationHead
        title={conversationId ? (view?.title ?? (props.isMain ? 'Main' : '')) : 'New chat'}
        conversationId={conversationId}
        hiddenTexts={hiddenTexts}
        onShowList={props.onShowList}
        showButton={props.showButton}
      />
      {isGone ? (
        <div className="thread empty">
          <p>This chat is gone.</p>
          <Button size="sm" onClick={() => navigate('/chat')}>
            Open Main
          </Button>
        </div>
      ) : (
        <ChatThread
          view={view}
          loading={conversationId !== null && status === 'loading'}
          pending={props.pending}
          onSuggest={(text) => {
            // While the chat is busy the suggestion is not sent, but the field still gets the
            // focus. A new chat has no view and counts as free.
            if (!view || !isConversationBusy(view)) void message.sender.submit(text);
            focusMessageField();
          }}
        />
      )}
      <ChatComposer
        view={view}
        models={props.models}
        pick={pick}
        onPick={props.onPick}
        onReplace={props.onReplace}
        effort={effort}
        onEffort={props.onEffort}
        hiddenTexts={hiddenTexts}
        disabled={isGone}
        question={question}
        message={message}
        onStop={() => {
          if (conversationId) callPlatform('chat.cancel', { conversationId }).catch(() => {}); // the view tells
        }}
      />
    </div>
  );
}
