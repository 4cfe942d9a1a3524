export type { Accounts } from './internal/accounts.ts';
export { install } from './internal/install.ts';
export type { ProviderAdapter } from './internal/provider.ts';
export { ReconnectRequired } from './internal/provider.ts';
