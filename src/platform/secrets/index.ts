export type { SecretStore } from '../../shell/types.ts';
export { isSecretStoreUsable } from './internal/usable.ts';
