import { holds } from '../../../../../shared/guarded.ts';
import type { SecretStore } from '../../../../../shell/types.ts';
import { isSecretStoreUsable } from '../../../../secrets/index.ts';

/** Whether the desktop can keep the secrets of remote access. Where it cannot, no phone is served. */
export type ProtectionStatus =
  { protected: true } | { protected: false; reason: 'vault_unavailable' | 'vault_basic_text' | 'db_unencrypted' };

export type VaultStorage = Pick<SecretStore, 'isAvailable' | 'backend' | 'encrypt' | 'decrypt'>;

export function vaultStatus(
  store: Pick<VaultStorage, 'isAvailable' | 'backend'>,
  platform: NodeJS.Platform = process.platform,
): ProtectionStatus {
  if (isSecretStoreUsable(store, platform)) return { protected: true };
  const isPlain = platform === 'linux' && holds(() => store.isAvailable() && store.backend() === 'basic_text');
  return { protected: false, reason: isPlain ? 'vault_basic_text' : 'vault_unavailable' };
}

/** Asked anew each time: a keyring can be locked at any moment. */
export function readProtectionStatus({
  storage,
  platform,
  dbEncrypted,
}: {
  storage: Pick<VaultStorage, 'isAvailable' | 'backend'>;
  platform?: NodeJS.Platform;
  dbEncrypted(): boolean;
}): ProtectionStatus {
  const status = vaultStatus(storage, platform);
  if (!status.protected || holds(dbEncrypted)) return status;
  return { protected: false, reason: 'db_unencrypted' };
}
