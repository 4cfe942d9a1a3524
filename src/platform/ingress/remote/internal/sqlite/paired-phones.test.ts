/*
 * Follows paired phones through pairing, activation, removal and withdrawal in the cloud, on a
 * database that is already bound to an account. The helpers pair and activate take the real steps,
 * and each test then reads the state through the same queries that other code would use. Three
 * things change together and are checked together: the status of the phone, the activation of its
 * invitation and the withdrawal of its grant. Refused pairings are compared by the full content of
 * the tables before and after.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { Connection } from '../../../../db/index.ts';
import { grantsToRevoke, markCloudRevoked, pendingCloudRevocations } from './cloud-grants.ts';
import { activePhonePins, isActivePeer, listPhones, peerBinding, revokePairedPhone } from './paired-phones.ts';
import {
  commitPairing,
  markActivated,
  markActivationExpired,
  type PairingCommit,
  pendingActivations,
} from './pairing-commits.ts';
import { getRemoteBinding, resetRemoteAccessData, setRemoteEnabled } from './remote-state.ts';
import { ACCOUNT, approval, boundDatabase, DESKTOP, ENVIRONMENT } from './testing-phones.ts';

const NOW = '2030-01-02T00:00:00.000Z';
const TABLES = ['remote_access_state', 'remote_paired_phones', 'remote_pairing_commits', 'remote_phone_grants'];
const [PHONE, OTHER_PHONE] = [randomUUID(), randomUUID()];

/**
 * Whole rows are compared, so even a changed timestamp or version would show.
 */
const contentOf = (db: Connection) => TABLES.map((table) => db.prepare(`SELECT * FROM ${table}`).all());
/**
 * Gives status, activation and withdrawal for each listed phone. A revoked phone is in the list
 * only while its withdrawal is pending, so an empty result does not mean that its row is gone.
 */
const statesOf = (db: Connection) =>
  listPhones(db, ENVIRONMENT).map(({ status, activation, cloudRevoke }) => [status, activation, cloudRevoke]);
const versionOf = (db: Connection, { fingerprint }: PairingCommit) =>
  db.prepare('SELECT policy_version FROM remote_paired_phones WHERE peer_fingerprint = ?').pluck().get(fingerprint);

/**
 * The same key name gives the same fingerprint again, which is how the tests let a phone return
 * with its old key or another phone claim it.
 */
function pair(db: Connection, ...how: Parameters<typeof approval>): PairingCommit {
  const commit = approval(...how);
  commitPairing(db, commit);
  return commit;
}

/** Gives the id of the grant. */
function activate(db: Connection, { invitationId }: PairingCommit) {
  const grantId = randomUUID();
  // The phone is null when the activation was not accepted, though the id made above is returned
  // all the same.
  return { grantId, phone: markActivated(db, ENVIRONMENT, invitationId, { grantId, grantVersion: 1 }, NOW) };
}

test('a phone that pairs with a new key leaves its old one behind, whose grant is withdrawn', () => {
  const db = boundDatabase();
  const old = pair(db, 'old', PHONE);
  const { grantId } = activate(db, old);
  const renewed = pair(db, 'new', PHONE, { approvedAt: NOW });
  assert.equal(isActivePeer(db, ENVIRONMENT, old.fingerprint), false);
  // Pairing stored version 1, and the removal that the new pairing caused raised it to 2.
  assert.equal(versionOf(db, old), 2);
  assert.deepEqual(peerBinding(db, ENVIRONMENT, renewed.fingerprint), {
    phoneInstallationId: PHONE,
    accountId: ACCOUNT,
  });
  assert.deepEqual(activePhonePins(db, ENVIRONMENT), [{ phoneInstallationId: PHONE, publicKey: renewed.publicKey }]);
  const revocation = { fingerprint: old.fingerprint, grantId };
  assert.deepEqual(pendingCloudRevocations(db, ENVIRONMENT), [revocation]);
  assert.deepEqual(statesOf(db), [
    ['revoked', 'activated', 'pending'],
    ['active', 'pending', 'none'],
  ]);
  markCloudRevoked(db, ENVIRONMENT, revocation, NOW);
  // With its withdrawal done, the revoked phone leaves the list.
  assert.deepEqual(statesOf(db), [['active', 'pending', 'none']]);
});

