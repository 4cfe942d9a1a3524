/*
 * Takes the six-digit sign-in code in separate boxes and has it verified. Typing, erasing and
 * pasting each produce a CodeEdit, and edit applies it: it stores the boxes, forgets earlier
 * failures and moves the focus. Submitting sends the joined code through the onboarding store,
 * whose signIn state tells whether the sign-in still waits, has failed or is over. When it is over
 * with an error, the step calls onLost.
 */
import {
  type ClipboardEvent,
  type FormEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useStore } from 'zustand';
import { OnboardingStore, onboardingActions } from '../app/onboarding-store.ts';
import { Button, inputClass, Spinner } from '../kit/index.ts';
import {
  type CodeBoxes,
  type CodeEdit,
  EMPTY_CODE,
  eraseCodeDigit,
  joinCode,
  parsePastedCode,
  typeCodeDigits,
} from './code-boxes.ts';
import { OnboardingNotice } from './onboarding-notice.tsx';
import { SIGN_IN_ERROR_TEXTS, type SignInError } from './sign-in-errors.ts';

/**
 * Stands in while the configuration gives no duration.
 */
const CODE_MINUTES = 60;

interface EmailCodeStepProps {
  onAnotherEmail(): void;
  /** The sign-in that waited for this code is over. */
  onLost(): void;
  onTrouble(): void;
}

export function EmailCodeStep({ onAnotherEmail, onLost, onTrouble }: EmailCodeStepProps) {
  const group = useRef<HTMLFieldSetElement>(null);
  const { signIn, config } = useStore(OnboardingStore);
  const [boxes, setBoxes] = useState<CodeBoxes>(EMPTY_CODE);
  const [isVerifying, setIsVerifying] = useState(false);
  // The code that was refused as wrong. It cannot be sent again as it stands, until an edit clears
  // this.
  const [rejected, setRejected] = useState<string | null>(null);
  const [isResending, setIsResending] = useState(false);
  // For calls that throw, as these bring no result with an error in it.
  const [localError, setLocalError] = useState<SignInError | null>(null);
  // While the sign-in still waits for its code, an error in the store goes before the local one.
  const error = signIn.pending === 'email' && signIn.error ? signIn.error : localError;
  const code = joinCode(boxes);
  const isReady = code !== null && code !== rejected && !isVerifying;
  // Nothing is pending but an error remains, so no code entered here can be of use any more.
  const isLost = signIn.pending === null && signIn.error !== null;
  // Lets the effect below call the newest onLost without depending on it, so that a new function
  // from the parent does not run the effect again.
  const lose = useEffectEvent(onLost);

  // Finds a box by its position, so the fieldset must hold no inputs but the boxes. It does
  // nothing once the step is gone.
  const focus = (index: number) => group.current?.querySelectorAll('input')[index]?.focus();
  useLayoutEffect(() => group.current?.querySelector('input')?.focus(), []); // later, a first digit could be lost
  useEffect(() => {
    if (isLost) lose();
  }, [isLost]);

  function edit({ boxes, focus: index }: CodeEdit) {
    setBoxes(boxes);
    setRejected(null);
    setLocalError(null);
    focus(index);
  }

  // The browser's own paste is always stopped. A complete code fills all boxes from whichever one
  // it was pasted into, so 123-456 becomes six digits; other text changes nothing.
  function paste(event: ClipboardEvent) {
    event.preventDefault();
    const code = parsePastedCode(event.clipboardData.getData('text'));
    if (code) edit(code);
  }

  async function verify(event: FormEvent) {
    event.preventDefault();
    if (!isReady) return;
    setIsVerifying(true);
    try {
      const { error } = await onboardingActions.verifyCode(code);
      // Keeps the code that was sent, not what the boxes hold by now, as they can still be edited
      // during the wait.
      if (error === 'invalid_code') setRejected(code); // after any other failure the same code may be tried again
    } catch {
      setLocalError('exchange_failed');
    }
    setIsVerifying(false);
    focus(boxes.length - 1);
  }

  async function resend() {
    if (!signIn.email) return;
    // Empties the boxes before the request, since the digits in them belong to the earlier code.
    edit({ boxes: EMPTY_CODE, focus: 0 });
    setIsResending(true);
    try {
      await onboardingActions.startEmailSignIn(signIn.email);
    } catch {
      setLocalError('send_failed');
    }
    setIsResending(false);
    focus(0);
  }

  return (
    <>
      <h2>{config?.codesAreShown ? 'Check your notifications' : 'Check your email'}</h2>
      {error ? (
        <OnboardingNotice tone="red">{SIGN_IN_ERROR_TEXTS[error]}</OnboardingNotice>
      ) : (
        <p className="muted">
          {config?.codesAreShown ? 'One of them shows a 6-digit code for' : 'We sent a 6-digit code to'} {signIn.email}.
          It works for {config?.codeMinutes ?? CODE_MINUTES} minutes.
        </p>
      )}
      <form onSubmit={verify}>
        <fieldset ref={group} className="code" aria-label="Sign-in code">
          {boxes.map((digit, index) => (
            <input
              // biome-ignore lint/suspicious/noArrayIndexKey: a box is its place
              key={index}
              className={inputClass}
              inputMode="numeric"
              autoComplete={index === 0 ? 'one-time-code' : 'off'}
              aria-label={`Digit ${index + 1}`}
              value={digit}
              onChange={(event) => edit(typeCodeDigits(boxes, index, event.target.value))}
              onKeyDown={(event) => {
                // In a full box the browser deletes the digit and onChange takes it from there. In
                // an empty one there is nothing to delete, so the digit before it goes: with three
                // digits entered and the focus on the fourth box, the third is emptied and gets
                // the focus.
                if (event.key !== 'Backspace' || digit) return;
                // The focus moves while the key is still being handled, so its default action
                // could otherwise reach the newly focused box.
                event.preventDefault();
                edit(eraseCodeDigit(boxes, index));
              }}
              onPaste={paste}
            />
          ))}
        </fieldset>
        <Button variant="primary" type="submit" className="button-wide" disabled={!isReady}>
          {isVerifying && <Spinner />}
          Continue
        </Button>
      </form>
      <p className="links">
        <button
          type="button"
          className="button-link"
          disabled={isResending}
          onMouseDown={(event) => event.preventDefault()} // the second half of a double click would take the focus back
          onClick={resend}
        >
          Send a new code
        </button>
        <button type="button" className="button-link" onClick={onAnotherEmail}>
          Use another email
        </button>
      </p>
      <p className="links">
        <button type="button" className="button-link" onClick={onTrouble}>
          Trouble signing in?
        </button>
      </p>
    </>
  );
}
