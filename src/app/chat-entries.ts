/*
 * Turns the chat service into entries for the desktop's own screen: two subscriptions that follow
 * the conversations, and calls that send, cancel, remove and read. Each handler first makes sure
 * that the caller is the user interface, before it touches the chat. The subscriptions return an
 * initial value and then compute a new one on every change that the chat reports.
 */
import type { WorkspaceService } from '../capabilities/workspace/index.ts';
import type { ChatService } from '../platform/chat/index.ts';
import { scopedRequestKey } from '../platform/ingress/remote/index.ts';
import { type Entry, EntryError, entryFactory, requireUserInterface } from '../platform/registry/index.ts';
import type { PlatformEntries } from '../shared/bridge/platform-entries.ts';
import { chatContracts as contracts } from '../shared/sdk/index.ts';
import { chatWorkspaceKey } from '../shared/workspace-contracts.ts';

const LIST_LIMIT = 100;

const entry = entryFactory<PlatformEntries>();
const owner = 'chat';

/** The chat screen of the desktop. */
export function chatEntries(chat: ChatService, workspace?: Pick<WorkspaceService, 'delete'>): Entry[] {
  return [
    entry('conversations.watch', {
      ...contracts['conversations.watch'],
      kind: 'subscribe',
      delivery: 'latest',
      changesOnly: true,
      owner,
      open(_args, caller, emit) {
        requireUserInterface(caller);
        const list = () => {
          // With 101 conversations found, 100 are returned along with hasMore. With exactly 100,
          // the condition is false and spreading it below adds no field.
          const conversations = chat.listWithMain(LIST_LIMIT + 1); // the last one only shows that there are more
          const hasMore = conversations.length > LIST_LIMIT && { hasMore: true as const };
          return { mainId: chat.mainId(), conversations: conversations.slice(0, LIST_LIMIT), ...hasMore };
        };
        // What is emitted is the function, not a list, so the list can be built when an update is
        // delivered.
        return { initial: list(), close: chat.onChange(() => emit(list)) };
      },
    }),
    entry('conversations.get', {
      ...contracts['conversations.get'],
      kind: 'subscribe',
      delivery: 'latest',
      changesOnly: true,
      owner,
      open({ conversationId }, caller, emit) {
        requireUserInterface(caller);
        // An unknown conversation makes the opening itself fail. Only one that goes away later is
        // shown as null, through currentView.
        const initial = { conversation: chat.get(conversationId) };
        return { initial, close: chat.onChange(() => emit(() => currentView(chat, conversationId))) };
      },
    }),
    entry('conversations.remove', {
      ...contracts['conversations.remove'],
      kind: 'mutate',
      owner,
      run({ conversationId }, caller) {
        requireUserInterface(caller);
        // The chat goes first: if its removal throws, the workspace is left untouched.
        chat.remove(conversationId);
        workspace?.delete(chatWorkspaceKey(conversationId));
        return {};
      },
    }),
    entry('chat.send', {
      ...contracts['chat.send'],
      kind: 'mutate',
      owner,
      run({ requestKey, ...message }, caller) {
        requireUserInterface(caller);
        // The prefix ties the key to this route, so an equal key scoped elsewhere is not the same
        // request.
        return chat.send({ ...message, requestKey: scopedRequestKey(['ui', 'shell', 'chat.send', requestKey]) });
      },
    }),
    entry('chat.cancel', {
      ...contracts['chat.cancel'],
      kind: 'mutate',
      owner,
      run({ conversationId }, caller) {
        requireUserInterface(caller);
        return chat.cancel(conversationId);
      },
    }),
    entry('chat.models', {
      ...contracts['chat.models'],
      kind: 'read',
      owner,
      read(_args, caller) {
        requireUserInterface(caller);
        return chat.models();
      },
    }),
    entry('chat.image', {
      ...contracts['chat.image'],
      kind: 'read',
      owner,
      read({ conversationId, imageId }, caller) {
        requireUserInterface(caller);
        return { base64: wholeImage(chat, conversationId, imageId) };
      },
    }),
  ];
}

/** A chat that is gone shows as null; any other failure leaves out this one update. */
function currentView(chat: ChatService, conversationId: string) {
  try {
    return { conversation: chat.get(conversationId) };
  } catch (error) {
    return error instanceof EntryError && error.code === 'not_found' ? { conversation: null } : null;
  }
}

function wholeImage(chat: ChatService, conversationId: string, imageId: string): string {
  const chunks: Buffer[] = [];
  for (let offset: number | null = 0; offset !== null; ) {
    const chunk: { bytes: string; nextOffset: number | null } = chat.image(conversationId, imageId, offset);
    // Each chunk is decoded before joining, because padded base64 cannot simply be strung
    // together: 'YQ==' and 'Yg==' stand for a and b, but ab is 'YWI='.
    chunks.push(Buffer.from(chunk.bytes, 'base64'));
    offset = chunk.nextOffset;
  }
  return Buffer.concat(chunks).toString('base64');
}
