/*
 * Offers the account service to the user interface as registry entries: two streams, one read and
 * five commands. The streams go through `follow`, which gives the whole current value at the start
 * and again after each change of the service. The commands go through `command`, which turns
 * whatever is thrown into one failure code. A failed sign-in, such as a wrong code, is returned
 * inside the sign-in state and not thrown, so its reason still reaches the caller.
 */
import { type OnboardingConfig, zivraAccountContracts } from '../../../shared/platform-contracts/zivra-account.ts';
import { tellIfDiskIsFull } from '../../db/index.ts';
import { type Entry, type EntryCaller, EntryError, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { ZivraAccountService } from './account-service.ts';

const entry = entryFactory(zivraAccountContracts, { owner: 'zivra-account', admit: requireUserInterface });

export function zivraAccountEntries(service: ZivraAccountService, config: OnboardingConfig): Entry[] {
  return [
    entry('onboarding.status', { open: follow(service, () => service.status()) }),
    entry('onboarding.config', { read: () => ({ ...config }) }),
    entry('onboarding.complete', { run: command(() => service.complete()) }),
    entry('zivraAccount.signInState', { open: follow(service, () => service.signInState()) }),
    entry('zivraAccount.startEmailSignIn', { run: command(({ email }) => service.startEmailSignIn(email)) }),
    entry('zivraAccount.verifyCode', { run: command(({ code }) => service.verifyCode(code)) }),
    entry('zivraAccount.cancelSignIn', {
      run: command(() => {
        service.cancelSignIn();
        return {};
      }),
    }),
    entry('zivraAccount.signOut', {
      run: command(() => {
        void service.signOut(); // never rejects, and the user need not wait for the service
        return {};
      }),
    }),
  ];
}

/**
 * The change signal carries no value, so the state is read afresh for each emit. Both streams fire
 * on every change, even when their own value stayed the same.
 */
function follow<Value>(service: ZivraAccountService, current: () => Value) {
  return (_args: unknown, _caller: EntryCaller, emit: (value: Value) => void) => ({
    initial: current(),
    close: service.listen(() => emit(current())),
  });
}

/** The user interface has a sentence of its own for every failure, so it learns no more than that there was one. */
function command<Args, Result>(run: (args: Args) => Result | Promise<Result>) {
  return async (args: Args): Promise<Result> => {
    try {
      // Without the `await`, a rejected promise would leave the `try` block and pass the `catch`
      // by.
      return await run(args);
    } catch (error) {
      // Needs the original error, since the one thrown next no longer carries it.
      tellIfDiskIsFull(error);
      throw new EntryError('unavailable');
    }
  };
}
