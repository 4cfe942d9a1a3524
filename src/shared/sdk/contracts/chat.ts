/*
 * Sets the shapes of chat conversations, their messages and the files sent to a phone. `chat.send`
 * answers with ids alone; the conversation itself, with its messages and state, comes through the
 * `conversations.get` subscription, and `conversations.watch` carries the shorter summaries.
 * `chat.models` lists what can be passed as a model, and `chat.image` fetches the bytes of an
 * image that a message only refers to.
 */
import Type, { type Static } from 'typebox';
import { THINKING_LEVELS } from '../../models/thinking-levels.ts';
import { MESSAGE_LIMIT_BYTES } from '../../size-limits.ts';
import { mutate, read, subscribe } from '../contract.ts';
import { closed, integer, LowerUuid, oneOf, orNull, Sha256, shortText, text } from '../schemas.ts';

/** The limits of the files that a chat sends to a paired phone. */
export const CHAT_FILE_LIMITS = {
  bytes: 1_048_576,
  perConversation: 32, // the phone's list must fit one 48 KiB message, and a row can take over 1 KiB
  conversationBytes: 16 * 1_048_576,
  totalBytes: 256 * 1_048_576,
  chunkBytes: 24_576, // 32,768 characters of base64, the most a phone message carries
} as const;

export const chatFileDigestSchema = Sha256;

/**
 * The name must work as a single path part: slashes, backslashes and control characters are
 * refused, and the lookahead refuses `.` and `..` but lets `...` through. A media type is lower
 * case without parameters, so `text/plain; charset=utf-8` fails. A file of the full 1,048,576
 * bytes takes 43 chunks of 24,576, and 16 such files use up a conversation's bytes before the
 * count of 32 is reached.
 */
export const chatFileReceiptSchema = closed({
  id: LowerUuid,
  name: text(1, 200, '^(?!\\.{1,2}$)[^/\\\\\\x00-\\x1f\\x7f-\\x9f]{1,200}$'),
  mediaType: text(0, 100, '^[a-z0-9!#$&^_.+-]+/[a-z0-9!#$&^_.+-]+$'),
  size: integer(0, CHAT_FILE_LIMITS.bytes),
  sha256: chatFileDigestSchema,
  state: oneOf('queued', 'received'),
  createdAt: integer(0),
  receivedAt: orNull(integer(0)),
});
export type ChatFileReceipt = Static<typeof chatFileReceiptSchema>;

/**
 * Spreads the receipt's properties into a new object, so a field added to the receipt appears here
 * as well.
 */
export const chatFileRefSchema = closed({ ...chatFileReceiptSchema.properties, messageId: LowerUuid });
export type ChatFileRef = Static<typeof chatFileRefSchema>;

/**
 * Shared by the summary and the full view, so that the list and an open conversation use the same
 * states.
 */
const ConversationState = oneOf('idle', 'running', 'waiting', 'error');

export const ConversationSummary = closed({
  id: LowerUuid,
  title: Type.String(),
  state: ConversationState,
  updatedAt: Type.Number(),
});
export type ConversationSummary = Static<typeof ConversationSummary>;

/** One tool call of an answer, as shown. */
export const ChatToolRow = closed({
  id: Type.String(),
  service: Type.String(),
  summary: Type.String(),
  details: Type.Optional(
    closed({
      name: Type.String(),
      input: Type.Optional(Type.String()),
      output: Type.Optional(Type.String()),
      elapsedMs: Type.Optional(Type.Number({ minimum: 0 })),
    }),
  ),
  state: oneOf('running', 'done', 'failed', 'waiting'),
});
export type ChatToolRow = Static<typeof ChatToolRow>;

/** An image that a tool made; `chat.image` reads its bytes. */
export const StepImageRef = closed({
  id: LowerUuid,
  tool: Type.String(),
  width: Type.Number(),
  height: Type.Number(),
  size: Type.Number(),
  sha256: Type.String(),
});
export type StepImageRef = Static<typeof StepImageRef>;

/**
 * `error` is present in every message and null without one, while `redactedText`, `images` and
 * `thinking` may be left out. Readers must handle both forms.
 */
export const MessageView = closed({
  id: LowerUuid,
  role: oneOf('user', 'assistant'),
  text: Type.String(),
  redactedText: Type.Optional(Type.String()), // what the model got, where that differs
  tools: Type.Array(ChatToolRow),
  interactionIds: Type.Array(Type.String()),
  error: orNull(Type.String()),
  createdAt: Type.Number(),
  images: Type.Optional(Type.Array(StepImageRef)),
  thinking: Type.Optional(Type.String()),
});
export type MessageView = Static<typeof MessageView>;

/**
 * `hasMore` can only be true or absent. A sender with nothing left out must omit it, since false
 * does not match the schema.
 */
export const ConversationView = closed({
  id: LowerUuid,
  title: Type.String(),
  state: ConversationState,
  model: orNull(Type.String()),
  messages: Type.Array(MessageView),
  hasMore: Type.Optional(Type.Literal(true)), // older messages, which are left out
});
export type ConversationView = Static<typeof ConversationView>;

export const ChatModelList = closed({
  default: orNull(Type.String()),
  connections: Type.Array(
    closed({
      connection: Type.String(),
      label: Type.String(),
      models: Type.Array(closed({ ref: Type.String(), name: Type.String() })),
    }),
  ),
});
export type ChatModelList = Static<typeof ChatModelList>;

const ConversationAddress = closed({ conversationId: LowerUuid });

/**
 * With a null `conversationId`, the id in the answer to `chat.send` is how the caller learns which
 * conversation to follow. `cancel_requested` says only that the request was made, so the run may
 * still be going; `no_active_run` is a normal answer. `conversations.get` can yield a null
 * conversation, which a watcher must expect.
 */
export const chatContracts = {
  'conversations.watch': subscribe(
    closed({}),
    closed({
      mainId: LowerUuid,
      conversations: Type.Array(ConversationSummary),
      hasMore: Type.Optional(Type.Literal(true)), // older conversations, which are left out
    }),
    'latest',
  ),
  'conversations.get': subscribe(ConversationAddress, closed({ conversation: orNull(ConversationView) }), 'latest'),
  'conversations.remove': mutate(ConversationAddress, closed({})),
  'chat.send': mutate(
    closed({
      conversationId: orNull(LowerUuid), // null starts a new conversation
      text: text(1, MESSAGE_LIMIT_BYTES),
      model: orNull(shortText(1, 512)),
      requestKey: LowerUuid,
      thinkingLevel: Type.Optional(oneOf(...THINKING_LEVELS)),
    }),
    closed({ conversationId: LowerUuid, messageId: LowerUuid }),
  ),
  'chat.cancel': mutate(ConversationAddress, closed({ state: oneOf('cancel_requested', 'no_active_run') })),
  'chat.models': read(closed({}), ChatModelList),
  'chat.image': read(closed({ conversationId: LowerUuid, imageId: LowerUuid }), closed({ base64: Type.String() })),
};
