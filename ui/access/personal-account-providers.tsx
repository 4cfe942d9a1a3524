/*
 * Lists the providers of personal accounts, each with a button that starts a sign-in in the
 * browser. The accounts store supplies the snapshot and the progress of a sign-in;
 * accountProviderRows reduces the snapshot to what a row needs. A click only starts the sign-in,
 * and its outcome comes back through the store.
 */
import { useStore } from 'zustand';
import type { AccountProvider, AccountsState } from '../../src/shared/platform-contracts/accounts.ts';
import { counted } from '../chat/counted.ts';
import { Button } from '../kit/index.ts';
import { AccessList, AccessRow } from './access-rows.tsx';
import { AccountsStore, startAccountSignIn } from './accounts-store.ts';

type AccountProviderRow = Pick<AccountProvider, 'id' | 'name' | 'canSignIn'> & { count: number; disabled: boolean };

export function accountProviderRows(state: AccountsState | null): AccountProviderRow[] {
  // No snapshot yet means no rows, and the component then renders nothing.
  if (!state) return [];
  // Providers stay listed when sign-in is impossible, only disabled. Missing storage or an error
  // in the state disables all of them, `canSignIn` just its own provider.
  return state.providers.map(({ id, name, canSignIn }) => ({
    id,
    name,
    canSignIn,
    count: state.accounts.filter(({ providerId }) => providerId === id).length,
    disabled: !state.storageAvailable || state.error !== null || !canSignIn,
  }));
}

/** Where the user can sign in for mail, files and documents. */
export function PersonalAccountProviders() {
  const { snapshot, statusError, actionError, starting, canceling, dialogSessionId } = useStore(AccountsStore);
  const rows = accountProviderRows(snapshot);
  if (rows.length === 0) return null;
  // One sign-in at a time: while one starts, waits or is being canceled, the buttons of all
  // providers are marked as disabled.
  const isBusy = starting || canceling || snapshot?.signIn?.state === 'waiting';
  // The action error shows here only while no dialog session is set. A status error replaces the
  // line of each row, since the counts may be out of date.
  return (
    <AccessList label="Personal accounts" headingLevel={4} error={dialogSessionId === null ? actionError : null}>
      {rows.map((row) => (
        <AccessRow key={row.id} title={row.name} line={statusError ? 'Account status is unavailable.' : lineOf(row)}>
          <Button
            size="sm"
            aria-label={row.count > 0 ? `Add another ${row.name} account` : `Sign in to ${row.name}`}
            disabled={row.disabled || statusError !== null}
            aria-disabled={isBusy}
            onClick={() => startAccountSignIn(row.id)}
          >
            {row.count > 0 ? 'Add another' : 'Sign in'}
          </Button>
        </AccessRow>
      ))}
    </AccessList>
  );
}

function lineOf({ canSignIn, count }: AccountProviderRow): string {
  if (!canSignIn) return 'Browser sign-in is unavailable.';
  return count > 0 ? `${counted(count, 'account')} connected` : 'Connect in your browser.';
}
