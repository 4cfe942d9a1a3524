/*
 * Turns chats, models and schedules into what a phone may receive. Texts and lists are first cut
 * to the fixed limits, and then as many items are kept as fit into `DATA_BYTES` of JSON. Chats
 * lose their oldest messages first and model lists their end, while a model reference is passed
 * whole or not at all.
 */
import { CHAT_LIMITS, type PhoneEntryTypes } from '../../platform/ingress/remote/index.ts';
import { cut } from '../../shared/cut.ts';
import type { ChatModelList, ConversationSummary, ConversationView, MessageView } from '../../shared/sdk/index.ts';
import { DATA_BYTES, fitList, fitting, jsonBytes, shorten } from './fit.ts';

const ERROR_CHARS = 300;
/** From which minor version a phone knows of images. */
const IMAGES_SINCE = 2;

type Conversations = PhoneEntryTypes['conversations.watch']['result'];
type Conversation = PhoneEntryTypes['conversations.get']['result'];
type Message = Conversation['messages'][number];
type Models = PhoneEntryTypes['chat.models']['result'];

/** `mainId`: of the Main chat, for phones that know of it. */
export function conversationsWire(list: readonly ConversationSummary[], mainId?: string): Conversations {
  const conversations = list.map(({ title, ...rest }) => ({ ...rest, title: titleWire(title) }));
  return fitList(mainId === undefined ? {} : { mainId }, 'conversations', conversations);
}

function titleWire(title: string): string {
  // An empty title would leave the phone with nothing to show, so it becomes `Chat`.
  return shorten(title, CHAT_LIMITS.titleChars) || 'Chat';
}

/** The newest messages that fit, and always the last, if need be with less of its text. */
export function conversationWire(view: ConversationView, minor: number): Conversation {
  const { id, title, state } = view;
  const empty = { id, title: titleWire(title), state, model: modelRef(view.model), messages: [] };
  const messages = view.messages.slice(-CHAT_LIMITS.messages).map((message) => messageWire(message, minor));
  // Reversed, so that the newest messages get the room first, and then put back in order. The 2
  // bytes are those of `[]`, which `empty` already counts and the list brings again.
  const kept = fitting(messages.toReversed(), DATA_BYTES - jsonBytes(empty) + 2).reverse();
  const newest = messages.at(-1);
  // Nothing kept although there is a message means that the newest alone is too large.
  if (kept.length > 0 || !newest) return { ...empty, messages: kept };
  const only = { ...empty, messages: [newest] };
  // Halves the text, say from 8,000 to 4,000 to 2,000 characters, until the whole fits or no text
  // is left. `newest` sits in `only`, so each round measures the shorter text; it is a wire copy,
  // and the view keeps its own.
  while (newest.text !== '' && jsonBytes(only) > DATA_BYTES) newest.text = cut(newest.text, newest.text.length / 2);
  return only;
}

function messageWire({ tools, images, ...message }: MessageView, minor: number): Message {
  const { id, role, text, interactionIds, error, createdAt } = message;
  const { toolRows, textChars, interactionIds: maxIds, imagesPerMessage } = CHAT_LIMITS;
  // Of the tools the last rows stay, of the interactions and images the first. Where `images` does
  // not apply, the spread adds no key at all.
  return {
    ...{ id, role, createdAt, text: cut(text, textChars), interactionIds: interactionIds.slice(0, maxIds) },
    tools: tools.slice(-toolRows).map(({ id: rowId, service, summary, state }) => ({
      ...{ id: rowId, state, service: cut(service, 40), summary: cut(summary, 120) },
    })),
    error: error === null ? null : cut(error, ERROR_CHARS),
    ...(images?.length && minor >= IMAGES_SINCE && { images: images.slice(0, imagesPerMessage) }),
  };
}

/** Models drop from the end. After a connection that lost some, no other follows. */
export function modelsWire(list: ChatModelList): Models {
  const { modelConnections, modelsPerConnection, modelTextChars } = CHAT_LIMITS;
  const wire: Models = { default: modelRef(list.default), connections: [] };
  let room = DATA_BYTES - jsonBytes(wire);
  // Filtered before the slice, so a connection without a usable reference takes no place from
  // another.
  const offered = list.connections.filter(({ connection }) => modelRef(connection)).slice(0, modelConnections);
  for (const { connection, label, models } of offered) {
    const empty = { connection, label: cut(label, modelTextChars), models: [] };
    // The 1 is the comma between two connections.
    room -= jsonBytes(empty) + (wire.connections.length > 0 ? 1 : 0);
    if (room < 0) break;
    const known = models
      .filter(({ ref }) => modelRef(ref))
      .slice(0, modelsPerConnection)
      .map(({ ref, name }) => ({ ref, name: cut(name, modelTextChars) }));
    // `empty` has already paid for the 2 bytes of the brackets, so they are lent to the list here
    // and left out again when `room` is reduced below.
    const kept = fitting(known, room + 2);
    wire.connections.push({ ...empty, models: kept });
    if (kept.length < known.length) break;
    room -= jsonBytes(kept) - 2;
  }
  return wire;
}

/** A cut one would name another model. */
function modelRef(ref: string | null): string | null {
  // An empty reference counts as none, too.
  return ref && ref.length <= CHAT_LIMITS.modelRefChars ? ref : null;
}

export function schedulesWire(
  rows: readonly PhoneEntryTypes['scheduleAdmin.watch']['result']['schedules'][number][],
): PhoneEntryTypes['scheduleAdmin.watch']['result'] {
  // The rows after the limit are dropped before the bytes are counted, so they take no room from
  // the others.
  const short = rows.slice(0, CHAT_LIMITS.schedules).map((row) => ({
    ...row,
    ...{ appName: cut(row.appName, 200), name: cut(row.name, 200), rule: cut(row.rule, 240) },
  }));
  return fitList({}, 'schedules', short);
}
