import { useEffect } from 'react';
import { Navigate, useParams } from 'react-router';
import { ChatThread } from './chat-thread.tsx';
import { useConversation } from './conversations.ts';
import { isConversationId, NEW_CHAT_ID, writeOpenChat } from './open-chat.ts';

export function ChatPage() {
  const { conversationId: slot = '' } = useParams();
  if (slot !== NEW_CHAT_ID && !isConversationId(slot)) return <Navigate to="/chat" replace />;
  return <OpenChat slot={slot} />;
}

function OpenChat({ slot }: { slot: string }) {
  const conversationId = slot === NEW_CHAT_ID ? null : slot;
  const { status, view } = useConversation(conversationId);
  useEffect(() => writeOpenChat(slot), [slot]);
  return (
    <div className="conversation">
      <header className="conversation-head">
        <h1 className="ellipsis">{conversationId ? view?.title : 'New chat'}</h1>
      </header>
      <ChatThread view={view} loading={conversationId !== null && status === 'loading'} />
    </div>
  );
}
