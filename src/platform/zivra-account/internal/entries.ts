import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { type OnboardingConfig, zivraAccountContracts } from '../../../shared/platform-contracts/zivra-account.ts';
import { type Entry, type EntryCaller, EntryError, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { ZivraAccountService } from './account-service.ts';

const entry = entryFactory<PlatformEntries>();

export function zivraAccountEntries(service: ZivraAccountService, config: OnboardingConfig): Entry[] {
  const owner = 'zivra-account';
  return [
    entry('onboarding.status', {
      ...zivraAccountContracts['onboarding.status'],
      kind: 'subscribe',
      owner,
      open: follow(service, () => service.status()),
    }),
    entry('onboarding.config', {
      ...zivraAccountContracts['onboarding.config'],
      kind: 'read',
      owner,
      read(_args, caller) {
        requireUserInterface(caller);
        return { ...config };
      },
    }),
    entry('onboarding.complete', {
      ...zivraAccountContracts['onboarding.complete'],
      kind: 'mutate',
      owner,
      run: command(() => service.complete()),
    }),
    entry('zivraAccount.signInState', {
      ...zivraAccountContracts['zivraAccount.signInState'],
      kind: 'subscribe',
      owner,
      open: follow(service, () => service.signInState()),
    }),
    entry('zivraAccount.startEmailSignIn', {
      ...zivraAccountContracts['zivraAccount.startEmailSignIn'],
      kind: 'mutate',
      owner,
      run: command(({ email }) => service.startEmailSignIn(email)),
    }),
    entry('zivraAccount.verifyCode', {
      ...zivraAccountContracts['zivraAccount.verifyCode'],
      kind: 'mutate',
      owner,
      run: command(({ code }) => service.verifyCode(code)),
    }),
    entry('zivraAccount.cancelSignIn', {
      ...zivraAccountContracts['zivraAccount.cancelSignIn'],
      kind: 'mutate',
      owner,
      run: command(() => {
        service.cancelSignIn();
        return {};
      }),
    }),
    entry('zivraAccount.signOut', {
      ...zivraAccountContracts['zivraAccount.signOut'],
      kind: 'mutate',
      owner,
      run: command(() => {
        void service.signOut(); // never rejects, and the user need not wait for the service
        return {};
      }),
    }),
  ];
}

function follow<Value>(service: ZivraAccountService, current: () => Value) {
  return (_args: unknown, caller: EntryCaller, emit: (value: Value) => void) => {
    requireUserInterface(caller);
    return { initial: current(), close: service.listen(() => emit(current())) };
  };
}

/** The user interface has a sentence of its own for every failure, so it learns no more than that there was one. */
function command<Args, Result>(run: (args: Args) => Result | Promise<Result>) {
  return async (args: Args, caller: EntryCaller): Promise<Result> => {
    requireUserInterface(caller);
    try {
      return await run(args);
    } catch {
      throw new EntryError('unavailable');
    }
  };
}
