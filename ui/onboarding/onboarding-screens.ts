/*
 * Names the onboarding screens and decides which one a sign-in state allows and which numbered
 * step it belongs to.
 */
import type { OnboardingStatus } from '../../src/shared/platform-contracts/zivra-account.ts';

export type SignInScreen = 'sign-in' | 'code' | 'trouble';
export type AccountScreen = 'connect' | 'skip';
export type OnboardingScreen = SignInScreen | AccountScreen | 'ready';

export type Go = (screen: OnboardingScreen) => void;

export const ONBOARDING_STEPS = ['Sign in', 'Connect an AI account', 'Start chatting'];

export function isSignInScreen(screen: OnboardingScreen): screen is SignInScreen {
  return screen === 'sign-in' || screen === 'code' || screen === 'trouble';
}

/** The screen that the user may see: nobody passes the sign-in, and nobody who did stays at it. */
export function onboardingStep({ signedIn }: OnboardingStatus, screen: OnboardingScreen): OnboardingScreen {
  // The two sides differ exactly when screen and state agree: a guest at 'code' compares true with
  // false and stays, while a signed-in user there compares true with true and lands at 'connect'.
  if (isSignInScreen(screen) !== signedIn) return screen;
  return signedIn ? 'connect' : 'sign-in';
}

/** From 1. */
export function onboardingStepNumber(screen: OnboardingScreen): number {
  if (isSignInScreen(screen)) return 1;
  // Both 'connect' and 'skip' belong to step 2.
  return screen === 'ready' ? 3 : 2;
}
