/*
 * Offers ways out of a stuck sign-in: a new code, the support address if one is configured, or
 * going back. The new code is requested from here for the address that is already waiting, and
 * success leads to the code screen. Otherwise the user is sent to enter the address again.
 */
import { ChevronRight } from 'lucide-react';
import { useState } from 'react';
import { useStore } from 'zustand';
import { OnboardingStore, onboardingActions } from '../app/onboarding-store.ts';
import { Button } from '../kit/index.ts';
import type { Go } from './onboarding-screens.ts';

interface SignInTroubleStepProps {
  go: Go;
  /** Back to the address, to write it anew. */
  onEmail(): void;
  onBack(): void;
}

export function SignInTroubleStep({ go, onEmail, onBack }: SignInTroubleStepProps) {
  const { signIn, config } = useStore(OnboardingStore);
  const [isSupportShown, setIsSupportShown] = useState(false);
  // Not reset anywhere, because both ends of sendAgain lead away from this screen.
  const [isSending, setIsSending] = useState(false);
  // Without a config or an address in it, the support row and the closing line are both left out.
  const supportEmail = config?.supportEmail;

  async function sendAgain() {
    setIsSending(true); // a second code would make the first one wrong
    try {
      // Holds the address only while an email sign-in is pending; otherwise it is falsy and no
      // request is sent.
      const waits = signIn.pending === 'email' && signIn.email;
      // An answer that is not pending on email counts as a failure too and falls through to
      // onEmail below.
      if (waits && (await onboardingActions.startEmailSignIn(signIn.email!)).pending === 'email') return go('code');
    } catch {
      // The address can be entered again.
    }
    onEmail();
  }

  return (
    <>
      <h2>Trouble signing in?</h2>
      <ul className="list">
        <li>
          <TroubleRow
            title="I did not get the code"
            line={`Check ${config?.codesAreShown ? 'your notifications' : 'spam'}, then send a new code`}
            disabled={isSending}
            onClick={sendAgain}
          />
        </li>
        {supportEmail && (
          <li>
            <TroubleRow
              title="I no longer use that email"
              line="Contact support to move your account"
              onClick={() => setIsSupportShown(true)}
            />
            {isSupportShown && (
              <p className="row-note" role="status">
                Write to {supportEmail} to move your account.
              </p>
            )}
          </li>
        )}
      </ul>
      {supportEmail && <p className="small muted">Still stuck? Write to {supportEmail}.</p>}
      <Button className="button-wide" onClick={onBack}>
        Back to sign in
      </Button>
    </>
  );
}

function TroubleRow(props: { title: string; line: string; disabled?: boolean; onClick(): void }) {
  // Everything but the two texts goes straight onto the button, so a new prop becomes a button
  // attribute unless it is taken out here.
  const { title, line, ...button } = props;
  return (
    <button type="button" className="row row-button" {...button}>
      <span className="row-text">
        <b className="row-title">{title}</b>
        <span className="row-line">{line}</span>
      </span>
      <ChevronRight className="row-more" />
    </button>
  );
}
