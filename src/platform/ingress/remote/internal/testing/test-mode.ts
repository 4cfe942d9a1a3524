/*
 * Plays the outside world for remote access and registers the channels with which a test steers
 * it. One PlayedPhone and one protection value are shared by both halves: rendering a QR code
 * hands its text to the phone, and the channels pair, connect and send with that same phone. With
 * hasService the played connector and renderQr are left out, so this phone never gets an
 * invitation and its pair channel throws.
 */
import { randomUUID } from 'node:crypto';
import type { TestModeRegistrar } from '../../../../context/index.ts';
import { TEST_STORAGE } from '../../../../secrets/index.ts';
import type { ProtectionStatus } from '../host/protection.ts';
import type { RemoteAccessDeps, RemoteAccessService } from '../host/remote-access-service.ts';
import { LEASE_MS, type PhoneCall, PlayedPhone } from './played-phone.ts';

const ACCOUNT_ID = '5e0c6a1b-7f2d-4c3e-9a4b-1c2d3e4f5a6b';
const DESKTOP_ID = '6f1d7b2c-8a3e-4d4f-8b5c-2d3e4f5a6b7c';
const INVITATION_MS = 300_000;
const TURN_MS = 7_140_000;
const QR_IMAGE = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10"><rect width="10" height="10"/></svg>';

/**
 * The first three are replaced in both modes; the others are optional because a real service
 * brings its own.
 */
type Outside = Pick<RemoteAccessDeps, 'protection' | 'signIn' | 'signOut'> &
  Partial<Pick<RemoteAccessDeps, 'accessApiUrl' | 'control' | 'spawn' | 'renderQr'>>;

/**
 * What test mode puts in the place of the world outside. Where it is told of an access service, as the demo is, the
 * real connector speaks with real phones, and only the sign-in, the secret store and the protection are played.
 */
export function createTestModeRemoteAccess({ hasService }: { hasService: boolean }) {
  const phone = new PlayedPhone();
  let protection: ProtectionStatus = { protected: true };
  const outside: Outside = {
    // Reads the variable at each call, so a change made through the channel shows the next time
    // the service asks.
    protection: () => protection,
    signIn: async () => ({ session: Promise.resolve(SESSION), cancel() {} }),
    async signOut() {},
    ...(!hasService && {
      accessApiUrl: 'http://service.invalid',
      control: CONTROL,
      spawn: () => phone.connector(),
      renderQr(text) {
        // Drawing the code counts as scanning it. The returned image is the same for every text
        // and carries none of it.
        phone.scan(text);
        return `data:image/svg+xml;base64,${Buffer.from(QR_IMAGE).toString('base64')}`;
      },
    }),
  };

  function registerChannels(registrar: TestModeRegistrar, service: RemoteAccessService): void {
    registrar.handle('test_remote_access_reset', () => {
      service.resetAll();
      protection = { protected: true };
      // Comes after resetAll, so that messages posted during the reset are cleared from the
      // phone's record too.
      phone.forget();
    });
    registrar.handle('test_remote_access_set_protection', (_sender, reason) => {
      // Null restores the protection; another value becomes the reason why it is missing.
      protection = reason === null ? { protected: true } : ({ protected: false, reason } as ProtectionStatus);
    });
    registrar.handle('test_remote_access_pair_phone', () => ({ fingerprint: phone.pair() }));
    registrar.handle('test_remote_access_connect_phone', () => phone.connect());
    registrar.handle('test_remote_access_phone_request', (_sender, call) => phone.request(call as PhoneCall));
    registrar.handle('test_remote_access_phone_inbox', () => phone.inbox());
    registrar.handle('test_remote_access_sent', () => phone.sentKinds());
  }

  return { storage: TEST_STORAGE, outside, registerChannels };
}

/**
 * Does not run out during a test: expiresAt is the largest safe integer, far beyond what
 * Date.now() returns.
 */
const SESSION = {
  ...{ accessToken: 'amber-rook', refreshToken: null, accountId: ACCOUNT_ID, email: null },
  expiresAt: Number.MAX_SAFE_INTEGER,
};

/** An access service that agrees to everything. */
const CONTROL: RemoteAccessDeps['control'] = {
  registerDesktop: async () => ({ installationId: DESKTOP_ID, credential: 'a'.repeat(43) }),
  createInvitation: async () => ({ invitationId: randomUUID(), expiresAt: Date.now() + INVITATION_MS }),
  activateInvitation: async () => ({ grantId: randomUUID(), grantVersion: 1 }),
  // Uses the same lease length as the relay.open of the played connector, 900,000 ms or 15
  // minutes.
  relayTicket: async () => ({ ticket: 'palm-voyage', leaseDeadline: Date.now() + LEASE_MS }),
  async revokeGrant() {},
  // With no ICE servers listed there is no STUN or TURN server to contact. The expiry lies 119
  // minutes ahead.
  turnCredentials: async () => ({ iceServers: [], expiresAt: Date.now() + TURN_MS }),
};
