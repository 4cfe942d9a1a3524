/*
 * Shows a sign-in at an AI provider while the user completes it in the browser. The dialog creates
 * a ProviderSignIn when it mounts, and that object holds the phase and the link in a store of its
 * own. SignInProgress subscribes to this store and draws the matching parts, and answers to
 * prompts go back through the same object. Removing the dialog ends the sign-in.
 */
import { ChevronRight, X } from 'lucide-react';
import { type FormEvent, useEffect, useEffectEvent, useId, useState } from 'react';
import { useStore } from 'zustand';
import type { LoginPrompt, ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { copyToClipboard } from '../bridge/copy-to-clipboard.ts';
import { Button, Failure, IconButton, inputClass, labelClass, Modal, Spinner } from '../kit/index.ts';
import { ProviderSignIn, type SignInLink } from './provider-sign-in.ts';

interface ProviderSignInDialogProps {
  provider: ProviderStatus;
  /** A sign-in that went through has made the connection. */
  onClose(isSignedIn: boolean, connectionId?: string): void;
}

/** Follows the user through a sign-in that goes on in the browser. */
export function ProviderSignInDialog({ provider: { id, name }, onClose }: ProviderSignInDialogProps) {
  // Reads the latest onClose without being a dependency of the effect. Otherwise a parent that
  // passes a new function on each render would cancel the sign-in and start another.
  const onSignedIn = useEffectEvent((connectionId: string) => onClose(true, connectionId));
  // Null until the effect has run, so the first render shows only the header.
  const [signIn, setSignIn] = useState<ProviderSignIn | null>(null);
  useEffect(() => {
    const next = new ProviderSignIn({
      call: callPlatform,
      watch: watchPlatform,
      onSignedIn: (connectionId) => onSignedIn(connectionId),
    });
    setSignIn(next);
    // `start` returns the call that ends the sign-in, which serves here as the cleanup. It runs on
    // unmount and when the provider id changes.
    return next.start(id);
  }, [id]);
  // Only tells the parent. The session itself is cancelled by the effect's cleanup once the parent
  // removes the dialog.
  const cancel = () => onClose(false);
  return (
    <Modal aria-label={`Connect ${name}`} panelClassName="dialog sign-in-dialog" onClose={cancel}>
      <header>
        <h3>Connect {name}</h3>
        <IconButton label="Cancel" icon={<X />} onClick={cancel} />
      </header>
      {signIn && <SignInProgress signIn={signIn} providerName={name} onCancel={cancel} />}
    </Modal>
  );
}

function SignInProgress({
  signIn,
  providerName,
  onCancel,
}: {
  signIn: ProviderSignIn;
  providerName: string;
  onCancel(): void;
}) {
  const { phase, link } = useStore(signIn.state);
  const hasFailed = phase.kind === 'failed';
  // The link stands beside the phase, not in place of it: a user can see the device code and a
  // progress message together. The key on Prompt gives each prompt a fresh field, so text typed
  // for one does not carry over to the next.
  return (
    <>
      {phase.kind === 'starting' && !link && <Busy text="Starting sign-in…" />}
      {link && !hasFailed && <LinkText link={link} providerName={providerName} />}
      {phase.kind === 'progress' && <Busy text={phase.message} />}
      {phase.kind === 'prompt' && (
        <Prompt key={phase.promptId} prompt={phase.prompt} onAnswer={(value) => signIn.answer(value)} />
      )}
      {hasFailed && <Failure>{phase.error}</Failure>}
      <footer>
        <Button onClick={onCancel}>{hasFailed ? 'Close' : 'Cancel'}</Button>
      </footer>
    </>
  );
}

function Busy({ text }: { text: string }) {
  return (
    <p className="busy" role="status">
      <Spinner />
      {text}
    </p>
  );
}

/**
 * After the `auth_url` branch returns, the type leaves only the device code, whose fields are read
 * below.
 */
function LinkText({ link, providerName }: { link: SignInLink; providerName: string }) {
  if (link.type === 'auth_url') {
    return (
      <>
        <p>Continue in your browser.</p>
        {link.instructions && <p className="small muted">{link.instructions}</p>}
        <Button size="sm" onClick={() => copyToClipboard(link.url)}>
          Copy link
        </Button>
      </>
    );
  }
  // The lifetime is rounded to whole minutes: 900 seconds show as 15 min. It is the value sent
  // with the code and does not count down.
  const { userCode, verificationUri, expiresInSeconds } = link;
  return (
    <>
      <p>Enter this code on the {providerName} page:</p>
      <output className="device-code">{userCode}</output>
      <div className="button-row">
        <Button size="sm" onClick={() => copyToClipboard(userCode)}>
          Copy code
        </Button>
        <Button size="sm" onClick={() => callPlatform('window.openExternal', { url: verificationUri }).catch(() => {})}>
          Open the page
        </Button>
      </div>
      {expiresInSeconds !== undefined && (
        <p className="small muted">The code expires in {Math.round(expiresInSeconds / 60)} min.</p>
      )}
    </>
  );
}

/**
 * A select prompt is answered by the click itself, with the id of the option. Every other type
 * goes through the form and sends the trimmed text.
 */
function Prompt({ prompt, onAnswer }: { prompt: LoginPrompt; onAnswer(value: string): void }) {
  const fieldId = useId();
  const [answer, setAnswer] = useState('');
  if (prompt.type === 'select') {
    return (
      <>
        <p>{prompt.message}</p>
        <ul className="list">
          {prompt.options.map(({ id, label, description }) => (
            <li key={id}>
              <button type="button" className="row row-button" onClick={() => onAnswer(id)}>
                <span className="row-text">
                  <b className="row-title">{label}</b>
                  {description && <span className="row-line">{description}</span>}
                </span>
                <ChevronRight className="row-more" />
              </button>
            </li>
          ))}
        </ul>
      </>
    );
  }
  // A `text` prompt may be answered with nothing, which sends an empty string. Secrets and pasted
  // codes need at least one character that is not a space.
  const canSend = prompt.type === 'text' || answer.trim() !== '';
  function send(event: FormEvent) {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    if (canSend) onAnswer(answer.trim());
  }
  return (
    <form onSubmit={send}>
      <label className={labelClass} htmlFor={fieldId}>
        {prompt.message}
      </label>
      <input
        id={fieldId}
        className={inputClass}
        type={prompt.type === 'secret' ? 'password' : 'text'}
        autoComplete="off"
        placeholder={prompt.placeholder}
        // biome-ignore lint/a11y/noAutofocus: the sign-in waits for this answer
        autoFocus
        value={answer}
        onChange={(event) => setAnswer(event.target.value)}
      />
      <Button variant="primary" size="sm" type="submit" disabled={!canSend}>
        Continue
      </Button>
    </form>
  );
}
