import { Navigate } from 'react-router';
import { useConversationList } from './conversations.ts';
import { chatPath, openChatId, readOpenChat } from './open-chat.ts';

/** Opens the chat that was open last. */
export function ChatRedirect() {
  const { list, failed, retry } = useConversationList();
  if (failed) {
    return (
      <div className="empty" role="alert">
        <p>Zivra could not load the chats.</p>
        <button type="button" className="button button-small" onClick={retry}>
          Try again
        </button>
      </div>
    );
  }
  if (!list) return <p role="status">Loading Chat…</p>;
  return <Navigate to={chatPath(openChatId(readOpenChat(), list))} replace />;
}
