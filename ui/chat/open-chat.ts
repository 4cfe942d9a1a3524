import type { ConversationSummary } from '../../src/shared/sdk/index.ts';

/** Stands in the address and in the storage for a chat that has not been sent yet. */
export const NEW_CHAT_ID = 'new';

/** A conversation id, or `NEW_CHAT_ID`. */
export type ChatSlot = string;

const OPEN_CHAT_KEY = 'zivra.chat.open';

export interface ConversationListValue {
  mainId: string;
  conversations: ConversationSummary[];
  /** There are older ones, too. */
  hasMore?: true;
}

export function isConversationId(value: string): boolean {
  return /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/.test(value);
}

export function chatPath(slot: ChatSlot): string {
  return `/chat/${slot}`;
}

/** The chat to open: the last one while it is still listed, else the main one. */
export function openChatId(stored: ChatSlot | null, { mainId, conversations }: ConversationListValue): ChatSlot {
  if (stored === NEW_CHAT_ID) return stored;
  return conversations.find(({ id }) => id === stored)?.id ?? mainId;
}

export function readOpenChat(): ChatSlot | null {
  try {
    return sessionStorage.getItem(OPEN_CHAT_KEY);
  } catch {
    return null; // the storage may be switched off
  }
}

export function writeOpenChat(slot: ChatSlot): void {
  try {
    sessionStorage.setItem(OPEN_CHAT_KEY, slot);
  } catch {
    // The main chat opens next time.
  }
}
