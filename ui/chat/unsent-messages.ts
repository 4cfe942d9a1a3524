import { createStore } from 'zustand/vanilla';
import { callPlatform } from '../bridge/calls.ts';
import { copyFileToDisk } from '../workspace/copy-file.ts';
import { AttachmentTray } from './composer/attachment-tray.ts';
import type { SourceChip } from './composer/source-chips.ts';
import { IDLE, MessageSender } from './message-sender.ts';
import { type ChatSlot, type ConversationListValue, NEW_CHAT_ID } from './open-chat.ts';

type Send = (text: string, requestKey: string) => Promise<void>;

/** What the user has written for one chat and added to it, and whether it is on its way. */
export class UnsentMessage {
  readonly text = createStore(() => '');
  readonly chips = createStore<SourceChip[]>(() => []);
  readonly tray = new AttachmentTray({
    copy: copyFileToDisk,
    check: (path) => callPlatform('imageCheck.check', { path }),
  });
  readonly status = createStore(() => IDLE);
  readonly sender = new MessageSender(
    (...message) => this.send(...message),
    (status) => this.status.setState(status),
  );
  /** With what the view of the chat shows at that moment. */
  send: Send = () => Promise.reject(new Error('no view of this chat has been shown'));
  /** The last change of the chat, once the list of chats has named it. */
  listedAt?: number;
}

/** They may hold anything private, and so last only as long as the page. */
const messages = new Map<ChatSlot, UnsentMessage>();

export function unsentMessage(slot: ChatSlot): UnsentMessage {
  const message = messages.get(slot) ?? new UnsentMessage();
  messages.set(slot, message);
  if (!message.text.getState() && !message.status.getState().sending) message.status.setState(IDLE); // nothing to retry
  return message;
}

/** The new chat has become a conversation. Whoever still writes in it goes on there. */
export function keepNewMessageFor(conversationId: string): void {
  messages.set(conversationId, unsentMessage(NEW_CHAT_ID));
  messages.delete(NEW_CHAT_ID);
}

export function forgetUnsentMessage(slot: ChatSlot): void {
  const message = messages.get(slot);
  message?.text.setState('');
  message?.chips.setState([], true);
  message?.tray.close();
  messages.delete(slot);
}

export function forgetUnsentMessages(): void {
  for (const slot of messages.keys()) forgetUnsentMessage(slot);
}

/** Forgets the messages of chats that have left the list, unless they may only have become too old for it. */
export function forgetMessagesOfRemovedChats({ conversations, hasMore }: ConversationListValue): void {
  const oldest = hasMore ? conversations.at(-1)!.updatedAt : Number.NEGATIVE_INFINITY;
  for (const [slot, message] of messages) {
    const listed = conversations.find(({ id }) => id === slot);
    if (listed) message.listedAt = listed.updatedAt;
    else if (message.listedAt !== undefined && message.listedAt > oldest) forgetUnsentMessage(slot);
  }
}
