/*
 * Shows the version, a link to the homepage and the state of updates, with one button that either
 * checks for an update or installs a downloaded one. Update states arrive in two ways, pushed by
 * the watch and as the answer to a check, and both pass through show, so the button and the line
 * below it agree.
 */
import { ExternalLink } from 'lucide-react';
import { useEffect, useState } from 'react';
import { errorMessage } from '../../src/shared/error-message.ts';
import type { UpdateStatus } from '../../src/shared/interface/update-status.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { Button, classNames, Wordmark } from '../kit/index.ts';
import { updateLine } from './update-line.ts';

const log = UiLogger('settings');

export function AboutSettings() {
  // Until the version is known isPackaged is false, which keeps the check button disabled. It
  // stays so if the question fails, as that is only logged.
  const { version, isPackaged } = useVersion();
  const { status, isChecking, check } = useUpdates();
  return (
    <>
      <div className="line">
        <span className="about">
          <Wordmark height={20} />
          <span className="muted">v{version}</span>
        </span>
        <Button
          size="sm"
          variant="ghost"
          onClick={() => callPlatform('window.openExternal', { url: HOMEPAGE_URL }).catch(() => {})}
        >
          {new URL(HOMEPAGE_URL).hostname}
          <ExternalLink />
        </Button>
        {status.state === 'downloaded' ? (
          <Button size="sm" variant="primary" onClick={() => callPlatform('updates.install', {}).catch(() => {})}>
            Restart to update
          </Button>
        ) : (
          <Button size="sm" disabled={isChecking || !isPackaged || status.state === 'disabled'} onClick={check}>
            {isChecking ? 'Checking…' : 'Check for updates'}
          </Button>
        )}
      </div>
      <p
        role="status"
        className={classNames('small update-line', status.state === 'error' ? 'toned tone-red' : 'muted')}
      >
        {updateLine(status)}
      </p>
    </>
  );
}

function useVersion(): { version: string; isPackaged: boolean } {
  const [answer, setAnswer] = useState({ version: '', isPackaged: false });
  useEffect(() => {
    callPlatform('updates.version', {}).then(setAnswer, (error) =>
      log.error('get version failed:', errorMessage(error)),
    );
  }, []);
  return answer;
}

/**
 * The status begins as idle, for which updateLine gives no text. isChecking is kept apart from it,
 * so the button reacts to the click before any status has come.
 */
function useUpdates(): { status: UpdateStatus; isChecking: boolean; check(): Promise<void> } {
  const [status, setStatus] = useState<UpdateStatus>({ state: 'idle' });
  const [isChecking, setChecking] = useState(false);

  // Every state but checking ends the wait. If a check is answered with checking, the button stays
  // disabled until the watch reports something further, such as not-available.
  function show(next: UpdateStatus) {
    log.debug('updater status:', next.state);
    setStatus(next);
    if (next.state !== 'checking') setChecking(false);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: every `show` does the same
  useEffect(() => watchPlatform('updates.status', {}, show), []);

  // A rejected call becomes an error status of its own. The user then reads the reason in the same
  // line as other states, and the button is free again.
  async function check() {
    setChecking(true);
    try {
      show(await callPlatform('updates.check', {}));
    } catch (error) {
      show({ state: 'error', message: errorMessage(error) });
    }
  }

  return { status, isChecking, check };
}
