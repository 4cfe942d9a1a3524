import { randomUUID } from 'node:crypto';
import type { RemoteStatusError } from '../../../../../shared/platform-contracts/remote-access.ts';
import { type Connection, transaction } from '../../../../db/index.ts';
import { bindRemoteAccount, getRemoteState, setRemoteEnabled } from '../sqlite/remote-state.ts';
import type { ControlClient } from './control-client.ts';
import { type RemoteAccessVault, VaultError } from './vault.ts';

interface RegistrationDeps {
  environment: string;
  db(): Connection;
  vault: Pick<RemoteAccessVault, 'saveInstallation' | 'loadOrCreateIdentity'>;
  control: Pick<ControlClient, 'registerDesktop'>;
  displayName: string;
  accountChanged(accountId: string): void;
  /** False once the sign-in was cancelled, all was deleted or the program quits. */
  isOpen(): boolean;
  now(): string;
}

/** Makes this desktop known to the access service, and turns remote access on. Null when that worked. */
export async function registerDesktop(
  deps: RegistrationDeps,
  { accessToken, accountId }: { accessToken: string; accountId: string },
): Promise<RemoteStatusError | null> {
  const { environment, vault, control, displayName } = deps;
  const bound = getRemoteState(deps.db(), environment)?.accountId;
  if (bound && bound !== accountId) {
    deps.accountChanged(accountId);
    return 'account_mismatch';
  }
  let installationId: string;
  try {
    // Always a new one: a credential of another account is never used again.
    const credential = await control.registerDesktop(accessToken, randomUUID(), displayName);
    if (!deps.isOpen()) return null;
    vault.saveInstallation(environment, credential);
    vault.loadOrCreateIdentity(environment);
    installationId = credential.installationId;
  } catch (error) {
    return error instanceof VaultError ? 'vault_unavailable' : 'registration_failed';
  }
  const db = deps.db();
  const now = deps.now();
  transaction(db, () => {
    setRemoteEnabled(db, environment, true, now);
    bindRemoteAccount(db, environment, { accountId, installationId }, now);
  });
  return null;
}
