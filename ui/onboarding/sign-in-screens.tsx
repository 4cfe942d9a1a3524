/*
 * Shows one of the three sign-in screens and keeps what must outlive a change between them. The
 * steps report through callbacks, which become a cancelled sign-in, a new screen or both.
 */
import { useState } from 'react';
import { onboardingActions } from '../app/onboarding-store.ts';
import { EmailCodeStep } from './email-code-step.tsx';
import { EmailSignInStep } from './email-sign-in-step.tsx';
import type { Go, SignInScreen } from './onboarding-screens.ts';
import { SignInTroubleStep } from './sign-in-trouble-step.tsx';

export function SignInScreens({ screen, go }: { screen: SignInScreen; go: Go }) {
  // Kept here because the address step is unmounted while another screen shows; the typed address
  // is there again on return.
  const [email, setEmail] = useState('');
  const [hasFocus, setHasFocus] = useState(false);

  function back(focusEmail: boolean) {
    setHasFocus(focusEmail);
    go('sign-in');
  }

  // Waits for the cancelling to end, even in failure, before the address step appears.
  async function cancel(focusEmail: boolean) {
    await onboardingActions.cancelSignIn().catch(() => {}); // the next sign-in takes its place
    back(focusEmail);
  }

  switch (screen) {
    case 'sign-in':
      return <EmailSignInStep email={email} onEmail={setEmail} hasFocus={hasFocus} go={go} />;
    case 'code':
      return (
        <EmailCodeStep onAnotherEmail={() => cancel(true)} onLost={() => back(false)} onTrouble={() => go('trouble')} />
      );
    case 'trouble':
      return <SignInTroubleStep go={go} onEmail={() => back(true)} onBack={() => cancel(false)} />;
  }
}
