/*
 * Serves the chats and schedules of the desktop to a phone. The streams give `snapshots` a
 * function that reads the present state in its wire form and one that subscribes to changes; the
 * other entries pass the call on to `chat` or `schedules`. The minor version of the peer decides
 * what a chat or the list of chats contains, and a message is sent under a key derived from the
 * phone and its request.
 */
import {
  CHAT_LIMITS,
  type PhonePeer,
  type RemoteHandlers,
  scopedRequestKey,
} from '../../platform/ingress/remote/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { conversationsWire, conversationWire, modelsWire, schedulesWire } from './chat-wire.ts';
import { calls, shortCalls, streams } from './limits.ts';
import { snapshots } from './snapshots.ts';
import type { RemoteHandlerSources } from './sources.ts';

/** From which minor version a phone knows of the Main chat. */
const MAIN_SINCE = 3;

type ChatEntries =
  | 'conversations.watch'
  | 'conversations.get'
  | 'chat.send'
  | 'chat.cancel'
  | 'chat.models'
  | 'chat.image'
  | 'scheduleAdmin.watch'
  | 'scheduleAdmin.setEnabled';

/** The chats and the schedules, as their owner has them on the desktop. */
export function chatHandlers({ chat, schedules }: RemoteHandlerSources): Pick<RemoteHandlers, ChatEntries> {
  const listen = (changed: () => void) => chat.onChange(changed);
  return {
    'conversations.watch': {
      ...streams(20, 4),
      open({ limit = CHAT_LIMITS.conversations }, { minor }, emit) {
        const withMain = chat.listReader(limit);
        // A phone of minor version 2 gets the plain list without a `mainId`; from 3 on it gets the
        // list of the reader together with that id.
        const read = () =>
          minor >= MAIN_SINCE ? conversationsWire(withMain(), chat.mainId()) : conversationsWire(chat.list(limit));
        return snapshots(emit, read, listen);
      },
    },
    'conversations.get': {
      ...streams(60, 4),
      open({ conversationId }, { minor }, emit) {
        const view = chat.reader(conversationId);
        view(); // an unknown one refuses the stream
        // From here on a missing chat reads as null, whereas the call above let the same error
        // through.
        return snapshots(emit, () => unlessGone(() => conversationWire(view(), minor)), listen);
      },
    },
    'chat.send': {
      ...shortCalls(30),
      run({ conversationId, text, model }, peer, requestKey) {
        // The key of the chat is derived from that of the phone, so a send without one is refused
        // before it reaches the chat.
        if (!requestKey) throw new EntryError('invalid_args');
        // With the entry name in it, the same request key used for another entry gives another
        // key.
        const key = shellKey(peer, 'chat.send', requestKey);
        return chat.send({ conversationId, text, model: model ?? null, requestKey: key });
      },
    },
    'chat.cancel': { ...shortCalls(30), run: ({ conversationId }) => chat.cancel(conversationId) },
    'chat.models': { ...calls(60), read: async () => modelsWire(await chat.models()) },
    'chat.image': {
      ...calls(240),
      read: ({ conversationId, imageId, offset }) => chat.image(conversationId, imageId, offset),
    },
    'scheduleAdmin.watch': {
      ...streams(20, 2),
      open: (_args, _peer, emit) => snapshots(emit, () => schedulesWire(schedules.shellList()), schedules.onChange),
    },
    'scheduleAdmin.setEnabled': {
      ...shortCalls(30),
      run: ({ scheduleId, enabled }) => schedules.shellSetEnabled(scheduleId, enabled),
    },
  };
}

/** The keys of a phone never meet those of another one, nor those of the desktop. */
export function shellKey({ fingerprint }: PhonePeer, entry: string, key: string): string {
  return scopedRequestKey([fingerprint, 'shell', entry, key]);
}

/**
 * For chats that are removed while a stream is open. Only `not_found` turns into null; other
 * errors go on to the caller, so a real failure is not taken for a removed chat.
 */
function unlessGone<Value>(read: () => Value): Value | null {
  try {
    return read();
  } catch (error) {
    if (error instanceof EntryError && error.code === 'not_found') return null;
    throw error;
  }
}
