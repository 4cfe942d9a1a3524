/*
 * Renders the side list of chats with its search, its groups and the question before a removal.
 * The list from the parent is first searched and then grouped into the main chat, today's and
 * earlier ones. A row's remove button merely stores the id in state; that opens the panel, and
 * onRemove runs once the user confirms there.
 */
import { PanelLeftClose, Search, SquarePen } from 'lucide-react';
import { type Ref, useState } from 'react';
import type { ConversationSummary } from '../../src/shared/sdk/index.ts';
import { IconButton, inputClass, Wordmark } from '../kit/index.ts';
import { ConversationRow } from './conversation-row.tsx';
import { groupConversations, searchConversations } from './group-conversations.ts';
import type { ConversationListValue } from './open-chat.ts';
import { RemoveChatPanel } from './remove-chat-panel.tsx';

/**
 * Stands in while the list is undefined, so the head, the New chat button and the search show
 * before any chats arrive.
 */
const NO_CHATS: ConversationListValue = { mainId: '', conversations: [] };

export function ConversationList({
  list = NO_CHATS,
  openId,
  onOpen,
  onNew,
  onHide,
  onEscape,
  onRemove,
  hideButton,
}: {
  list: ConversationListValue | undefined;
  openId: string | null;
  onOpen(id: string): void;
  onNew(): void;
  onHide(): void;
  /** Where the list lies over the conversation. */
  onEscape: (() => void) | undefined;
  /** Rejects with what the user is told. */
  onRemove(id: string): Promise<void>;
  hideButton?: Ref<HTMLButtonElement>;
}) {
  const [search, setSearch] = useState('');
  // Id of the chat that the user is asked about, or null. It is also passed to the search, so that
  // row stays visible while the question is open.
  const [removing, setRemoving] = useState<string | null>(null);
  // The date is taken on each render, so a chat moves from Today to Earlier with the first render
  // after midnight.
  const { main, today, earlier } = groupConversations(searchConversations(list, search, removing), new Date());

  const rowOf = (conversation: ConversationSummary) => ({
    conversation,
    open: conversation.id === openId,
    asked: conversation.id === removing,
    onOpen,
    onRemove: setRemoving,
  });
  // An empty group gives no heading at all.
  const section = (name: string, conversations: ConversationSummary[]) =>
    conversations.length > 0 && (
      <section aria-label={name}>
        <h2 className="rail-label">{name}</h2>
        <ul>
          {conversations.map((it) => (
            <ConversationRow key={it.id} {...rowOf(it)} />
          ))}
        </ul>
      </section>
    );

  return (
    <nav className="chat-list" aria-label="Chats" onKeyDown={({ key }) => key === 'Escape' && onEscape?.()}>
      <header className="chat-list-head">
        <Wordmark height={24} />
        <IconButton ref={hideButton} label="Hide chat list" icon={<PanelLeftClose />} onClick={onHide} />
      </header>
      {main && <ConversationRow {...rowOf(main)} main />}
      <button type="button" className="chat-row chat-new" onClick={onNew}>
        <SquarePen />
        New chat
      </button>
      <div className="field-with-icon">
        <Search />
        <input
          className={inputClass}
          aria-label="Search chats"
          placeholder="Search my chats"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
      </div>
      <div className="chat-groups">
        {section('Today', today)}
        {section('Earlier', earlier)}
        {search.trim() && today.length + earlier.length === 0 && (
          <p className="chat-list-empty" role="status">
            No chats match that
          </p>
        )}
        {list.hasMore && <p className="chat-list-end">Older chats are not listed.</p>}
      </div>
      {removing && (
        <RemoveChatPanel
          key={removing}
          onKeep={() => setRemoving(null)}
          onRemove={async () => {
            // A rejection skips the next step, so the question stays open, and passes on to the
            // panel.
            await onRemove(removing);
            // The user may have asked about another chat during the wait. If A is removed while
            // the state already holds B, B stays and its panel remains open.
            setRemoving((asked) => (asked === removing ? null : asked));
          }}
        />
      )}
    </nav>
  );
}
