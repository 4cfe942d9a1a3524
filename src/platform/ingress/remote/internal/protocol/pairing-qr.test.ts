/*
 * Pins the exact text of a pairing code and checks that a payload off the schema throws
 * `invalid_message` instead of being encoded. Both tests start from one valid payload, and the
 * second lays one change at a time over it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { encodePairingQr, type PairingQr } from './pairing-qr.ts';

const ID = '00112233-4455-6677-8899-aabbccddeeff';
const KEY = 'A'.repeat(43);
const payload: PairingQr = {
  v: 1,
  type: 'zivra.pair',
  environment: 'staging',
  accountId: ID,
  desktopId: ID,
  desktopKey: KEY,
  invitationId: ID,
  secret: KEY,
  expiresAt: '2027-01-01T00:00:00.000Z',
};

test('the code is one line of JSON', () => {
  const ids = `"accountId":"${ID}","desktopId":"${ID}","desktopKey":"${KEY}","invitationId":"${ID}"`;
  const end = `"secret":"${KEY}","expiresAt":"2027-01-01T00:00:00.000Z"}`;
  // Compared as text and not as parsed JSON, so that a change in the order of the fields shows
  // too.
  assert.equal(encodePairingQr(payload), `{"v":1,"type":"zivra.pair","environment":"staging",${ids},${end}`);
});

test('nothing else is ever shown as a code', () => {
  const changes = [
    ...[{ relay: 'wss://example.test' }, { v: 2 }, { type: 'other' }, { environment: 'local' }, { secret: undefined }],
    ...[{ desktopKey: `${KEY}=` }, { secret: `${KEY.slice(1)}+` }, { accountId: ID.toUpperCase() }],
    ...[{ expiresAt: '2027-01-01T00:00:00Z' }, { expiresAt: '2027-01-01T00:00:00.000' }],
  ];
  for (const change of changes) {
    // The cast lets through what the type forbids, so that the check at run time has to refuse it.
    const changed = { ...payload, ...change } as PairingQr;
    assert.throws(() => encodePairingQr(changed), { code: 'invalid_message' }, JSON.stringify(change));
  }
});
