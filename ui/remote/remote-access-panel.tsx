/*
 * Draws remote access as a whole: its switch, sign-in, errors, paired phones and the pairing
 * dialog. Nearly everything follows from the status passed in. The controls send actions through
 * runRemoteAction, and the panel changes when the next status arrives, not when a call returns.
 * The one thing it keeps itself is the typed email.
 */
import { Check, Smartphone } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { Link } from 'react-router';
import { useStore } from 'zustand';
import type { RemoteAccessStatus } from '../../src/shared/platform-contracts/remote-access.ts';
import { OnboardingStore } from '../app/onboarding-store.ts';
import { Badge, Button, Failure, inputClass, SectionCard, Switch } from '../kit/index.ts';
import { ForgetRemoteAccess } from './forget-remote-access.tsx';
import { PairedPhonesList } from './paired-phones-list.tsx';
import { PairingDialog } from './pairing-dialog.tsx';
import { runRemoteAction } from './remote-status.ts';
import {
  PHONE_FEATURES,
  REMOTE_ERROR_TEXTS,
  REMOTE_INDICATOR_STATES,
  REMOTE_RETRY_ERRORS,
  REMOTE_STATE_BADGES,
} from './remote-texts.ts';

export function RemoteAccessPanel({ status }: { status: RemoteAccessStatus }) {
  const { state, error, signIn, pairing, phones } = status;
  // Held here and not in the form, which is gone while the state is signing_in. After a cancelled
  // or failed sign-in the address is still there.
  const [email, setEmail] = useState('');
  // Connecting, reconnecting and error count as on too, so the switch stays checked in an error
  // and a click turns remote access off.
  const isOn = REMOTE_INDICATOR_STATES.includes(state);
  // Disabled means switched off but still signed in, so the switch, the phones and the way to
  // forget remain. With off and signing_in there is nothing yet to switch, and the sign-in takes
  // that place.
  const isLinked = isOn || state === 'disabled';
  const badge = REMOTE_STATE_BADGES[state];
  // Where codes are shown, the sign-in comes by notification instead of email. Until the config is
  // loaded, the text speaks of email.
  const linkText = useStore(OnboardingStore, ({ config }) => config?.codesAreShown)
    ? 'Check your notifications. Click “Turn on remote access” to sign in.'
    : 'Check your email. Open the sign-in link on this computer.';
  return (
    <>
      <SectionCard
        icon={<Smartphone />}
        title="Remote access"
        description={
          isOn
            ? 'On. Your phone can reach this computer when Zivra is open.'
            : 'The iPhone app connects only while Zivra is open on this computer.'
        }
        aside={
          <>
            <Badge tone={badge.tone}>{badge.text}</Badge>
            {isLinked && (
              <Switch
                aria-label="Remote access"
                checked={isOn}
                onChange={() => runRemoteAction((it) => (isOn ? it.turnOff() : it.turnOn()))}
              />
            )}
          </>
        }
      >
        {(error || state === 'off' || state === 'signing_in') && (
          <>
            {error === 'no_service' && <p className="line">{REMOTE_ERROR_TEXTS[error]}</p>}
            {state === 'off' && error !== 'no_service' && <SignInForm email={email} onEmail={setEmail} />}
            {state === 'signing_in' && (
              <div className="line">
                <span role="status">{signIn === 'check_email' ? linkText : 'Sending the sign-in link…'}</span>
                <Button size="sm" onClick={() => runRemoteAction((it) => it.cancelSignIn())}>
                  Cancel
                </Button>
              </div>
            )}
            {error && error !== 'no_service' && (
              <Failure>
                <span>{REMOTE_ERROR_TEXTS[error]}</span>
                {REMOTE_RETRY_ERRORS.includes(error) && (
                  <Button size="sm" onClick={() => runRemoteAction((it) => it.retry())}>
                    Retry
                  </Button>
                )}
              </Failure>
            )}
          </>
        )}
      </SectionCard>
      <p className="footnote">
        Keep Zivra open and your computer awake.{' '}
        <Link className="button-link" to="/settings">
          Keep-awake setting
        </Link>
      </p>
      {isLinked && <PairedPhonesList phones={phones} canPair={state === 'connected' && !pairing} />}
      {(isLinked || error === 'forget_failed') && <ForgetRemoteAccess />}
      <h2 className="list-label">What the phone can do</h2>
      <ul className="abilities">
        {PHONE_FEATURES.map(({ title, text }) => (
          <li key={title}>
            <Check />
            <span>
              <b>{title}</b>
              <span>{text}</span>
            </span>
          </li>
        ))}
      </ul>
      {isOn && pairing && <PairingDialog pairing={pairing} />}
    </>
  );
}

/**
 * Not drawn when there is no service to sign in to; the panel then shows that error as a plain
 * line. The button rejects a blank address, and the email field lets the browser check its form
 * before submit.
 */
function SignInForm({ email, onEmail }: { email: string; onEmail(email: string): void }) {
  function signIn(event: FormEvent) {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // The address goes out as typed. If it is refused, the reason comes back as an error in the
    // status and not from this call.
    void runRemoteAction((it) => it.signIn(email));
  }
  return (
    <form className="inline-form" onSubmit={signIn}>
      <input
        className={inputClass}
        type="email"
        autoComplete="email"
        placeholder="Your email"
        aria-label="Your email"
        value={email}
        onChange={(event) => onEmail(event.target.value)}
      />
      <Button variant="primary" type="submit" disabled={email.trim() === ''}>
        Sign in and turn on
      </Button>
    </form>
  );
}
