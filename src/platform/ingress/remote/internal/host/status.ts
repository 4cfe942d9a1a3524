/*
 * Turns what is known about remote access into the single status that is shown. The checks in
 * `buildStatus` run in order of precedence and the first that holds decides: signing in, not
 * bound, turned off, stopped, and then the connection itself by way of a table. The pairing
 * appears only in that last case.
 */
import type { Listeners } from '../../../../../shared/listeners.ts';
import type {
  PairingView,
  PhoneView,
  RemoteAccessStatus,
  RemoteStatusError,
} from '../../../../../shared/platform-contracts/remote-access.ts';
import type { PhoneRecord } from '../sqlite/paired-phones.ts';
import type { ConnectorState } from './supervisor.ts';

interface StatusInput {
  isBound: boolean;
  isEnabled: boolean;
  signingIn: 'sending' | 'check_email' | null;
  connection: ConnectorState;
  error: RemoteStatusError | null;
  pairing: PairingView | null;
  phones: PhoneRecord[];
  /** The fingerprints of those that are served now. */
  connected: ReadonlySet<string>;
}

type Shown = { state: RemoteAccessStatus['state']; error?: RemoteStatusError };
/**
 * `stopped` has no fixed meaning, so `buildStatus` settles it before the lookup. Any other state
 * added to `ConnectorState` fails to compile until it has an entry here.
 */
const CONNECTIONS: Record<Exclude<ConnectorState, 'stopped'>, Shown> = {
  online: { state: 'connected' },
  connecting: { state: 'connecting' },
  offline: { state: 'reconnecting' },
  suspended: { state: 'reconnecting' },
  failed: { state: 'error', error: 'connector_failed' },
  replaced: { state: 'error', error: 'replaced' },
  rejected: { state: 'error', error: 'credential_rejected' },
};

export function buildStatus(input: StatusInput): RemoteAccessStatus {
  const { isBound, isEnabled, signingIn, connection, error, phones, connected } = input;
  // `sending` still leads to the state `signing_in`, but with a null step.
  const signIn = signingIn === 'check_email' ? signingIn : null;
  const base = { error, signIn, pairing: null, phones: phones.map((phone) => phoneView(phone, connected)) };
  if (signingIn) return { ...base, state: 'signing_in' };
  if (!isBound) return { ...base, state: 'off', phones: [] };
  if (!isEnabled) return { ...base, state: 'disabled' };
  if (connection === 'stopped') return { ...base, state: error ? 'error' : 'connecting' };
  const shown = CONNECTIONS[connection];
  // A known error replaces the derived one, but does not change the state: `online` with an error
  // stays `connected`.
  return { ...base, state: shown.state, error: error ?? shown.error ?? null, pairing: input.pairing };
}

function phoneView(phone: PhoneRecord, connected: ReadonlySet<string>): PhoneView {
  const { fingerprint, approvedAt, activation, cloudRevoke } = phone;
  const isActive = phone.status === 'active';
  return {
    id: fingerprint,
    fingerprint: formatFingerprint(fingerprint),
    approvedAt,
    status: isActive ? 'active' : 'removed',
    connected: isActive && connected.has(fingerprint),
    setup: activation === 'activated' ? 'complete' : activation === 'expired' ? 'failed' : 'pending',
    cloudRemoval: cloudRevoke === 'pending' || cloudRevoke === 'done' ? cloudRevoke : 'none',
  };
}

/** In groups that a person can compare. */
export function formatFingerprint(hex: string): string {
  // The last group may be shorter: `abcdef` becomes `abcd ef`. An empty string has no match and
  // comes back as it is.
  return hex.match(/.{1,4}/g)?.join(' ') ?? hex;
}

export type StatusHub = Listeners<RemoteAccessStatus>;
