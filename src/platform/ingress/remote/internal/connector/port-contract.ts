/*
 * Defines which messages may cross the port between main and the connector, and checks them at run
 * time. Each direction has a union of closed object schemas, told apart by the literal in t, and
 * the TypeScript types are derived from these same schemas. A value goes to the parser of its
 * direction and comes back typed, or as null when it fits no member.
 */
import Type, { type Static, type TProperties, type TSchema } from 'typebox';
import { matchesSchema } from '../../../../../shared/sdk/matches-schema.ts';
import { closed, integer, oneOf, shortText } from '../../../../../shared/sdk/schemas.ts';
import { Count, Key32, Major, Minor, SessionId, Uuid } from '../protocol/fields.ts';

/**
 * Both the type and the check in session.closed come from this list, so a new reason is added here
 * alone.
 */
const CLOSE_REASONS = [
  'relay_closed',
  'protocol',
  'handshake',
  'pin_mismatch',
  'timeout',
  'overflow',
  'rollover',
  'send_failed',
  'flow',
  'closed_by_main',
  'rejected',
  'replaced',
] as const;
export type CloseReason = (typeof CLOSE_REASONS)[number];

/** As many phones can be paired. */
export const MAX_PINS = 64;
const Generation = integer(1);
const Ticket = shortText(1, 2_048);
/** An origin, on this computer also without encryption. */
const RelayUrl = Type.String({ pattern: '^(?:wss://[a-z0-9.-]+(?::\\d{1,5})?|ws://127\\.0\\.0\\.1:\\d{1,5})$' });
const Fingerprint = Type.String({ pattern: '^[0-9a-f]{64}$' });
/**
 * Base64url without padding: 87,359 characters are 21,839 groups of four for 65,517 bytes, and
 * three more characters for the last 2 bytes.
 */
const Plaintext = Type.String({ pattern: '^[A-Za-z0-9_-]{1,87359}$' }); // 65,519 bytes

/**
 * Name keeps the literal type of t, by which TypeScript narrows the union. As the object is
 * closed, an extra field gets the whole message refused.
 */
function member<Name extends string, Fields extends TProperties>(t: Name, fields: Fields) {
  return closed({ t: Type.Literal(t), ...fields });
}

const route = { routeId: Uuid, sessionId: SessionId };

/**
 * What send carries is not checked here, though the field must be there.
 */
const MainToConnectorSchema = Type.Union([
  member('config', {
    generation: Generation,
    environment: oneOf('development', 'staging', 'production'),
    accountId: Uuid,
    desktopId: Uuid,
    relayUrl: RelayUrl,
    identityKey: Key32,
  }),
  member('pins', {
    pins: Type.Array(closed({ phoneInstallationId: Uuid, publicKey: Key32 }), { maxItems: MAX_PINS }),
  }),
  member('invitation', { invitationId: Uuid, expiresAt: Count }),
  member('invitation-clear', {}),
  member('connect', { ticket: Ticket }),
  member('renew', { ticket: Ticket }),
  member('disconnect', {}),
  member('send', { ...route, message: Type.Unknown() }),
  member('close-route', { routeId: Uuid }),
]);
export type MainToConnector = Static<typeof MainToConnectorSchema>;

/**
 * The status in relay.closed ends at 599. RelayLink reports a higher one as 0, since the message
 * would be refused otherwise.
 */
const ConnectorToMainSchema = Type.Union([
  member('ready', {}),
  member('relay.open', { socketId: Uuid, leaseDeadline: Count }),
  member('relay.lease', { leaseDeadline: Count }),
  member('relay.renew-rejected', {}),
  member('relay.closed', { code: integer(0, 4_999), status: integer(0, 599) }),
  member('session.hello', {
    ...{ generation: Generation, ...route, phoneInstallationId: Uuid, fingerprint: Fingerprint },
    ...{ major: Major, minor: Minor },
  }),
  member('session.message', { ...route, plaintext: Plaintext }),
  member('session.credit', { ...route, available: Type.Boolean() }),
  member('session.closed', {
    routeId: Uuid,
    sessionId: Type.Union([SessionId, Type.Null()]),
    reason: oneOf(...CLOSE_REASONS),
  }),
  member('pair.candidate', {
    ...{ generation: Generation, ...route },
    ...{ routeInstallationId: Uuid, routeInvitationId: Uuid },
    ...{ claimedInstallationId: Uuid, claimedInvitationId: Uuid },
    ...{ phoneKey: Key32, secret: Key32 },
  }),
  member('pair.confirmed', route),
  member('fault', { code: oneOf('invalid_message', 'invalid_config') }),
]);
export type ConnectorToMain = Static<typeof ConnectorToMainSchema>;

export function parseMainToConnector(value: unknown): MainToConnector | null {
  return parse(MainToConnectorSchema, value);
}

export function parseConnectorToMain(value: unknown): ConnectorToMain | null {
  return parse(ConnectorToMainSchema, value);
}

/**
 * Gives back the very object it was given, not a copy.
 */
function parse<Schema extends TSchema>(schema: Schema, value: unknown): Static<Schema> | null {
  return matchesSchema(schema, value) ? value : null;
}
