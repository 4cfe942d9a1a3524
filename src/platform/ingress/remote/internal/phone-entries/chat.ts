/*
 * Fixes what passes between a phone and the program for chats and schedules: the arguments that
 * each entry takes and the result that it gives. Small schemas are built into larger ones, and
 * those into three groups, where `since` stamps each entry with the minor version from which a
 * phone has it. A phone learns a conversation's id from `conversations.watch`, follows it through
 * `conversations.get` and writes to it with `chat.send`. Images are only described in a message;
 * their bytes are read apart, by id and offset, in chunks.
 */
import Type, { type Static } from 'typebox';
import { mutate, read, subscribe } from '../../../../../shared/sdk/contract.ts';
import {
  CHAT_FILE_LIMITS,
  chatFileDigestSchema,
  chatFileReceiptSchema,
  chatFileRefSchema,
} from '../../../../../shared/sdk/index.ts';
import { closed, integer, oneOf, orNull, Sha256, text } from '../../../../../shared/sdk/schemas.ts';
import { Uuid } from '../protocol/fields.ts';
import { AppId, Chunk, Conversation, Empty, Id, Millis, MOBILE_LIMITS, StateName } from './fields.ts';
import { since } from './phone-entry.ts';

/** Of the images that show what the chat saw. */
export const IMAGE_LIMITS = { perMessage: 4, bytes: 262_144, side: 1_280 } as const;

/**
 * The image numbers come from `IMAGE_LIMITS` and the chunk size from `MOBILE_LIMITS`, so a change
 * there reaches this table too. With 262,144 bytes to an image and 24,576 to a chunk, the largest
 * image takes at least eleven reads.
 */
export const CHAT_LIMITS = {
  conversations: 100,
  messages: 100,
  toolRows: 50,
  interactionIds: 16,
  textChars: 8_000,
  titleChars: 60,
  sendBytes: 16_384,
  schedules: 100,
  modelConnections: 32,
  modelsPerConnection: 256,
  modelRefChars: 512,
  modelTextChars: 200,
  imagesPerMessage: IMAGE_LIMITS.perMessage,
  imageBytes: IMAGE_LIMITS.bytes,
  imageSide: IMAGE_LIMITS.side,
  imageChunkBytes: MOBILE_LIMITS.chunkBytes,
} as const;

/**
 * 4 MiB, or 256 full chunks of 16 KiB. It bounds `size` and `offset` each on its own; the schema
 * does not compare the two.
 */
const UPLOAD_BYTES = 4_194_304;
/** The base64 of 16 KiB. */
const UPLOAD_CHUNK_CHARS = 21_848;

const Title = text(1, CHAT_LIMITS.titleChars);
/** A model, or a connection to an AI account. */
const ModelRef = text(1, CHAT_LIMITS.modelRefChars);
/**
 * May be empty, unlike a title or a `ModelRef`, so a model without a name still passes.
 */
const ModelText = text(0, CHAT_LIMITS.modelTextChars);
const ConversationState = oneOf('idle', 'running', 'waiting', 'error');

const ConversationSummarySchema = closed({ id: Uuid, title: Title, state: ConversationState, updatedAt: Millis });

const ToolRowSchema = closed({
  id: Id,
  service: text(1, 40),
  summary: text(1, 120),
  state: oneOf('running', 'done', 'failed', 'waiting'),
});

/**
 * Describes an image without its bytes, which `chat.image` reads with this `id` as its `imageId`.
 */
const ChatImageRefSchema = closed({
  id: Uuid,
  /** The id of the tool row that it follows. */
  tool: Id,
  width: integer(1, IMAGE_LIMITS.side),
  height: integer(1, IMAGE_LIMITS.side),
  size: integer(1, IMAGE_LIMITS.bytes),
  sha256: Sha256,
});

/**
 * The bounds are for single fields. A hundred messages of 8,000 characters would match, yet go far
 * beyond the 49,152 bytes of `MOBILE_LIMITS.wireBytes`, so a match does not prove that a value can
 * be sent.
 */
const ChatMessageSchema = closed({
  id: Uuid,
  role: oneOf('user', 'assistant'),
  text: text(0, CHAT_LIMITS.textChars),
  tools: Type.Array(ToolRowSchema, { maxItems: CHAT_LIMITS.toolRows }),
  interactionIds: Type.Array(Id, { maxItems: CHAT_LIMITS.interactionIds }),
  error: orNull(text(0, 300)),
  createdAt: Millis,
  /** For phones of minor 2 or more. */
  images: Type.Optional(Type.Array(ChatImageRefSchema, { maxItems: IMAGE_LIMITS.perMessage })),
});
export type PhoneMessage = Static<typeof ChatMessageSchema>;

