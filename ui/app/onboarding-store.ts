/*
 * Keeps the onboarding status, the state of the sign-in and the configuration in one store that
 * the page can read. `startOnboarding` opens two streams that write to it and fetches the
 * configuration once, while the actions call the platform and store the answer. `running` holds
 * the names of what is under way, which lets a repeated start pick up just what has ended or
 * failed.
 */
import { createStore } from 'zustand/vanilla';
import type {
  OnboardingConfig,
  OnboardingStatus,
  ZivraSignInState,
} from '../../src/shared/platform-contracts/zivra-account.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { UiLogger } from './ui-logger.ts';

interface Onboarding {
  status: OnboardingStatus | null;
  signIn: ZivraSignInState;
  config: OnboardingConfig | null;
}

const NO_SIGN_IN: ZivraSignInState = { pending: null, email: null, error: null };

export const OnboardingStore = createStore<Onboarding>(() => ({ status: null, signIn: NO_SIGN_IN, config: null }));

const log = UiLogger('onboarding');

export function needsOnboarding({ signedIn, done }: OnboardingStatus): boolean {
  return !signedIn || !done;
}

const running = new Set<string>();

/** May be called again at any time: it starts only what is not running. */
export function startOnboarding(): void {
  if (typeof platform === 'undefined') return;
  follow('onboarding.status', (name, onEnd) =>
    watchPlatform(name, {}, (status) => OnboardingStore.setState({ status }), onEnd),
  );
  follow('zivraAccount.signInState', (name, onEnd) =>
    watchPlatform(name, {}, (signIn) => OnboardingStore.setState({ signIn }), onEnd),
  );
  void loadConfig();
}

function follow<Name extends string>(name: Name, watch: (name: Name, onEnd: () => void) => void): void {
  if (running.has(name)) return;
  // The name goes in before the watch starts: if the end were reported during that call, adding it
  // afterwards would leave the name there for good and block each later start.
  running.add(name);
  watch(name, () => {
    running.delete(name);
    log.warn(`${name} stream ended`);
  });
}

async function loadConfig(): Promise<void> {
  const name = 'onboarding.config';
  // Two starts in a row make one call, since the second finds the name; once a configuration is
  // stored, no start asks again.
  if (running.has(name) || OnboardingStore.getState().config) return;
  running.add(name);
  try {
    OnboardingStore.setState({ config: await callPlatform(name, {}) });
  } catch {
    log.warn('onboarding config unavailable');
  } finally {
    // Runs after a failure too, so that the next start can try again.
    running.delete(name);
  }
}

/** Each passes on the failure of its call, and then stores nothing. */
export const onboardingActions = {
  async startEmailSignIn(email: string): Promise<ZivraSignInState> {
    const signIn = await callPlatform('zivraAccount.startEmailSignIn', { email });
    OnboardingStore.setState({ signIn });
    return signIn;
  },

  async verifyCode(code: string): Promise<ZivraSignInState> {
    const signIn = await callPlatform('zivraAccount.verifyCode', { code });
    OnboardingStore.setState({ signIn });
    return signIn;
  },

  async cancelSignIn(): Promise<void> {
    await callPlatform('zivraAccount.cancelSignIn', {});
    OnboardingStore.setState({ signIn: NO_SIGN_IN });
  },

  async complete(): Promise<OnboardingStatus> {
    const status = await callPlatform('onboarding.complete', {});
    OnboardingStore.setState({ status });
    return status;
  },

  /** The watch of the status brings the change. */
  async signOut(): Promise<void> {
    await callPlatform('zivraAccount.signOut', {});
  },
};
