import { holds } from '../../../shared/guarded.ts';
import type { SecretStore } from '../../../shell/types.ts';

/** What a Linux desktop without a keyring reports. `basic_text` seals with a fixed password, which protects nothing. */
const UNPROTECTED_BACKENDS = ['', 'unknown', 'basic_text'];

/** Whether a secret may be left to the store of the operating system. Where it may not, nothing secret is written. */
export function isSecretStoreUsable(
  store: Pick<SecretStore, 'isAvailable' | 'backend'>,
  platform: NodeJS.Platform = process.platform,
): boolean {
  // One that does not answer protects nothing either.
  return holds(() => store.isAvailable() && (platform !== 'linux' || !UNPROTECTED_BACKENDS.includes(store.backend())));
}
