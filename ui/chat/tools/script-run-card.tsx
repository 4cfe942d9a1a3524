/*
 * Shows one run of a mini app: what was sent, its progress, its outcome, and a button to stop it
 * while it is active. The target and the input come from the recorded call, while state, progress
 * and result come from the load that the caller passes in. Stopping goes through a call of its own
 * and does not touch that load, so the card changes only when the caller passes a newer run.
 */
import { useState } from 'react';
import { isActiveRun } from '../../../src/shared/active-run.ts';
import { parsePayload } from '../../../src/shared/chat/payload.ts';
import { isPlainObject } from '../../../src/shared/plain-object.ts';
import { capClient } from '../../bridge/calls.ts';
import { failureText } from '../../bridge/failure-text.ts';
import { Button } from '../../kit/index.ts';
import { PrivateText } from '../private-text.tsx';
import type { ScriptRunTarget } from './parsers.ts';
import { RecordedText } from './recorded-text.tsx';
import { SCRIPT_RUN_CARD_LABELS } from './row-state.ts';
import type { ScriptRunLoad } from './use-script-run.ts';

export function ScriptRunCard({
  target: { appId, script },
  load: { run, error, loading, retry },
  input,
}: {
  target: ScriptRunTarget;
  /**
   * The run and an error can be present together: the card then still shows the last run, but
   * offers to try again in place of stopping it.
   */
  load: ScriptRunLoad;
  /** What the call recorded as sent. */
  input: string | undefined;
}) {
  // The recorded input is the whole request; only its 'input' member is shown as sent. Text that
  // does not parse to a plain object leaves that row out.
  const sent = parsePayload(input ?? '');
  // Without a run the recorded script name is not used for the status, as nothing is known of how
  // the run stands.
  const status = run ? `${SCRIPT_RUN_CARD_LABELS[run.state]} · ${run.script}` : 'Run is not available';
  return (
    <section className="tool-card">
      <dl className="facts">
        <dt>Tool</dt>
        <dd>Mini app · {appId}</dd>
        <dt>Function</dt>
        <dd>{script}</dd>
        {isPlainObject(sent) && 'input' in sent && (
          <>
            <dt>Sent</dt>
            <dd>
              <PrivateText text={JSON.stringify(sent.input)} />
            </dd>
          </>
        )}
        {run?.progress && (
          <>
            <dt>Progress</dt>
            <dd>
              {`Step ${run.progress.current} of ${run.progress.total}`}
              <progress
                className="progress"
                value={run.progress.current}
                max={run.progress.total}
                aria-label="Mini app reported progress"
              />
              {run.progress.label && <PrivateText text={run.progress.label} />}
            </dd>
          </>
        )}
      </dl>
      <p role="status">{loading ? 'Loading run…' : status}</p>
      {run?.error && (
        <p className="field-error">{`The mini app could not finish: ${run.error.replaceAll('_', ' ')}.`}</p>
      )}
      {run?.cleanupError && (
        <p className="field-error">Cleanup did not finish. Restart Desktop before running this mini app again.</p>
      )}
      {run?.result && <RecordedText text={JSON.stringify(run.result, null, 2)} />}
      {run && isActiveRun(run.state) && !error && (
        <StopScript appId={appId} runId={run.runId} isStopping={run.state === 'cancelling'} />
      )}
      {error && (
        <p className="failure" role="alert">
          {error}
          <Button size="sm" onClick={retry}>
            Try again
          </Button>
        </p>
      )}
    </section>
  );
}

/**
 * Mounted only while the run is active and loaded without error, so its failure text goes away
 * with the button once the run ends.
 */
function StopScript({ appId, runId, isStopping }: { appId: string; runId: string; isStopping: boolean }) {
  const [isCalling, setCalling] = useState(false);
  const [failure, setFailure] = useState('');
  // Busy from the click until the call returns, and also while the run itself is 'cancelling',
  // which covers a stop that was asked for elsewhere.
  const isBusy = isCalling || isStopping;

  async function stop(): Promise<void> {
    setCalling(true);
    // A new attempt takes away the message of the last one.
    setFailure('');
    try {
      await capClient('chat').call('scripts.cancel', { appId, runId });
    } catch (error) {
      setFailure(failureText(error, 'Could not stop this mini app.'));
    } finally {
      // Runs after success and failure alike; otherwise a failed call would leave the button
      // disabled for good.
      setCalling(false);
    }
  }

  return (
    <footer>
      <Button size="sm" disabled={isBusy} onClick={stop}>
        {isBusy ? 'Stopping…' : 'Stop mini app'}
      </Button>
      {failure && (
        <p className="field-error" role="alert">
          {failure}
        </p>
      )}
    </footer>
  );
}
