/*
 * Publishes part of the account service as `accounts.*` entries, all admitted by the same check.
 * Storing an account, fetching a token and sending a request have no entry here.
 */
import { accountsContracts } from '../../../shared/platform-contracts/accounts.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { Accounts } from './accounts.ts';

const entry = entryFactory(accountsContracts, { owner: 'accounts', admit: requireUserInterface });

/** Only the owner's desktop interface manages accounts; no app, script or phone does. */
export function accountEntries(accounts: Accounts): Entry[] {
  return [
    entry('accounts.state', {
      open(_args, _caller, emit) {
        const state = () => accounts.state();
        // Passes the function, not a finished value, so the state is read when the emitter calls
        // it. Closing the subscription ends the listening.
        return { initial: state(), close: accounts.onChange(() => emit(state)) };
      },
    }),
    entry('accounts.list', { read: () => accounts.list() }),
    entry('accounts.disconnect', {
      run({ id }) {
        accounts.disconnect(id);
        return {};
      },
    }),
    entry('accounts.signInStart', { run: ({ providerId }) => accounts.signInStart(providerId) }),
    entry('accounts.signInStatus', { read: () => accounts.signInStatus() }),
    entry('accounts.signInCancel', {
      run({ sessionId }) {
        accounts.signInCancel(sessionId);
        return {};
      },
    }),
  ];
}
