/*
 * Works out where a connection comes from, what is wrong with it and how the user can end it. The
 * kinds are tested in turn, first AI, then native sources, then personal accounts, and what
 * remains is built in and cannot be ended. Each kind brings its own platform call for
 * disconnecting, which is handed out as a function and runs only when the caller uses it.
 */
import { useStore } from 'zustand';
import type { AccountProvider, AccountSummary } from '../../src/shared/platform-contracts/accounts.ts';
import type { NativeSourceView } from '../../src/shared/platform-contracts/native-sources.ts';
import { callPlatform } from '../bridge/calls.ts';
import { AccountsStore } from './accounts-store.ts';
import { aiConnectionProblem } from './connection-problem.ts';
import { accountFor, nativeSourceFor, type Resource } from './connections.ts';
import { NativeSourcesStore } from './native-sources-store.ts';
import { ProviderStore } from './provider-store.ts';

/** Where a connection comes from. */
export interface ConnectionSource {
  /** Undefined until it is known. */
  problem: string | null | undefined;
  account?: AccountSummary | undefined;
  accountProvider?: AccountProvider | undefined;
  nativeSource?: NativeSourceView | undefined;
  /** How the user can end it; null for what is built in. */
  ending: Ending | null;
}

/**
 * An ending with a null `disconnect` still has its label, so the user can see that it exists while
 * it is not possible.
 */
interface Ending {
  label: string;
  note?: string;
  /** Null while it is not possible. */
  disconnect: (() => Promise<unknown>) | null;
}

export function useConnectionSource(resource: Resource): ConnectionSource {
  const { connector, connection } = resource;
  // All three stores are read before the first branch, because React needs the same hooks on each
  // render whatever the kind of connection.
  const accounts = useStore(AccountsStore);
  const native = useStore(NativeSourcesStore);
  const providers = useStore(ProviderStore, (it) => it.providers);

  if (connector.id === 'ai') {
    const disconnect = () => callPlatform('models.disconnect', { connectionId: connection.id });
    return { problem: aiConnectionProblem(providers, connection.id), ending: { label: 'Disconnect', disconnect } };
  }

  const nativeSource = nativeSourceFor(native.snapshot, connection.id);
  // An Apple calendar counts as native even when its source is not found in the snapshot. It then
  // gets the label but no way to disconnect, and does not fall through to the cases below.
  if (nativeSource || connector.id === 'apple-calendar') {
    const ending: Ending = { label: 'Disconnect', disconnect: null };
    if (nativeSource) {
      ending.note = 'Disconnect stops use on this device. System permission and app Access choices remain.';
      // After a failed read the snapshot may be out of date, so disconnecting stays off until the
      // error is gone.
      if (!native.error) ending.disconnect = () => callPlatform('nativeSources.disconnect', { id: nativeSource.id });
    }
    return { problem: null, nativeSource, ending };
  }

  // What is left must belong to the user and come from a connector with sign-in to count as a
  // personal account.
  if (connector.add !== 'sign-in' || connection.owner !== 'user') return { problem: null, ending: null };

  const { snapshot, statusError } = accounts;
  const account = accountFor(snapshot, resource);
  // A status error makes even a known account unreadable. Its problem becomes "Account status is
  // unavailable." and disconnecting is off, though the account itself is still returned. Before
  // the first snapshot or error the problem stays undefined, so the caller can tell loading from a
  // fault.
  const isReadable = account !== undefined && !statusError;
  return {
    problem: snapshot || statusError ? accountProblem(isReadable ? account : undefined) : undefined,
    account,
    accountProvider: snapshot?.providers.find(({ id }) => id === account?.providerId),
    ending: {
      label: 'Disconnect account',
      note: 'Disconnect removes all resources of this account and their app Access.',
      disconnect: isReadable ? () => callPlatform('accounts.disconnect', { id: account.id }) : null,
    },
  };
}

/**
 * Expects undefined for an account that is missing or cannot be read, which is a problem in
 * itself. States other than the two named here count as no problem.
 */
function accountProblem(account: AccountSummary | undefined): string | null {
  if (!account) return 'Account status is unavailable.';
  if (account.state === 'reconnect') return 'This account needs reconnect.';
  return account.state === 'unavailable' ? 'The account provider is unavailable.' : null;
}
