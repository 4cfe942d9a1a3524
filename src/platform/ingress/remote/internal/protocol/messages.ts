/*
 * Defines every message of the phone link as a closed schema and decodes bytes into one of them.
 * The schemas are built in groups and merged into one table whose keys are the values of `type`.
 * The static types are derived from that table, so a message added to it is known to the decoder
 * and the compiler alike. `decodeMessage` parses strictly, picks a schema by `type` and checks the
 * value against that one alone.
 */
import Type, { type Static } from 'typebox';
import { matchesSchema } from '../../../../../shared/sdk/matches-schema.ts';
import { closed, integer, oneOf, text } from '../../../../../shared/sdk/schemas.ts';
import { AppVersion, Count, EntryName, Key32, Major, Minor, OpenObject, SessionId, Timestamp, Uuid } from './fields.ts';
import { ProtocolError } from './protocol-error.ts';
import { parseStrictJson } from './strict-json.ts';

/** What this build speaks. Two ends agree on the smaller minor. */
export const PROTOCOL_VERSION = { major: 2, minor: 10 } as const;

export const ERROR_CODES = [
  'unauthorized',
  'denied',
  'invalid_args',
  'request_conflict',
  'deadline_expired',
  'not_found',
  'rate_limited',
  'upgrade_required',
  'unavailable',
  'internal',
] as const;
export type ErrorCode = (typeof ERROR_CODES)[number];

/** Of what the desktop asks of a phone. */
export const COMPANION_LIMITS = {
  since: 5,
  argsBytes: 8_192,
  resultBytes: 32_768,
  deadlineMs: 15_000,
  pending: 4,
} as const;

/** An entry as a phone reads of it. `since`: the first minor that has it. */
export const EntryDescriptorSchema = closed({
  name: EntryName,
  kind: oneOf('read', 'subscribe', 'mutate'),
  since: Minor,
});
export type EntryDescriptor = Static<typeof EntryDescriptorSchema>;

/**
 * A subset of ERROR_CODES: a phone cannot answer with `unauthorized`, `request_conflict` or
 * `upgrade_required`.
 */
const CompanionErrorCode = oneOf(
  'denied',
  'invalid_args',
  'not_found',
  'rate_limited',
  'deadline_expired',
  'unavailable',
  'internal',
);

/**
 * `Name` keeps the type as a literal, which lets callers narrow a message by its `type`. The
 * result is closed, so one unknown field makes the whole message invalid: even an optional field
 * must not be sent to an end whose schema lacks it.
 */
function message<Name extends string, Fields extends Parameters<typeof closed>[0]>(type: Name, fields: Fields) {
  return closed({ v: Type.Literal(1), type: Type.Literal(type), ...fields });
}

/**
 * A hello of another major still decodes, so that it can be answered with a reject. A ready is
 * bound to the major of PROTOCOL_VERSION.
 */
const opening = {
  'session.hello': message('session.hello', {
    protocol: closed({ major: Major, minor: Minor }),
    client: closed({ platform: Type.Literal('ios'), appVersion: AppVersion }),
  }),
  'session.ready': message('session.ready', {
    protocol: closed({ major: Type.Literal(PROTOCOL_VERSION.major), minor: Minor }),
    desktopTime: Timestamp,
    contractVersion: integer(1, 1000),
    entries: Type.Array(EntryDescriptorSchema, { maxItems: 64 }),
  }),
  'session.reject': message('session.reject', {
    reason: oneOf('upgrade_required', 'unauthorized', 'unavailable'),
    supportedMajor: Major,
  }),
};

/**
 * Has no `sessionId`. `request` adds one, while `subscribe` does not and is refused if it carries
 * one.
 */
const call = { requestId: Uuid, action: EntryName, args: OpenObject };
const answer = { requestId: Uuid };
const ok = { outcome: Type.Literal('ok'), data: OpenObject };
/**
 * A `result` is one of two closed shapes, so it has either `data` or `error` and never both. The
 * `seq` of an event starts at 1; 0 is refused.
 */
const calls = {
  request: message('request', {
    ...{ sessionId: SessionId, ...call },
    acceptBy: Type.Optional(Timestamp),
    requestKey: Type.Optional(Uuid),
  }),
  result: Type.Union([
    message('result', { ...answer, ...ok }),
    message('result', {
      ...{ ...answer, outcome: Type.Literal('error') },
      error: closed({
        code: oneOf(...ERROR_CODES),
        retryable: Type.Boolean(),
        message: Type.Optional(text(1, 300)),
      }),
    }),
  ]),
  subscribe: message('subscribe', call),
  unsubscribe: message('unsubscribe', { subscriptionId: Uuid }),
  event: message('event', { subscriptionId: Uuid, seq: integer(1), data: OpenObject }),
  resync: message('resync', { subscriptionId: Uuid }),
  'flow.ack': message('flow.ack', { frames: Count, bytes: Count }),
};

/**
 * Three of these have no fields at all; their `type` is the whole message.
 */
const pairing = {
  'pair.secret': message('pair.secret', { invitationId: Uuid, phoneInstallationId: Uuid, secret: Key32 }),
  'pair.pending': message('pair.pending', {}),
  'pair.approved': message('pair.approved', {}),
  'pair.rejected': message('pair.rejected', { reason: oneOf('denied', 'expired', 'superseded') }),
  'pair.confirm': message('pair.confirm', {}),
};

/**
 * Both ids are in the request, the cancel and the result. A failed `source.result` has its `code`
 * at the top, not within an `error` as `result` has.
 */
const source = { sessionId: SessionId, requestId: Uuid };
/** What the desktop asks of a phone. */
export const COMPANION_SCHEMAS = {
  'source.request': message('source.request', {
    ...{ ...source, action: EntryName, args: OpenObject },
    deadlineMs: integer(1, COMPANION_LIMITS.deadlineMs),
  }),
  'source.cancel': message('source.cancel', source),
  'source.result': Type.Union([
    message('source.result', { ...source, ...ok }),
    message('source.result', { ...source, outcome: Type.Literal('error'), code: CompanionErrorCode }),
  ]),
};

/**
 * Each key must equal the `type` of its schema: the decoder finds the schema by that key, and
 * under another one the message could never match. A key used in two groups would silently keep
 * the later schema.
 */
export const MESSAGE_SCHEMAS = { ...opening, ...calls, ...pairing, ...COMPANION_SCHEMAS };
export type MessageType = keyof typeof MESSAGE_SCHEMAS;
/**
 * Maps each name to its message and then takes all the values, which gives a union told apart by
 * `type`.
 */
export type ApplicationMessage = { [Name in MessageType]: Static<(typeof MESSAGE_SCHEMAS)[Name]> }[MessageType];

/** One message of a secure session. Who may send it, and when, is for the caller to judge. */
export function decodeMessage(bytes: Uint8Array): ApplicationMessage {
  // The cast only allows the look at `type`; nothing is known of the value yet. It may be null,
  // whose `typeof` is also `object`, hence the `?.` below.
  const value = parseStrictJson(bytes) as { type?: unknown } | null;
  const type = typeof value === 'object' ? value?.type : undefined;
  // Own keys only: a plain lookup of `constructor` would find an inherited function instead of a
  // schema.
  const isKnown = typeof type === 'string' && Object.hasOwn(MESSAGE_SCHEMAS, type);
  // `isKnown` has to come first, as there is no schema to match for an unknown type.
  if (!isKnown || !matchesSchema(MESSAGE_SCHEMAS[type as MessageType], value))
    throw new ProtocolError('invalid_message');
  return value as ApplicationMessage;
}