test('a phone that pairs again with its key keeps its grant until it has the next one', () => {
  const db = boundDatabase();
  const first = pair(db, 'key', PHONE);
  const { grantId: oldGrant } = activate(db, first);
  const second = pair(db, 'key', PHONE);
  // Version 1 from the first pairing, 2 when the second retired it, and 3 when the same row was
  // made active again.
  assert.equal(versionOf(db, second), 3);
  // The phone is active while its old grant is still to be withdrawn, so one row carries both
  // facts until the next grant replaces the old id.
  assert.deepEqual(statesOf(db), [['active', 'pending', 'pending']]);
  assert.deepEqual(grantsToRevoke(db, ENVIRONMENT), [oldGrant]);

  const { grantId, phone } = activate(db, second);
  assert.deepEqual(phone, { fingerprint: second.fingerprint, active: true });
  // The removal of the old grant was under way all the time, and ends only now.
  markCloudRevoked(db, ENVIRONMENT, { fingerprint: second.fingerprint, grantId: oldGrant }, NOW);
  // The late report names the old grant, while the row holds the new one by now. It therefore
  // matches nothing, and the new grant is not marked as withdrawn.
  assert.deepEqual(statesOf(db), [['active', 'activated', 'none']]);
  assert.ok(revokePairedPhone(db, ENVIRONMENT, second.fingerprint, NOW));
  assert.deepEqual(pendingCloudRevocations(db, ENVIRONMENT), [{ fingerprint: second.fingerprint, grantId }]);
});

test('the grant that follows a removed one is withdrawn in its turn', () => {
  const db = boundDatabase();
  const { grantId: oldGrant } = activate(db, pair(db, 'key', PHONE));
  const second = pair(db, 'key', PHONE);
  // This time the withdrawal ends before the new grant comes, so the row says done. Activation has
  // to set it back to none, because a removal starts a withdrawal only from there.
  markCloudRevoked(db, ENVIRONMENT, { fingerprint: second.fingerprint, grantId: oldGrant }, NOW);
  const { grantId } = activate(db, second);
  pair(db, 'new', PHONE);
  assert.deepEqual(pendingCloudRevocations(db, ENVIRONMENT), [{ fingerprint: second.fingerprint, grantId }]);
});

const refusals: { name: string; message: RegExp; prepare(db: Connection): PairingCommit }[] = [
  {
    name: 'a key that another phone uses',
    message: /^Error: this key is already paired$/,
    prepare(db) {
      pair(db, 'key', PHONE);
      // Only pairings of the same phone are retired first, so the key is still active under the
      // other one.
      return approval('key', OTHER_PHONE);
    },
  },
  {
    name: "a removed phone's key while its grant is not withdrawn",
    message: /^Error: the old grant of this key awaits cloud removal$/,
    prepare(db) {
      const removed = pair(db, 'key', PHONE);
      activate(db, removed);
      // The grant was given, so the removal leaves it pending with an id, and that id keeps the
      // key reserved for its phone.
      revokePairedPhone(db, ENVIRONMENT, removed.fingerprint, NOW);
      return approval('key', OTHER_PHONE);
    },
  },
  {
    name: 'an invitation that was used',
    message: /UNIQUE/,
    // The key is new, so this gets as far as storing the phone and fails only at the reused
    // invitation. By then the phone's earlier pairing is already retired, and the rollback must
    // bring it back.
    prepare: (db) => approval('new', PHONE, { invitationId: pair(db, 'key', PHONE).invitationId }),
  },
  {
    name: 'a 65th phone, which the link could not take',
    message: /^Error: too many phones are paired$/,
    prepare(db) {
      // Each phone has its own id and key, so none of them retires another and all 64 stay active.
      for (let number = 1; number <= 64; number++) pair(db, `key ${number}`, randomUUID());
      return approval('new', randomUUID());
    },
  },
];

