import type { SecretStore } from '../../../shell/types.ts';

const SEAL = 'test:';

/** Seals nothing, so that test mode never touches the keyring. What one of the two has sealed, the other cannot open. */
export const TEST_STORAGE: SecretStore = {
  isAvailable: () => true,
  isLocked: () => false,
  backend: () => 'test',
  encrypt: (text) => Buffer.from(SEAL + text),
  decrypt(sealed) {
    const text = sealed.toString();
    if (!text.startsWith(SEAL)) throw new Error('not sealed by the test vault');
    return text.slice(SEAL.length);
  },
};
