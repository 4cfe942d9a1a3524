/*
 * Lists the saved accounts in the state 'unavailable' and offers to disconnect each. The accounts
 * come from AccountsStore and the calls go through useCallFor, which holds the running id and the
 * error. Nothing is removed here after a call: a row goes when the store has a snapshot in which
 * the account is gone or in another state.
 */
import { ChevronRight } from 'lucide-react';
import { useStore } from 'zustand';
import { callPlatform } from '../bridge/calls.ts';
import { Button } from '../kit/index.ts';
import { AccessErrorLine } from './access-rows.tsx';
import { AccountsStore } from './accounts-store.ts';
import { useCallFor } from './use-call-for.ts';

/** Accounts whose provider this version does not know. They have no resources, so they can be ended only here. */
export function SavedAccountProblems() {
  const { snapshot, statusError } = useStore(AccountsStore);
  // One running id and one error serve the whole list. While one account is being disconnected,
  // the buttons of all rows are marked as disabled, but only the row with that id changes its
  // text.
  const { runningId, error, run } = useCallFor('The account could not be disconnected. Try again.');
  // Before the first snapshot this is an empty list, so the section does not flash up while the
  // accounts load.
  const accounts = snapshot?.accounts.filter(({ state }) => state === 'unavailable') ?? [];
  if (accounts.length === 0) return null;
  return (
    <>
      <AccessErrorLine text={error} />
      <section className="card saved-problems" aria-label="Saved accounts">
        <header>
          <b>Saved accounts</b>
          <span className="small muted">Shown only when there is a problem</span>
        </header>
        {accounts.map(({ id, providerId, label }) => {
          // Falls back to the bare provider id when the snapshot lists no such provider: id 'abc'
          // with the label 'Work' gives 'abc · Work'.
          const title = `${snapshot?.providers.find((it) => it.id === providerId)?.name ?? providerId} · ${label}`;
          return (
            <details key={id}>
              <summary className="row">
                <span className="tile tone-amber" aria-hidden>
                  !
                </span>
                <span className="row-text">
                  <b className="row-title ellipsis" title={title}>
                    {title}
                  </b>
                  <span className="row-line warning">The account provider is unavailable.</span>
                </span>
                <ChevronRight className="turn" />
              </summary>
              <div className="row-body">
                <p className="small muted">Disconnect removes all resources of that account.</p>
                <Button
                  size="sm"
                  variant="danger-outline"
                  disabled={statusError !== null}
                  aria-disabled={runningId !== null}
                  onClick={() => run(id, () => callPlatform('accounts.disconnect', { id }))}
                >
                  {runningId === id ? 'Disconnecting…' : 'Disconnect account'}
                </Button>
              </div>
            </details>
          );
        })}
      </section>
    </>
  );
}
