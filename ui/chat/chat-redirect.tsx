import { Navigate } from 'react-router';
import { Button, Spinner } from '../kit/index.ts';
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
      <div className="chat empty">
        <p className="loading" role="status">
          <Spinner />
          Loading Chat…
        </p>
      </div>
    );
  }
  return <Navigate to={chatPath(openChatId(readOpenChat(), list))} replace />;
}
