import { uuidToBytes } from '../protocol/bytes.ts';
import { ProtocolError } from '../protocol/protocol-error.ts';

const LABEL = 'RemoteLink/1\0';
const ENVIRONMENTS = ['development', 'staging', 'production'];
const MODES = ['paired', 'pairing'];
const NIL_UUID = '00000000-0000-0000-0000-000000000000';

/** What a session is bound to. Each end says it from what it knows itself. */
export interface PrologueContext {
  environment: string;
  accountId: string;
  desktopId: string;
  phoneInstallationId: string;
  /** The route through the relay. */
  connectionId: string;
  mode: 'paired' | 'pairing';
  /** Null for a phone that is paired. */
  invitationId: string | null;
}

/** With another byte at one end, the handshake fails. */
export function buildPrologue(context: PrologueContext): Buffer {
  const { accountId, desktopId, phoneInstallationId, connectionId, invitationId } = context;
  const environment = ENVIRONMENTS.indexOf(context.environment);
  const mode = MODES.indexOf(context.mode);
  const isInvited = invitationId !== null && invitationId !== NIL_UUID;
  const isNobody = invitationId === null;
  if (environment < 0 || mode < 0 || !(context.mode === 'pairing' ? isInvited : isNobody)) {
    throw new ProtocolError('invalid_context');
  }
  return Buffer.concat([
    Buffer.from(LABEL),
    Buffer.from([environment]),
    ...[accountId, desktopId, phoneInstallationId, connectionId].map(uuidToBytes),
    Buffer.from([mode]),
    uuidToBytes(invitationId ?? NIL_UUID),
  ]);
}
