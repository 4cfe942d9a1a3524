/*
 * Shows the dialog for the session id that the accounts store holds, and nothing while that id is
 * null. The sign-in itself moves on outside: new snapshots reach the store, and the text and
 * buttons follow the state found there. Closing and trying again go through the store's functions,
 * which also set the busy flags and errors shown here.
 */
import { AnimatePresence } from 'motion/react';
import { useStore } from 'zustand';
import type { AccountSignIn, AccountsState } from '../../src/shared/platform-contracts/accounts.ts';
import { Button, dialogPanelClass, Modal } from '../kit/index.ts';
import { AccessErrorLine } from './access-rows.tsx';
import { type Accounts, AccountsStore, closeAccountSignIn, startAccountSignIn } from './accounts-store.ts';

/** Follows the user through the sign-in to a personal account, which goes on in the browser. */
export function AccountSignInDialog() {
  const accounts = useStore(AccountsStore);
  // The view gets the accounts as a prop because AnimatePresence keeps the last element while it
  // leaves. If the view read the store itself, the id would already be null and the text would
  // change during the fade.
  return <AnimatePresence>{accounts.dialogSessionId !== null && <SignInView accounts={accounts} />}</AnimatePresence>;
}

/** Takes the accounts as they are: while it fades out it goes on showing the last ones. */
function SignInView({ accounts }: { accounts: Accounts }) {
  const { snapshot, statusError, actionError, starting, canceling, dialogSessionId } = accounts;
  // The snapshot may hold a different sign-in than the one this dialog was opened for. That one is
  // ignored, so its state and provider never appear under the wrong session.
  const signIn = snapshot?.signIn?.sessionId === dialogSessionId ? snapshot.signIn : null;
  const provider = snapshot?.providers.find(({ id }) => id === signIn?.providerId);
  // Closing has no effect in either case, as `closeAccountSignIn` returns early while a sign-in
  // starts or is being cancelled.
  const isBusy = starting || canceling;
  const title = `Connect ${provider?.name ?? 'account'}`;
  return (
    <Modal aria-label={title} panelClassName={dialogPanelClass} onClose={closeAccountSignIn}>
      <h3>{title}</h3>
      <AccessErrorLine text={actionError ?? statusError} />
      <div className="sign-in-text" aria-live="polite">
        <SignInState snapshot={snapshot} signIn={signIn} />
      </div>
      <footer>
        <Button aria-disabled={isBusy} onClick={closeAccountSignIn}>
          {canceling ? 'Stopping…' : signIn?.state === 'waiting' ? 'Cancel sign-in' : 'Close'}
        </Button>
        {signIn?.state === 'failed' && provider?.canSignIn && (
          <Button
            variant="primary"
            disabled={!snapshot?.storageAvailable || statusError !== null}
            aria-disabled={isBusy}
            onClick={() => startAccountSignIn(provider.id)}
          >
            Try again
          </Button>
        )}
      </footer>
    </Modal>
  );
}

function SignInState({ snapshot, signIn }: { snapshot: AccountsState | null; signIn: AccountSignIn | null }) {
  // No sign-in can mean two things: nothing has been read yet, or the snapshot was read and no
  // longer holds this session.
  if (!signIn) return <p>{snapshot ? 'This sign-in is no longer available.' : 'Reading sign-in status…'}</p>;
  switch (signIn.state) {
    case 'waiting':
      return <p>Finish sign-in in your browser, then return here.</p>;
    case 'connected': {
      // The account may not be in the snapshot, and then the text does without its label.
      const account = snapshot?.accounts.find(({ id }) => id === signIn.accountId);
      return (
        <>
          <p>{account ? `Connected · ${account.label}.` : 'Connected.'}</p>
          <p className="small muted">Set app Access to use this account.</p>
        </>
      );
    }
    case 'failed':
      return (
        <p className="row-problem" role="alert">
          {signIn.message ?? 'Sign-in could not finish.'}
        </p>
      );
    case 'canceled':
      return <p>Sign-in was stopped.</p>;
  }
}
