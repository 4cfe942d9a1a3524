/*
 * Packs and unpacks the binary frames of the relay's socket, and reads and writes the JSON control
 * messages, which have the same size limit as the body of a `control` frame. On the way in,
 * `decodeFrame` yields a kind and a body, and a control body can then go to `decodeRelayControl`.
 * On the way out, `encodeEndpointControl` makes a body that `encodeFrame` can wrap. The frame
 * functions check the size of a body but never look inside it.
 */
import Type, { type Static } from 'typebox';
import { matchesSchema } from '../../../../../shared/sdk/matches-schema.ts';
import { closed, oneOf, text } from '../../../../../shared/sdk/schemas.ts';
import { bytesToUuid, uuidToBytes } from './bytes.ts';
import { Count, Uuid } from './fields.ts';
import { ProtocolError } from './protocol-error.ts';
import { parseStrictJson } from './strict-json.ts';

const FRAME_VERSION = 1;
/**
 * One byte for the version, one for the kind, two reserved ones that must be zero, and 16 for the
 * connection id.
 */
const FRAME_HEADER_BYTES = 20;
export const MAX_NOISE_MESSAGE_BYTES = 65_535;
const MAX_CONTROL_BYTES = 4_096;
export const MAX_FRAME_BYTES = FRAME_HEADER_BYTES + MAX_NOISE_MESSAGE_BYTES;

/** In the order of their numbers, from 1. */
const KINDS = ['handshake', 'data', 'control'] as const;
export type FrameKind = (typeof KINDS)[number];

/** One binary message of the relay's socket. */
export interface Frame {
  kind: FrameKind;
  /** Names the route of one phone, or the socket itself. */
  connectionId: string;
  body: Uint8Array;
}

export function encodeFrame({ kind, connectionId, body }: Frame): Buffer {
  // An empty body is refused here because `decodeFrame` would not take it either.
  if (body.length === 0) throw new ProtocolError('invalid_frame');
  if (body.length > maxBody(kind)) throw new ProtocolError('too_large');
  // The place in KINDS is the number on the wire: `data` at index 1 is sent as 2. Reordering the
  // list would change the format.
  const header = Buffer.from([FRAME_VERSION, KINDS.indexOf(kind) + 1, 0, 0]);
  return Buffer.concat([header, uuidToBytes(connectionId), body]);
}

export function decodeFrame(message: Uint8Array): Frame {
  if (message.length > MAX_FRAME_BYTES) throw new ProtocolError('too_large');
  // A message of fewer than two bytes has no number, so it counts as 0.
  const [version, number = 0, ...reserved] = message.subarray(0, 4);
  // Number 0 looks up index -1 and number 4 index 3; both give undefined, which is refused below.
  const kind = KINDS[number - 1];
  const isFrame = message.length > FRAME_HEADER_BYTES && version === FRAME_VERSION && !reserved.some(Boolean);
  if (!isFrame || !kind) throw new ProtocolError('invalid_frame');
  // A view of the message, not a copy: whoever changes the message's bytes later changes this body
  // too.
  const body = message.subarray(FRAME_HEADER_BYTES);
  // Matters for `control` alone, since the check of the whole frame already holds the other kinds
  // to their limit.
  if (body.length > maxBody(kind)) throw new ProtocolError('too_large');
  return { kind, connectionId: bytesToUuid(message.subarray(4, FRAME_HEADER_BYTES)), body };
}

function maxBody(kind: FrameKind): number {
  return kind === 'control' ? MAX_CONTROL_BYTES : MAX_NOISE_MESSAGE_BYTES;
}

/**
 * The schema is a fixed list, so a reason that is not in it makes the whole message invalid. A new
 * reason has to be known here before a relay sends it.
 */
const RouteClosedReason = oneOf(
  'closed',
  'replaced',
  'revoked',
  'lease_expired',
  'stalled',
  'flow_exhausted',
  'rate_limited',
  'renewal_rejected',
  'send_failed',
  'text_frame',
  'invalid_frame',
  'invalid_control',
  'unsupported_control',
  'invalid_ack',
  'wrong_route',
  'desktop_unavailable',
  'no_route',
);

const Welcome = closed({
  type: Type.Literal('relay.welcome'),
  socketId: Uuid,
  generation: Count,
  leaseDeadline: Count,
});
const Lease = closed({ type: Type.Literal('relay.lease'), leaseDeadline: Count });
const RenewRejected = closed({ type: Type.Literal('relay.renew.rejected'), reason: Type.Literal('stale_grant') });
const routeOpen = { type: Type.Literal('relay.route.open'), installationId: Uuid };
/**
 * Two closed shapes instead of one optional field, so that `pairing` without an `invitationId` and
 * `paired` with one are both refused.
 */
const RouteOpen = Type.Union([
  closed({ ...routeOpen, mode: Type.Literal('paired') }),
  closed({ ...routeOpen, mode: Type.Literal('pairing'), invitationId: Uuid }),
]);
export type RouteOpen = Static<typeof RouteOpen>;
const RouteClosed = closed({ type: Type.Literal('relay.route.closed'), reason: RouteClosedReason });

/** What the relay tells the desktop. */
const RelayControl = Type.Union([Welcome, Lease, RenewRejected, RouteOpen, RouteClosed]);
export type RelayControl = Static<typeof RelayControl>;

/** What the desktop tells the relay. */
const EndpointControl = Type.Union([
  closed({ type: Type.Literal('relay.renew'), ticket: text(1, 2_048) }),
  closed({ type: Type.Literal('relay.ack'), frames: Count, bytes: Count }),
]);
export type EndpointControl = Static<typeof EndpointControl>;

export function decodeRelayControl(body: Uint8Array): RelayControl {
  // Errors of the parser, such as `too_large`, pass through with their own codes.
  const message = parseStrictJson(body, MAX_CONTROL_BYTES);
  if (!matchesSchema(RelayControl, message)) throw new ProtocolError('invalid_message');
  return message;
}

export function encodeEndpointControl(message: EndpointControl): Buffer {
  // The static type cannot express ranges: an empty ticket or -1 frames compiles, and is stopped
  // here.
  if (!matchesSchema(EndpointControl, message)) throw new ProtocolError('invalid_message');
  const body = Buffer.from(JSON.stringify(message));
  // The schema limits letters, not bytes. A ticket of 2,048 letters `é` passes it and still makes
  // 4,130 bytes.
  if (body.length > MAX_CONTROL_BYTES) throw new ProtocolError('too_large');
  return body;
}
