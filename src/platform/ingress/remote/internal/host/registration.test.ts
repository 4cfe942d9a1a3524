/*
 * Checks the order of work in `registerDesktop` and what it leaves behind when it stops early. The
 * played control client and vault write their calls to one shared list, while the binding goes
 * into a real in-memory database. Tests compare that list, the returned error and the stored row.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { openConnection } from '../../../../db/index.ts';
import { REMOTE_ACCESS_SCHEMA } from '../../schema.ts';
import { getRemoteBinding } from '../sqlite/remote-state.ts';
import { ACCOUNT, boundDatabase, ENVIRONMENT, START } from '../sqlite/testing-phones.ts';
import { ControlError } from './control-client.ts';
import { registerDesktop } from './registration.ts';
import { type InstallationCredential, VaultError } from './vault.ts';

const CREDENTIAL = { installationId: randomUUID(), credential: 'c'.repeat(43) };
const SESSION = { accessToken: 'token', accountId: ACCOUNT };

/**
 * The default database is created anew on each call, so tests share no rows. Pass one that is
 * already bound to play a desktop with an account.
 */
function createRegistration(db = openConnection(':memory:', null).exec(REMOTE_ACCESS_SCHEMA)) {
  const done: string[] = [];
  const deps = {
    ...{ environment: ENVIRONMENT, displayName: 'Desk', db: () => db, isOpen: () => true, now: () => START },
    control: {
      async registerDesktop(accessToken: string, _requestId: string, name: string): Promise<InstallationCredential> {
        done.push(`registers ${name} with ${accessToken}`);
        return CREDENTIAL;
      },
    },
    vault: {
      saveInstallation: () => void done.push('saves the credential'),
      loadOrCreateIdentity: () => {
        done.push('has a key');
        return { publicKey: new Uint8Array(32), privateKey: new Uint8Array(32) };
      },
    },
    accountChanged: (accountId: string) => void done.push(`changes to ${accountId}`),
  };
  return { db, deps, done };
}

test('a desktop that signs in is registered, keeps its secrets, and is then bound and turned on', async () => {
  const { db, deps, done } = createRegistration();
  assert.equal(await registerDesktop(deps, SESSION), null);
  // The secrets must be kept before the binding is written; otherwise a failing vault would leave
  // a desktop that is on but has no credential.
  assert.deepEqual(done, ['registers Desk with token', 'saves the credential', 'has a key']);
  const { installationId } = CREDENTIAL;
  // The binding is given only an installation id, and that id also serves as the desktop id.
  const binding = { accountId: ACCOUNT, desktopId: installationId, installationId, enabled: true };
  assert.deepEqual(getRemoteBinding(db, ENVIRONMENT), binding);
});

test('another account than that of the desktop is refused before anything is asked', async () => {
  const { db, deps, done } = createRegistration(boundDatabase());
  const accountId = randomUUID();
  assert.equal(await registerDesktop(deps, { accessToken: 'token', accountId }), 'account_mismatch');
  // The one call is the notice of the other account. No registration appears, and the old binding
  // stays.
  assert.deepEqual(done, [`changes to ${accountId}`]);
  assert.equal(getRemoteBinding(db, ENVIRONMENT)?.accountId, ACCOUNT);
});

type Deps = ReturnType<typeof createRegistration>['deps'];

/**
 * The first two fail by throwing, and the class of the error picks the result: a `VaultError`
 * gives `vault_unavailable`, anything else `registration_failed`.
 */
const failures: { name: string; result: string | null; fail(deps: Deps): void }[] = [
  {
    name: 'a service that refuses',
    result: 'registration_failed',
    fail(deps) {
      deps.control.registerDesktop = () => Promise.reject(new ControlError('unauthorized'));
    },
  },
  {
    name: 'a vault that is not safe',
    result: 'vault_unavailable',
    fail(deps) {
      deps.vault.saveInstallation = () => {
        throw new VaultError('unsafe_file');
      };
    },
  },
  {
    name: 'a program that quits meanwhile',
    result: null,
    fail(deps) {
      // `isOpen` is asked after the service has answered, so a credential was issued here but is
      // dropped unsaved. Null therefore does not prove that the desktop is bound.
      deps.isOpen = () => false;
    },
  },
];

for (const { name, result, fail } of failures) {
  test(`${name} leaves the desktop unbound`, async () => {
    const { db, deps } = createRegistration();
    fail(deps);
    assert.equal(await registerDesktop(deps, SESSION), result);
    // Enabling and binding share one transaction after the last step that can fail, so not even a
    // half-filled row may exist.
    assert.equal(db.prepare('SELECT count(*) FROM remote_access_state').pluck().get(), 0);
  });
}
