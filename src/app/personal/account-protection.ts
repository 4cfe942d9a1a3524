/*
 * Wraps the secret store so that its usability is checked anew before each sealing and opening; if
 * the store has become unusable, both throw instead of passing the text on.
 */
import { isSecretStoreUsable } from '../../platform/secrets/index.ts';
import type { SecretStore } from '../../shell/types.ts';

/** Seals the personal accounts with the secret store of the system. */
export function accountProtection(storage: SecretStore, platform: NodeJS.Platform) {
  const available = () => isSecretStoreUsable(storage, platform);
  const usable = () => {
    if (!available()) throw new Error('Account protection is unavailable');
    return storage;
  };
  return {
    available,
    seal: (text: string) => usable().encrypt(text),
    open: (sealed: Buffer) => usable().decrypt(sealed),
  };
}
