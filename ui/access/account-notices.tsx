/*
 * Shows account errors and a reminder of a sign-in that still waits, all read from the accounts
 * store. The reminder's button puts the session id back into the store, which opens the dialog
 * again and thereby removes the reminder.
 */
import { useStore } from 'zustand';
import { Button } from '../kit/index.ts';
import { AccessErrorLine } from './access-rows.tsx';
import { AccountsStore, viewAccountSignIn } from './accounts-store.ts';

/** What holds for the user's personal accounts as a whole. */
export function AccountNotices() {
  const { snapshot, statusError, actionError, dialogSessionId } = useStore(AccountsStore);
  // An open dialog shows the action error itself, so the notice leaves it out then. A status error
  // is shown in both places.
  const isDialogOpen = dialogSessionId !== null;
  const signIn = snapshot?.signIn;
  const provider = snapshot?.providers.find(({ id }) => id === signIn?.providerId);
  return (
    <>
      <AccessErrorLine text={statusError ?? (isDialogOpen ? null : actionError)} />
      {snapshot?.storageAvailable === false && (
        <AccessErrorLine text="Account protection is unavailable. Sign-in is disabled." />
      )}
      {signIn?.state === 'waiting' && !isDialogOpen && (
        <div className="line small access-notice">
          <span className="muted">Sign-in for {provider?.name ?? 'account'} is waiting.</span>
          <Button size="sm" onClick={() => viewAccountSignIn(signIn.sessionId)}>
            View sign-in
          </Button>
        </div>
      )}
    </>
  );
}
