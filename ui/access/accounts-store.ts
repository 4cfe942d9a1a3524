import { createStore } from 'zustand/vanilla';
import type { AccountsState } from '../../src/shared/platform-contracts/accounts.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';

export interface Accounts {
  /** The last one that was read. */
  snapshot: AccountsState | null;
  statusError: string | null;
  actionError: string | null;
  starting: boolean;
  canceling: boolean;
  /** The sign-in that the dialog shows. */
  dialogSessionId: string | null;
}

/** The user's personal accounts and the sign-in to another one. */
export const AccountsStore = createStore<Accounts>(() => ({
  snapshot: null,
  statusError: null,
  actionError: null,
  starting: false,
  canceling: false,
  dialogSessionId: null,
}));

const { getState, setState } = AccountsStore;

/** Keeps the store current until the returned call. */
export function watchAccounts(): () => void {
  setState({ snapshot: null, statusError: null });
  return watchPlatform(
    'accounts.state',
    {},
    (snapshot) => setState({ snapshot, statusError: snapshot.error }),
    () => setState({ statusError: 'Account status could not be read.' }),
  );
}

export async function startAccountSignIn(providerId: string): Promise<void> {
  if (getState().starting) return;
  setState({ starting: true, actionError: null });
  try {
    const { sessionId } = await callPlatform('accounts.signInStart', { providerId });
    setState({ dialogSessionId: sessionId });
  } catch (error) {
    setState({ actionError: failureText(error, 'Sign-in could not start. Try again.') });
  } finally {
    setState({ starting: false });
  }
}

/** Shows the dialog of a sign-in that still waits. */
export function viewAccountSignIn(sessionId: string): void {
  setState({ dialogSessionId: sessionId, actionError: null });
}

/** Closes the dialog. A sign-in that still waits is cancelled first. */
export async function closeAccountSignIn(): Promise<void> {
  const { dialogSessionId: sessionId, snapshot, statusError, starting, canceling } = getState();
  if (sessionId === null || canceling || starting) return;
  const signIn = snapshot?.signIn;
  if (!statusError && signIn?.sessionId === sessionId && signIn.state !== 'waiting') {
    setState({ dialogSessionId: null, actionError: null });
    return;
  }
  setState({ canceling: true, actionError: null });
  const isShown = () => getState().dialogSessionId === sessionId;
  try {
    await callPlatform('accounts.signInCancel', { sessionId });
    if (isShown()) setState({ dialogSessionId: null });
  } catch (error) {
    if (isShown()) setState({ actionError: failureText(error, 'Sign-in could not be stopped. Try again.') });
  } finally {
    setState({ canceling: false });
  }
}
