import { useEffect } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { Button, Loading } from '../kit/index.ts';
import { useConversationList } from './conversations.ts';
import { chatPath, openChatId, readOpenChat } from './open-chat.ts';

/** Opens the chat that was open last, unless the user has gone on before the chats were there. */
export function ChatRedirect({ isLeft }: { isLeft(): boolean }) {
  const { list, failed, retry } = useConversationList();
  const navigate = useNavigate();
  const { key } = useLocation(); // another when the user comes back at once
  // biome-ignore lint/correctness/useExhaustiveDependencies: each visit opens a chat
  useEffect(() => {
    if (list && !isLeft()) navigate(chatPath(openChatId(readOpenChat(), list)), { replace: true });
  }, [list, key]);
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
  if (list) return null;
  return (
    <div className="chat empty">
      <Loading role="status">Loading Chat…</Loading>
    </div>
  );
}
