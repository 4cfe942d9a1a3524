import type { ConversationView } from '../../src/shared/sdk/index.ts';
import { PrivateText } from './private-text.tsx';

export function ChatThread({ view, loading }: { view: ConversationView | undefined; loading: boolean }) {
  if (loading) return <p role="status">Loading the chat…</p>;
  return (
    <div className="thread">
      {view?.messages.map(({ id, role, redactedText, text }) => (
        <article key={id} className={role === 'user' ? 'message message-user' : 'message'}>
          <PrivateText text={redactedText ?? text} />
        </article>
      ))}
    </div>
  );
}
