/*
 * Renders one chat in the list, either as the main chat's large button or as a list item with a
 * remove button. Both forms open the chat by id and share the state badge.
 */
import { ChevronRight, MessageCircle, X } from 'lucide-react';
import type { ConversationSummary } from '../../src/shared/sdk/index.ts';
import { Badge, type BadgeTone, classNames, Spinner } from '../kit/index.ts';

type ConversationState = ConversationSummary['state'];

/**
 * States without an entry, such as idle, get no badge.
 */
const CONVERSATION_STATE_BADGES: Partial<Record<ConversationState, { text: string; tone: BadgeTone }>> = {
  running: { text: 'Working', tone: 'accent' },
  waiting: { text: 'Needs you', tone: 'amber' },
  error: { text: 'Error', tone: 'red' },
};

export function ConversationRow({
  conversation: { id, title, state },
  open,
  asked,
  main = false,
  onOpen,
  onRemove,
}: {
  conversation: ConversationSummary;
  open: boolean;
  /** The user is asked whether to remove it. */
  asked: boolean;
  main?: boolean;
  onOpen(id: string): void;
  onRemove(id: string): void;
}) {
  // Undefined leaves the attribute off the rows that are not open.
  const current = open ? 'page' : undefined;
  // The main row is no list item, so it must stand outside the lists. It has no remove button and
  // makes no use of asked or onRemove.
  if (main) {
    return (
      <button type="button" className="chat-row chat-main" aria-current={current} onClick={() => onOpen(id)}>
        <MessageCircle />
        <span>
          <b>{title}</b>
          <small>Your always-on chat</small>
        </span>
        {state === 'idle' ? <ChevronRight /> : <StateBadge state={state} />}
      </button>
    );
  }
  // The ref changes from null to a function when asked turns true, and React calls it then. As
  // that function is the same on later renders, the row is not scrolled again while the question
  // stays open.
  return (
    <li ref={asked ? scrollIntoView : null} className={classNames('chat-item', asked && 'chat-asked')}>
      <button type="button" className="chat-row" aria-current={current} title={title} onClick={() => onOpen(id)}>
        <span className="chat-dot" />
        <span className="ellipsis">{title}</span>
        <StateBadge state={state} />
      </button>
      <button
        type="button"
        className="remove"
        aria-label={`Remove ${title}`}
        title={`Remove ${title}`}
        onClick={() => onRemove(id)}
      >
        <X />
      </button>
    </li>
  );
}

/** The question takes room from the list. */
const scrollIntoView = (row: HTMLElement | null) => row?.scrollIntoView({ block: 'nearest' });

function StateBadge({ state }: { state: ConversationState }) {
  const badge = CONVERSATION_STATE_BADGES[state];
  if (!badge) return null;
  return (
    <Badge tone={badge.tone} icon={state === 'running' && <Spinner />}>
      {badge.text}
    </Badge>
  );
}
