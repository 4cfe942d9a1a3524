import Type, { type Static } from 'typebox';
import { chatFileReceiptSchema } from '../sdk/contracts/chat.ts';
import { closed, LowerUuid, oneOf, orNull } from '../sdk/schemas.ts';
import { chatText } from './chat-text.ts';

/** The fingerprint of a paired phone's key. */
const phoneId = Type.String({ pattern: '^[0-9a-f]{64}$' });

/** The file as the agent read it, and a new request key per intent. */
export const fileSendArgs = closed({
  path: chatText(2, 2048),
  expectedRevision: chatText(1, 200),
  requestKey: LowerUuid,
  phoneId: Type.Optional(orNull(phoneId)),
});

const problem = oneOf(
  'unpaired',
  'choose_phone',
  'remote_off',
  'target_removed',
  'access',
  'source_changed',
  'too_large',
  'limit',
  'unavailable',
);
export type FileSendProblem = Static<typeof problem>;

const { id, size, sha256, state, createdAt, receivedAt } = chatFileReceiptSchema.properties;

/** One file request as its card shows it. */
export const fileSendView = closed({
  id: LowerUuid,
  conversationId: LowerUuid,
  messageId: LowerUuid,
  callId: chatText(1, 200),
  name: chatText(1, 2048),
  state: oneOf('failed', 'queued', 'received'),
  problem: orNull(problem),
  target: orNull(chatText(0, 100)), // the label of the chosen phone
  phones: Type.Array(closed({ id: phoneId, label: chatText(0, 100) }), { maxItems: 32 }),
  receipt: orNull(closed({ id, size, sha256, state, createdAt, receivedAt })),
});
export type FileSendView = Static<typeof fileSendView>;

export const fileWatchArgs = closed({ conversationId: LowerUuid, requestId: LowerUuid });

export const fileWatchResult = closed({ file: orNull(fileSendView) });
export type FileWatchResult = Static<typeof fileWatchResult>;

export const fileRetryArgs = closed({ ...fileWatchArgs.properties, phoneId: Type.Optional(orNull(phoneId)) });
