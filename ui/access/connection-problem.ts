/*
 * Finds the problem of a connection in the place that knows it: the provider store for AI, the
 * accounts snapshot for the rest. Null means that no problem is known, which also holds before
 * anything is loaded.
 */
import { useStore } from 'zustand';
import type { ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { AccountsStore } from './accounts-store.ts';
import { accountFor } from './connections.ts';
import { ProviderStore } from './provider-store.ts';
import type { FindProblem } from './resource-groups.ts';

/** Tells what is wrong with the connection of an account. */
export function useConnectionProblem(): FindProblem {
  const providers = useStore(ProviderStore, (it) => it.providers);
  const accounts = useStore(AccountsStore, ({ snapshot }) => snapshot);
  // The function works on the values of this render, so callers should use the one from the latest
  // render and not keep it.
  return (resource) => {
    if (resource.connector.id === 'ai') return aiConnectionProblem(providers, resource.connection.id);
    return accountFor(accounts, resource)?.state === 'reconnect' ? 'This account needs reconnect.' : null;
  };
}

export function aiConnectionProblem(providers: ProviderStatus[], connectionId: string): string | null {
  const errors = providers.flatMap(({ connectionErrors }) => connectionErrors);
  // The first error listed for the connection is the one shown.
  return errors.find((it) => it.connectionId === connectionId)?.reason ?? null;
}
