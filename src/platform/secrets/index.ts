export type { SecretStore } from '../../shell/types.ts';
export { TEST_STORAGE } from './internal/test-storage.ts';
export { isSecretStoreUsable } from './internal/usable.ts';
