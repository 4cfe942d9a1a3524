import Type, { type Static } from 'typebox';
import { matchesSchema } from '../../../../../shared/sdk/matches-schema.ts';
import { closed, oneOf } from '../../../../../shared/sdk/schemas.ts';
import { Key32, Timestamp, Uuid } from './fields.ts';
import { ProtocolError } from './protocol-error.ts';

/** What a phone needs to pair. It never names an address: the phone knows the relay by itself. */
const PairingQrSchema = closed({
  v: Type.Literal(1),
  type: Type.Literal('zivra.pair'),
  environment: oneOf('development', 'staging', 'production'),
  accountId: Uuid,
  desktopId: Uuid,
  desktopKey: Key32,
  invitationId: Uuid,
  secret: Key32,
  expiresAt: Timestamp,
});
export type PairingQr = Static<typeof PairingQrSchema>;

export function encodePairingQr(payload: PairingQr): string {
  if (!matchesSchema(PairingQrSchema, payload)) throw new ProtocolError('invalid_message');
  return JSON.stringify(payload);
}
