import type { ChatService } from '../../platform/chat/index.ts';
import { type Entry, EntryError, entryFactory, requireUserInterface } from '../../platform/registry/index.ts';
import type { PlatformEntries } from '../../shared/bridge/platform-entries.ts';
import { anyChange } from '../../shared/listeners.ts';
import { chatFileContracts as contracts } from '../../shared/platform-contracts/chat-files.ts';
import type { ChatFileSender } from './file-sender.ts';

const entry = entryFactory<PlatformEntries>();
const owner = 'chat';

/** The card of a file that a chat sends to a phone. */
export function chatFileEntries(sender: ChatFileSender, chat: ChatService): Entry[] {
  return [
    entry('chat.fileRequest', {
      ...contracts['chat.fileRequest'],
      kind: 'subscribe',
      delivery: 'latest',
      owner,
      open({ conversationId, requestId }, caller, emit) {
        requireUserInterface(caller);
        chat.get(conversationId, 1); // an unknown chat refuses the watch
        const read = () => {
          try {
            chat.get(conversationId, 1);
            return { file: sender.get(conversationId, requestId) };
          } catch (error) {
            if (error instanceof EntryError && error.code === 'not_found') return { file: null };
            throw error;
          }
        };
        return { initial: read(), close: anyChange(sender, chat)(() => emit(read)) };
      },
    }),
    entry('chat.retryFile', {
      ...contracts['chat.retryFile'],
      kind: 'mutate',
      owner,
      run({ conversationId, requestId, phoneId }, caller) {
        requireUserInterface(caller);
        chat.get(conversationId, 1);
        return sender.retry(conversationId, requestId, phoneId);
      },
    }),
  ];
}
