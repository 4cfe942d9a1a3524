export { isSecretStoreUsable } from './internal/usable.ts';
