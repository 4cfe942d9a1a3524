import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { accountsContracts } from '../../../shared/platform-contracts/accounts.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { Accounts } from './accounts.ts';

const entry = entryFactory<PlatformEntries>();
const owner = 'accounts';

/** Only the owner's desktop interface manages accounts; no app, script or phone does. */
export function accountEntries(accounts: Accounts): Entry[] {
  return [
    entry('accounts.state', {
      ...accountsContracts['accounts.state'],
      kind: 'subscribe',
      owner,
      open(_args, caller, emit) {
        requireUserInterface(caller);
        const state = () => accounts.state();
        return { initial: state(), close: accounts.onChange(() => emit(state)) };
      },
    }),
    entry('accounts.list', {
      ...accountsContracts['accounts.list'],
      kind: 'read',
      owner,
      read(_args, caller) {
        requireUserInterface(caller);
        return accounts.list();
      },
    }),
    entry('accounts.disconnect', {
      ...accountsContracts['accounts.disconnect'],
      kind: 'mutate',
      owner,
      run({ id }, caller) {
        requireUserInterface(caller);
        accounts.disconnect(id);
        return {};
      },
    }),
    entry('accounts.signInStart', {
      ...accountsContracts['accounts.signInStart'],
      kind: 'mutate',
      owner,
      run({ providerId }, caller) {
        requireUserInterface(caller);
        return accounts.signInStart(providerId);
      },
    }),
    entry('accounts.signInStatus', {
      ...accountsContracts['accounts.signInStatus'],
      kind: 'read',
      owner,
      read(_args, caller) {
        requireUserInterface(caller);
        return accounts.signInStatus();
      },
    }),
    entry('accounts.signInCancel', {
      ...accountsContracts['accounts.signInCancel'],
      kind: 'mutate',
      owner,
      run({ sessionId }, caller) {
        requireUserInterface(caller);
        accounts.signInCancel(sessionId);
        return {};
      },
    }),
  ];
}
