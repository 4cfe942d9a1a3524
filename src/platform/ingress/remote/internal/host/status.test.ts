/*
 * Checks which state `buildStatus` shows when several conditions hold at once, and how stored
 * phone records become views. Each case overrides a few fields of an input that is fully online,
 * so those fields are its only difference from a connected desktop. The comparison is partial:
 * fields left out of `shown` are not checked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RemoteAccessStatus } from '../../../../../shared/platform-contracts/remote-access.ts';
import type { PhoneRecord } from '../sqlite/paired-phones.ts';
import { buildStatus } from './status.ts';

type Input = Parameters<typeof buildStatus>[0];

/**
 * Sixteen digits four times over make 64, which are shown as sixteen groups of four.
 */
const FINGERPRINT = '0123456789abcdef'.repeat(4);
const PHONE: PhoneRecord = {
  ...{ fingerprint: FINGERPRINT, phoneInstallationId: 'phone', status: 'active', approvedAt: 'then' },
  ...{ activation: null, cloudRevoke: 'not_needed' },
};
const PAIRING = { phase: 'waiting', expiresAt: 'soon', qrSvgDataUrl: '', code: '', candidate: null } as const;
const ONLINE: Input = {
  ...{ isBound: true, isEnabled: true, signingIn: null, connection: 'online', error: null, pairing: PAIRING },
  ...{ phones: [PHONE], connected: new Set([FINGERPRINT]) },
};

const cases: { name: string; input: Partial<Input>; shown: Partial<RemoteAccessStatus> }[] = [
  { name: 'a connection with a pairing', input: {}, shown: { state: 'connected', error: null, pairing: PAIRING } },
  {
    name: 'a new sign-in before all else',
    input: { signingIn: 'sending' },
    shown: { state: 'signing_in', signIn: null, pairing: null },
  },
  { name: 'no phones of nobody', input: { isBound: false }, shown: { state: 'off', phones: [] } },
  { name: 'what is turned off', input: { isEnabled: false }, shown: { state: 'disabled', pairing: null } },
  {
    name: 'a stop with its reason',
    input: { connection: 'stopped', error: 'db_unencrypted' },
    shown: { state: 'error' },
  },
  { name: 'a stop without one as a start', input: { connection: 'stopped' }, shown: { state: 'connecting' } },
  {
    name: 'the reason that is known rather than the one that is derived',
    input: { connection: 'replaced', error: 'pairing_failed' },
    shown: { state: 'error', error: 'pairing_failed' },
  },
  {
    name: 'a refused desktop',
    input: { connection: 'rejected' },
    shown: { state: 'error', error: 'credential_rejected' },
  },
];

for (const { name, input, shown } of cases) {
  // The case is spread last so that its fields win over those of `ONLINE`.
  test(`the status shows ${name}`, () => assert.partialDeepStrictEqual(buildStatus({ ...ONLINE, ...input }), shown));
}

test('a phone is shown with what its user compares and waits for', () => {
  // All three share the one fingerprint that is in `connected`. The revoked phone thus shows that
  // a listed key alone is not enough to appear connected, and the first that a null activation
  // reads as pending.
  const phones = [
    PHONE,
    { ...PHONE, activation: 'expired' as const },
    { ...PHONE, status: 'revoked' as const, activation: 'activated' as const, cloudRevoke: 'pending' as const },
  ];
  const views = buildStatus({ ...ONLINE, phones }).phones;
  // Repeating leaves a space after the last group, which the trim removes.
  assert.equal(views[0]?.fingerprint, '0123 4567 89ab cdef '.repeat(4).trim());
  assert.deepEqual(
    views.map((it) => [it.status, it.connected, it.setup, it.cloudRemoval]),
    [
      ['active', true, 'pending', 'none'],
      ['active', true, 'failed', 'none'],
      ['removed', false, 'complete', 'pending'],
    ],
  );
});
