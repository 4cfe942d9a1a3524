import { mutate, subscribe } from '../sdk/contract.ts';
import { closed, Sha256, text } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

export type RemoteStatusError =
  | 'no_service'
  | 'vault_unavailable'
  | 'vault_basic_text'
  | 'db_unencrypted'
  | 'vault_lost'
  | 'invalid_email'
  | 'sign_in_timeout'
  | 'sign_in_failed'
  | 'registration_failed'
  | 'account_mismatch'
  | 'pairing_offline'
  | 'pairing_failed'
  | 'forget_failed'
  | 'not_saved'
  | 'connector_failed'
  | 'replaced'
  | 'credential_rejected';

/** The code and its image exist only while they wait for a phone. */
export interface PairingView {
  phase: 'waiting' | 'awaiting_approval' | 'approved' | 'expired' | 'ended';
  /** An ISO time. */
  expiresAt: string;
  qrSvgDataUrl: string | null;
  code: string | null;
  /** The phone that proved the code. */
  candidate: { fingerprint: string } | null;
}

export interface PhoneView {
  /** The fingerprint of the phone's key. */
  id: string;
  /** The same in groups of four. */
  fingerprint: string;
  /** An ISO time. */
  approvedAt: string;
  status: 'active' | 'removed';
  connected: boolean;
  setup: 'complete' | 'pending' | 'failed';
  cloudRemoval: 'none' | 'pending' | 'done';
}

/** Holds no secret but the pairing code. */
export interface RemoteAccessStatus {
  state: 'off' | 'signing_in' | 'disabled' | 'connecting' | 'connected' | 'reconnecting' | 'error';
  error: RemoteStatusError | null;
  signIn: 'check_email' | null;
  pairing: PairingView | null;
  phones: PhoneView[];
}

export const remoteAccessContracts = {
  'remote.status': subscribe(closed({}), describedObject<RemoteAccessStatus>()),
  'remote.signIn': mutate(closed({ email: text(1, 254) }), closed({})),
  'remote.cancelSignIn': mutate(closed({}), closed({})),
  'remote.turnOn': mutate(closed({}), closed({})),
  'remote.turnOff': mutate(closed({}), closed({})),
  'remote.forget': mutate(closed({}), closed({})),
  'remote.startPairing': mutate(closed({}), closed({})),
  'remote.cancelPairing': mutate(closed({}), closed({})),
  'remote.removePhone': mutate(closed({ id: Sha256 }), closed({})),
  'remote.retry': mutate(closed({}), closed({})),
};
