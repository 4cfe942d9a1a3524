import { Navigate } from 'react-router';
import { Button } from '../kit/index.ts';
import { useConversationList } from './conversations.ts';
import { chatPath, openChatId, readOpenChat } from './open-chat.ts';

/** Opens the chat that was open last. */
export function ChatRedirect() {
  const { list, failed, retry } = useConversationList();
  if (failed) {
    return (
      <div className="chat empty" role="alert">
        <p>Zivra could not load the chats.</p>
        <Button size="sm" onClick={retry}>
          Try again
        </Button>
      </div>
    );
  }
  if (!list) {
    return (
      <p className="chat empty loading" role="status">
        Loading Chat…
      </p>
    );
  }
  return <Navigate to={chatPath(openChatId(readOpenChat(), list))} replace />;
}
