/*
 * Binds the conversation and message contracts to the chat service as registry entries, admitted
 * through requireUserInterface. The two watches share the `follow` helper: it reads once for the
 * first value, then on every change of the chat gives the emitter a function that reads again and
 * yields null when there is nothing new. The remaining entries pass their calls on, apart from
 * scoping the request key of a message and joining the chunks of an image.
 */
import type { WorkspaceService } from '../../capabilities/workspace/index.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import { scopedRequestKey } from '../../platform/ingress/remote/index.ts';
import { type Entry, EntryError, entryFactory, requireUserInterface } from '../../platform/registry/index.ts';
import { type ConversationView, chatContracts } from '../../shared/sdk/index.ts';
import { chatWorkspaceKey } from '../../shared/workspace-contracts.ts';

const LIST_LIMIT = 100;

const entry = entryFactory(chatContracts, { owner: 'chat', admit: requireUserInterface });

/** The chat screen of the desktop. */
export function chatEntries(chat: ChatService, workspace?: Pick<WorkspaceService, 'delete'>): Entry[] {
  return [
    entry('conversations.watch', {
      changesOnly: true,
      open(_args, _caller, emit) {
        const list = chat.listReader(LIST_LIMIT + 1); // the last one only shows that there are more
        // With 101 conversations read, 100 are shown and `hasMore` is set; with exactly 100 the
        // field is absent, not false.
        return follow(chat, emit, list, (conversations) => ({
          mainId: chat.mainId(),
          conversations: conversations.slice(0, LIST_LIMIT),
          ...(conversations.length > LIST_LIMIT && { hasMore: true as const }),
        }));
      },
    }),
    entry('conversations.get', {
      changesOnly: true,
      open({ conversationId }, _caller, emit) {
        const read = chat.reader(conversationId);
        read(); // an unknown one refuses the watch
        return follow(
          chat,
          emit,
          () => unlessGone(read),
          (conversation) => ({ conversation }),
        );
      },
    }),
    entry('conversations.remove', {
      // The chat goes first, so if its removal throws, its workspace stays untouched.
      run({ conversationId }) {
        chat.remove(conversationId);
        workspace?.delete(chatWorkspaceKey(conversationId));
        return {};
      },
    }),
    entry('chat.send', {
      run: ({ requestKey, ...message }) =>
        chat.send({ ...message, requestKey: scopedRequestKey(['ui', 'shell', 'chat.send', requestKey]) }),
    }),
    entry('chat.cancel', { run: ({ conversationId }) => chat.cancel(conversationId) }),
    entry('chat.models', { read: () => chat.models() }),
    entry('chat.image', {
      read: ({ conversationId, imageId }) => ({ base64: wholeImage(chat, conversationId, imageId) }),
    }),
  ];
}

/** Tells of what `read` gives each time it is another. Where it gives nothing, that one update is left out. */
function follow<Read, Value>(
  chat: ChatService,
  emit: (value: () => Value | null) => void,
  read: () => Read | undefined,
  shown: (read: Read) => Value,
) {
  let last = read() as Read;
  const next = () => {
    const now = read();
    // Compared by identity, so `read` must return the same object while nothing has changed. An
    // equal but new object counts as a change.
    if (now === undefined || now === last) return null;
    last = now;
    return shown(now);
  };
  // The emitter gets `next` itself, so the read happens when it is called, not when the chat
  // changed.
  return { initial: shown(last), close: chat.onChange(() => emit(next)) };
}

/** A chat that is gone shows as null; any other failure gives nothing. */
function unlessGone(read: () => ConversationView): ConversationView | null | undefined {
  try {
    return read();
  } catch (error) {
    // Null is a value that `follow` passes on once; undefined makes it keep what it showed last.
    return error instanceof EntryError && error.code === 'not_found' ? null : undefined;
  }
}

function wholeImage(chat: ChatService, conversationId: string, imageId: string): string {
  const chunks: Buffer[] = [];
  for (let offset: number | null = 0; offset !== null; ) {
    const chunk: { bytes: string; nextOffset: number | null } = chat.image(conversationId, imageId, offset);
    // Each chunk is decoded by itself, because base64 padding at the end of one would spoil a
    // string joined from several.
    chunks.push(Buffer.from(chunk.bytes, 'base64'));
    offset = chunk.nextOffset;
  }
  return Buffer.concat(chunks).toString('base64');
}
