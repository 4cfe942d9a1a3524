import type { AuthKind, ProviderStatus } from '../../../shared/platform-contracts/models.ts';
import { type AllowedProvider, providerName } from './providers.ts';

export interface ConnectionState {
  id: string;
  /** Nothing when the credential cannot be read. */
  kind: AuthKind | undefined;
  /** Why the last sign-in could not be refreshed. */
  authError?: string | undefined;
}

/** A provider with the state of the user's connections there. It works as long as one of them does. */
export function providerStatus(provider: AllowedProvider, connections: readonly ConnectionState[]): ProviderStatus {
  const connectionErrors = connections.flatMap(({ id, kind, authError }) => {
    const reason = kind ? authError : reconnectText(provider.id);
    return reason ? [{ connectionId: id, reason }] : [];
  });
  const status = {
    ...provider,
    authType: connections.find(({ kind }) => kind)?.kind ?? null,
    connections: connections.length,
    connectionErrors,
  };
  if (connections.length === 0) return { ...status, status: 'idle' };
  if (connectionErrors.length < connections.length) return { ...status, status: 'connected' };
  return { ...status, status: 'error', errorReason: connectionErrors[0]!.reason };
}

export function reconnectText(providerId: string): string {
  return `Reconnect ${providerName(providerId)} in Access.`;
}