for (const { name, message, prepare } of refusals) {
  test(`no pairing of ${name}, and nothing changes`, () => {
    const db = boundDatabase();
    const refused = prepare(db);
    // Taken after prepare, so that only the refused commit is measured.
    const before = contentOf(db);
    assert.throws(() => commitPairing(db, refused), message);
    assert.deepEqual(contentOf(db), before);
  });
}

test('of 64 phones, each can pair again', () => {
  const db = boundDatabase();
  const phones = Array.from({ length: 64 }, () => randomUUID());
  for (const phone of phones) pair(db, phone, phone);
  // The phone's old key is retired before the count, so it goes from 64 to 63 and back to 64,
  // which is still allowed.
  pair(db, 'new', phones[0]!);
  assert.equal(activePhonePins(db, ENVIRONMENT).length, 64);
});

test('only the newest pairing of a phone is activated', () => {
  const db = boundDatabase();
  const [first, second] = [pair(db, 'old', PHONE), pair(db, 'new', PHONE)];
  assert.deepEqual(
    pendingActivations(db, ENVIRONMENT).map((it) => it.invitationId),
    [second.invitationId],
  );
  // The second pairing expired the first invitation, so its late grant is turned down and its id
  // stored nowhere, as the next line shows.
  assert.equal(activate(db, first).phone, null);
  assert.deepEqual(grantsToRevoke(db, ENVIRONMENT), []);
  assert.deepEqual(statesOf(db), [['active', 'pending', 'none']]);
});

test('a phone removed before its grant came is cut off in the cloud as soon as it has one', () => {
  const db = boundDatabase();
  const removed = pair(db, 'key', PHONE);
  assert.ok(revokePairedPhone(db, ENVIRONMENT, removed.fingerprint, NOW));
  // The second call finds no active phone with this key, and so reports false and changes nothing.
  assert.equal(revokePairedPhone(db, ENVIRONMENT, removed.fingerprint, NOW), false);
  // The withdrawal is pending although there is no grant yet; that mark is what the later
  // activation has to respect.
  assert.deepEqual(statesOf(db), [['revoked', 'pending', 'pending']]);
  const { grantId, phone } = activate(db, removed);
  assert.deepEqual(phone, { fingerprint: removed.fingerprint, active: false });
  assert.deepEqual(pendingCloudRevocations(db, ENVIRONMENT), [{ fingerprint: removed.fingerprint, grantId }]);
});

test('a pairing that the cloud refused leaves nothing to withdraw', () => {
  const db = boundDatabase();
  const refused = pair(db, 'key', PHONE);
  markActivationExpired(db, ENVIRONMENT, refused.invitationId, NOW);
  // No grant was ever stored, so there is nothing to withdraw and the state becomes not_needed.
  assert.deepEqual(statesOf(db), [['active', 'expired', 'not_needed']]);
  // A removal starts a withdrawal only from none. The state stays not_needed, and the revoked
  // phone drops out of the list at once.
  revokePairedPhone(db, ENVIRONMENT, refused.fingerprint, NOW);
  assert.deepEqual(statesOf(db), []);
});

test('a desktop has an account only once it is bound, and a reset leaves no row of any environment', () => {
  const db = boundDatabase();
  activate(db, pair(db, 'key', PHONE));
  // Puts a second environment into the tables, which the reset at the end has to clear as well.
  setRemoteEnabled(db, 'staging', true, NOW);
  assert.equal(getRemoteBinding(db, 'staging'), null);
  const binding = { accountId: ACCOUNT, desktopId: DESKTOP, installationId: DESKTOP, enabled: true };
  assert.deepEqual(getRemoteBinding(db, ENVIRONMENT), binding);
  resetRemoteAccessData(db);
  assert.deepEqual(contentOf(db), [[], [], [], []]);
});
