/*
 * Asks for an email address and starts the sign-in that sends a code to it. The parent holds the
 * address, and the onboarding store holds the state of the sign-in and its error. Once the store
 * reports that an email sign-in is pending, the step moves on to the code screen; until then the
 * user stays here and sees the error beneath the field.
 */
import { HardDrive } from 'lucide-react';
import { type FormEvent, useEffect, useId, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { isEmailAddress } from '../../src/shared/zivra-account-contracts.ts';
import { OnboardingStore, onboardingActions } from '../app/onboarding-store.ts';
import { callPlatform } from '../bridge/calls.ts';
import { Badge, Button, inputClass, labelClass, Spinner } from '../kit/index.ts';
import { OnboardingNotice } from './onboarding-notice.tsx';
import type { Go } from './onboarding-screens.ts';
import { SIGN_IN_ERROR_TEXTS } from './sign-in-errors.ts';

interface EmailSignInStepProps {
  /**
   * Kept by the parent, so this step only reports changes through onEmail and has no copy that
   * could differ.
   */
  email: string;
  onEmail(email: string): void;
  /** The user came to change the address. */
  hasFocus: boolean;
  go: Go;
}

export function EmailSignInStep({ email, onEmail, hasFocus, go }: EmailSignInStepProps) {
  const fieldId = useId();
  const field = useRef<HTMLInputElement>(null);
  const [isSending, setIsSending] = useState(false);
  const { signIn, config } = useStore(OnboardingStore);
  // Only an error without a pending sign-in belongs here. While one waits for its code, its error
  // is for the code screen to show.
  const error = signIn.pending === null ? signIn.error : null;
  // The form has noValidate, so this check takes the place of the browser's. Blanks around the
  // address do not count against it, and a request under way blocks a second one.
  const canSend = isEmailAddress(email.trim()) && !isSending;

  useEffect(() => {
    // Without this flag the step leaves the focus where it is.
    if (hasFocus) field.current?.focus();
  }, [hasFocus]);

  async function send(event: FormEvent) {
    event.preventDefault();
    if (!canSend) return;
    setIsSending(true);
    try {
      // A call that returns is not yet a success: only a pending email sign-in leads on to the
      // code screen.
      if ((await onboardingActions.startEmailSignIn(email)).pending === 'email') go('code');
    } catch {
      // The button can be pressed again.
    }
    setIsSending(false);
  }

  // Does nothing while the configuration has no address for the page. A failed call is ignored, as
  // the user can press the link again.
  const open = (url: string | undefined) => url && callPlatform('window.openExternal', { url }).catch(() => {});

  return (
    <>
      <Badge tone="amber">Sign in required</Badge>
      <h2>Sign in to Zivra</h2>
      <p className="muted">You need an account to use Zivra. It only takes a minute.</p>
      <form noValidate onSubmit={send}>
        <label className={labelClass} htmlFor={fieldId}>
          Email
        </label>
        <input
          ref={field}
          id={fieldId}
          className={inputClass}
          type="email"
          autoComplete="email"
          placeholder="you@example.com"
          value={email}
          aria-invalid={error !== null}
          aria-describedby={error ? `${fieldId}-error` : undefined}
          onChange={(event) => onEmail(event.target.value)}
        />
        {error && (
          <p id={`${fieldId}-error`} className="field-error" role="alert">
            {SIGN_IN_ERROR_TEXTS[error]}
          </p>
        )}
        <Button variant="primary" type="submit" className="button-wide" disabled={!canSend}>
          {isSending && <Spinner />}
          {config?.codesAreShown ? 'Show me a sign-in code' : 'Email me a sign-in code'}
        </Button>
      </form>
      <p className="small muted">New here? The same steps create your account.</p>
      <OnboardingNotice tone="green" icon={<HardDrive />}>
        Your chats and files stay on this computer. Signing in only confirms who you are.
      </OnboardingNotice>
      <p className="small muted">
        By continuing you agree to the{' '}
        <button type="button" className="button-link" onClick={() => open(config?.termsUrl)}>
          Terms
        </button>{' '}
        and{' '}
        <button type="button" className="button-link" onClick={() => open(config?.privacyUrl)}>
          Privacy Policy
        </button>
        .{' '}
        <button type="button" className="button-link" onClick={() => go('trouble')}>
          Trouble signing in?
        </button>
      </p>
    </>
  );
}
