import { useEffect, useState } from 'react';
import type { OnboardingStatus } from '../../src/shared/platform-contracts/zivra-account.ts';
import { loadSettings } from '../app/settings-store.ts';
import { DeletionToast } from '../settings/deletion-toast.tsx';
import { FullDiskNotice } from '../shell/full-disk-notice.tsx';
import { ConnectAiStep } from './connect-ai-step.tsx';
import { KeyringNotice } from './keyring-notice.tsx';
import { OnboardingLayout } from './onboarding-layout.tsx';
import { isSignInScreen, type OnboardingScreen, onboardingStep, onboardingStepNumber } from './onboarding-screens.ts';
import { ReadyStep } from './ready-step.tsx';
import { SignInScreens } from './sign-in-screens.tsx';

/** What a user sees in place of the program until signed in and through with the first steps. */
export function OnboardingFlow({ status }: { status: OnboardingStatus }) {
  const [chosen, go] = useState<OnboardingScreen>('sign-in');
  const [wasSignedIn, setWasSignedIn] = useState(status.signedIn);
  if (wasSignedIn !== status.signedIn) {
    setWasSignedIn(status.signedIn);
    go(status.signedIn ? 'connect' : 'sign-in');
  }
  useEffect(() => {
    loadSettings().catch(() => {}); // the theme of the last start stays
  }, []);
  const screen = onboardingStep(status, chosen);
  return (
    <OnboardingLayout step={onboardingStepNumber(screen)}>
      {status.keyring && (screen === 'sign-in' || screen === 'connect') && <KeyringNotice problem={status.keyring} />}
      {isSignInScreen(screen) ? (
        <SignInScreens screen={screen} go={go} />
      ) : screen === 'ready' ? (
        <ReadyStep />
      ) : (
        <ConnectAiStep screen={screen} email={status.email} go={go} />
      )}
      <FullDiskNotice isPageShown />
      <DeletionToast duration={12_000} /> {/* long: the user finds another screen than the one before */}
    </OnboardingLayout>
  );
}
