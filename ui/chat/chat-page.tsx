/*
 * Turns the chat in the address into a page with the list of chats beside one conversation. The
 * address decides which chat is open: opening, starting and removing a chat navigate, and the new
 * slot then comes back down as a prop. Model picks and effort are held above the conversation, so
 * they survive when it is mounted anew for another chat. A chat that has just started keeps its
 * mounted view while its slot changes from the new-chat id to a real one.
 */
import { useEffect, useRef, useState } from 'react';
import { Navigate, useNavigate, useParams } from 'react-router';
import { useStore } from 'zustand';
import type { ThinkingLevel } from '../../src/shared/models/thinking-levels.ts';
import { callPlatform } from '../bridge/calls.ts';
import { classNames } from '../kit/index.ts';
import { usePendingInteractions } from '../shell/activity/index.ts';
import { ShellLayoutStore, setChatFocus, setChatListHidden } from '../shell/layout-store.ts';
import { picksOn } from './composer/model-choice.ts';
import { useChatModels } from './composer/use-chat-models.ts';
import { Conversation } from './conversation.tsx';
import { ConversationList } from './conversation-list.tsx';
import { useConversationList } from './conversations.ts';
import { focusMessageField } from './focus-message-field.ts';
import { type ChatSlot, chatPath, isConversationId, NEW_CHAT_ID, writeOpenChat } from './open-chat.ts';
import { forgetMessagesOfRemovedChats, forgetUnsentMessage } from './unsent-messages.ts';
import { useCompact } from './use-compact.ts';

export function ChatPage() {
  const { conversationId: slot = '' } = useParams();
  // Replacing the entry keeps the bad address out of the history, where Back would lead to it and
  // redirect again.
  if (slot !== NEW_CHAT_ID && !isConversationId(slot)) return <Navigate to="/chat" replace />;
  return <Chats slot={slot} />;
}

/** The list of chats beside the open one. What the user chose for a chat lasts as long as the page. */
function Chats({ slot }: { slot: ChatSlot }) {
  const navigate = useNavigate();
  const page = useRef<HTMLDivElement>(null);
  const showButton = useRef<HTMLButtonElement>(null);
  const hideButton = useRef<HTMLButtonElement>(null);
  const { list } = useConversationList();
  const pending = usePendingInteractions();
  const models = useChatModels();
  const { key, keepFor } = useConversationKey(slot);
  const [picks, setPicks] = useState<Record<ChatSlot, string>>({});
  const [effort, setEffort] = useState<ThinkingLevel>('medium');

  const isCompact = useCompact(page);
  const [isOverlayOpen, setOverlayOpen] = useState(false);
  const { chatFocus, chatListHidden } = useStore(ShellLayoutStore);
  // A compact page goes by the overlay flag and a wide one by the stored choice; chat focus hides
  // the list in both.
  const isListShown = chatFocus === 'none' && (isCompact ? isOverlayOpen : !chatListHidden);

  useEffect(() => writeOpenChat(slot), [slot]);
  useEffect(() => list && forgetMessagesOfRemovedChats(list), [list]);

  function open(next: ChatSlot) {
    setOverlayOpen(false);
    // The address would stay the same, so the click moves the focus instead.
    if (next === slot) focusMessageField();
    else navigate(chatPath(next));
  }

  // Clears each condition that can hide the list, so it appears whether the page is compact or
  // wide.
  function showList() {
    setChatFocus('none');
    setChatListHidden(false);
    setOverlayOpen(true);
    // The button is mounted with the list, so its ref is still empty until the next render; the
    // frame gives React time for that.
    requestAnimationFrame(() => hideButton.current?.focus());
  }

  function closeOverlay() {
    setOverlayOpen(false);
    requestAnimationFrame(() => showButton.current?.focus());
  }

  async function remove(conversationId: string) {
    // A failed call throws here, so the unsent message and the open page stay as they were.
    await callPlatform('conversations.remove', { conversationId });
    forgetUnsentMessage(conversationId);
    const isOpen = window.location.pathname === chatPath(conversationId); // the user may have gone on meanwhile
    if (isOpen) navigate(list ? chatPath(list.mainId) : '/chat', { replace: true });
  }

  return (
    <div ref={page} className={classNames('chat', isCompact && 'chat-compact')}>
      {isListShown && (
        <ConversationList
          list={list}
          openId={slot === NEW_CHAT_ID ? null : slot}
          onOpen={open}
          onNew={() => open(NEW_CHAT_ID)}
          onHide={() => {
            setChatListHidden(true);
            closeOverlay();
          }}
          onEscape={isCompact ? closeOverlay : undefined}
          onRemove={remove}
          hideButton={hideButton}
        />
      )}
      <Conversation
        key={key}
        slot={slot}
        isMain={slot === list?.mainId}
        pending={pending}
        models={models}
        pick={picks[slot]}
        onPick={(ref) => setPicks((last) => ({ ...last, [slot]: ref }))}
        onReplace={(connectionId, added) => setPicks((last) => picksOn(added, connectionId, last))}
        effort={effort}
        onEffort={setEffort}
        onShowList={isListShown ? null : showList}
        showButton={showButton}
        onStarted={(conversationId) => {
          // Moves the pick from the new-chat slot to the real id, so the started chat keeps its
          // model and the next new chat begins without one.
          setPicks(({ [NEW_CHAT_ID]: pick, ...others }) => (pick ? { ...others, [conversationId]: pick } : others));
          // Has to be recorded along with the navigation: otherwise the key would become the
          // conversation id and React would remount the view, losing its local state.
          keepFor(conversationId);
          navigate(chatPath(conversationId), { replace: true });
        }}
      />
    </div>
  );
}

/** Each chat has a view of its own. Only a new one keeps it as a conversation, since the user may be writing on. */
function useConversationKey(slot: ChatSlot) {
  const [newChat, setNewChat] = useState({ key: 0, conversationId: '' });
  const [lastSlot, setLastSlot] = useState(slot);
  // Setting state during render makes React render again before the children, so no view appears
  // under an outdated key.
  if (lastSlot !== slot) {
    setLastSlot(slot);
    if (slot === NEW_CHAT_ID) setNewChat({ key: newChat.key + 1, conversationId: '' });
  }
  // Example: going from chat `a` to a new one raises the key from 0 to 1. When that chat starts as
  // `b`, slot and `conversationId` match and the key stays 1. Opening `a` again gives the key `a`,
  // hence another view.
  return {
    key: slot === NEW_CHAT_ID || slot === newChat.conversationId ? newChat.key : slot,
    keepFor: (conversationId: string) => setNewChat({ key: newChat.key, conversationId }),
  };
}
