/*
 * Offers the file card to the user interface as a watch and a retry, both of which look up the
 * chat before the sender is asked. The watch turns a missing chat or request into a null file, so
 * a card that is open when its chat goes shows nothing instead of failing.
 */
import type { ChatService } from '../../platform/chat/index.ts';
import { type Entry, EntryError, entryFactory, requireUserInterface } from '../../platform/registry/index.ts';
import { anyChange } from '../../shared/listeners.ts';
import { chatFileContracts } from '../../shared/platform-contracts/chat-files.ts';
import type { ChatFileSender } from './file-sender.ts';

const entry = entryFactory(chatFileContracts, { owner: 'chat', admit: requireUserInterface });

/** The card of a file that a chat sends to a phone. */
export function chatFileEntries(sender: ChatFileSender, chat: ChatService): Entry[] {
  return [
    entry('chat.fileRequest', {
      open({ conversationId, requestId }, _caller, emit) {
        chat.get(conversationId, 1); // an unknown chat refuses the watch
        const read = () => {
          try {
            chat.get(conversationId, 1);
            return { file: sender.get(conversationId, requestId) };
          } catch (error) {
            // Other errors go on to whoever reads, so that a real failure is not shown as a
            // missing file.
            if (error instanceof EntryError && error.code === 'not_found') return { file: null };
            throw error;
          }
        };
        // Both sources count: the sender tells of requests, transfers and phones, the chat of its
        // own changes.
        return { initial: read(), close: anyChange(sender, chat)(() => emit(read)) };
      },
    }),
    entry('chat.retryFile', {
      run({ conversationId, requestId, phoneId }) {
        chat.get(conversationId, 1);
        return sender.retry(conversationId, requestId, phoneId);
      },
    }),
  ];
}
