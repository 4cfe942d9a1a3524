/*
 * Filters the chat list by title and splits it by day. Both functions return new values and leave
 * the given list as it is, in its order.
 */
import type { ConversationSummary } from '../../src/shared/sdk/index.ts';
import type { ConversationListValue } from './open-chat.ts';

export interface ConversationGroups {
  main: ConversationSummary | undefined;
  today: ConversationSummary[];
  earlier: ConversationSummary[];
}

export function groupConversations({ mainId, conversations }: ConversationListValue, now: Date): ConversationGroups {
  // Midnight in the user's time zone, as a number of milliseconds. The date is copied because
  // setHours changes the one it is called on. A chat updated exactly at midnight belongs to today.
  const midnight = new Date(now).setHours(0, 0, 0, 0);
  const others = conversations.filter(({ id }) => id !== mainId);
  return {
    main: conversations.find(({ id }) => id === mainId),
    today: others.filter(({ updatedAt }) => updatedAt >= midnight),
    earlier: others.filter(({ updatedAt }) => updatedAt < midnight),
  };
}

/** The main chat stays whatever is searched, and so does the one that the user is asked about. */
export function searchConversations(
  list: ConversationListValue,
  search: string,
  askedId: string | null = null,
): ConversationListValue {
  const words = search.trim().toLocaleLowerCase();
  const conversations = list.conversations.filter(
    ({ id, title }) => id === list.mainId || id === askedId || title.toLocaleLowerCase().includes(words),
  );
  return { ...list, conversations };
}