const ShellScheduleSchema = closed({
  id: Id,
  appId: AppId,
  appName: text(0, 200),
  name: text(0, 200),
  /** When it runs, and in which time zone. */
  rule: text(0, 240),
  enabled: Type.Boolean(),
  available: Type.Boolean(),
  nextRunAt: orNull(Millis),
  lastOutcome: orNull(StateName),
});

/**
 * Holds up to 32 connections of 256 models, 8,192 in all. The schema does not tie `default` to the
 * list: it may name a model that no connection has.
 */
const ChatModels = closed({
  default: orNull(ModelRef),
  connections: Type.Array(
    closed({
      connection: ModelRef,
      label: ModelText,
      models: Type.Array(closed({ ref: ModelRef, name: ModelText }), { maxItems: CHAT_LIMITS.modelsPerConnection }),
    }),
    { maxItems: CHAT_LIMITS.modelConnections },
  ),
});

/**
 * Links the chunks of an upload: the `revision` in one answer is the `expectedRevision` of the
 * next call, so a phone has to wait for each answer before it goes on.
 */
const Revision = text(1, 200);

/**
 * `chat.send` takes null in place of a conversation, but its answer names one in either case.
 */
export const SHELL_V21_SCHEMAS = since(1, {
  'conversations.watch': subscribe(
    closed({ limit: Type.Optional(integer(1, CHAT_LIMITS.conversations)) }),
    closed({
      conversations: Type.Array(ConversationSummarySchema, { maxItems: CHAT_LIMITS.conversations }),
      /** Of the Main chat, for phones of minor 3 or more. */
      mainId: Type.Optional(Uuid),
    }),
  ),
  'conversations.get': subscribe(
    Conversation,
    closed({
      id: Uuid,
      title: Title,
      state: ConversationState,
      model: orNull(ModelRef),
      messages: Type.Array(ChatMessageSchema, { maxItems: CHAT_LIMITS.messages }),
    }),
  ),
  'chat.send': mutate(
    closed({
      conversationId: orNull(Uuid),
      text: text(1, CHAT_LIMITS.sendBytes),
      model: Type.Optional(orNull(text(0, CHAT_LIMITS.modelRefChars))),
    }),
    closed({ conversationId: Uuid, messageId: Uuid }),
  ),
  'chat.cancel': mutate(Conversation, closed({ state: oneOf('cancel_requested', 'no_active_run') })),
  'chat.models': read(Empty, ChatModels),
  'scheduleAdmin.watch': subscribe(
    Empty,
    closed({ schedules: Type.Array(ShellScheduleSchema, { maxItems: CHAT_LIMITS.schedules }) }),
  ),
  'scheduleAdmin.setEnabled': mutate(
    closed({ scheduleId: Id, enabled: Type.Boolean() }),
    closed({ enabled: Type.Boolean() }),
  ),
});

/**
 * The offset ends at 262,143, one short of the largest size, since no byte begins at the limit
 * itself.
 */
export const SHELL_V22_SCHEMAS = since(2, {
  'chat.image': read(
    closed({ conversationId: Uuid, imageId: Uuid, offset: integer(0, IMAGE_LIMITS.bytes - 1) }),
    Chunk,
  ),
});

/**
 * Two calls of `since`, because these entries differ in age: a phone of minor 4 to 6 has the three
 * file entries but not `chat.upload`. Joined in one call they would all get the same minor.
 */
export const SHELL_V24_SCHEMAS = {
  ...since(7, {
    'chat.upload': mutate(
      closed({
        /** The same for every chunk of a file. */
        uploadId: Uuid,
        name: text(1, 200),
        content: text(0, UPLOAD_CHUNK_CHARS),
        offset: integer(0, UPLOAD_BYTES),
        size: integer(0, UPLOAD_BYTES),
        sha256: chatFileDigestSchema,
        /** What the chunk before was answered with. */
        expectedRevision: orNull(Revision),
      }),
      closed({
        path: orNull(text(0, 512)),
        revision: Revision,
        complete: Type.Boolean(),
        /** What was hidden in an image, for phones of minor 9 or more. */
        image: Type.Optional(
          closed({ state: oneOf('ready', 'failed'), hidden: integer(0, 10_000), facesChecked: Type.Boolean() }),
        ),
      }),
    ),
  }),
  ...since(4, {
    'chat.files': subscribe(
      Conversation,
      closed({ files: Type.Array(chatFileRefSchema, { maxItems: CHAT_FILE_LIMITS.perConversation }) }),
    ),
    'chat.file': read(
      closed({ conversationId: Uuid, fileId: Uuid, offset: integer(0, CHAT_FILE_LIMITS.bytes - 1) }),
      Chunk,
    ),
    'chat.fileReceived': mutate(
      closed({ conversationId: Uuid, fileId: Uuid, sha256: chatFileDigestSchema }),
      chatFileReceiptSchema,
    ),
  }),
};
