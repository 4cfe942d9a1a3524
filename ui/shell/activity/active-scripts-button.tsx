/*
 * Shows a button with the number of active scripts, and behind it a popover that lists them and
 * can cancel each. The runs come from a watch, so a cancelled script changes or leaves the list
 * when the watch reports it, not when the button is clicked.
 */
import { useState } from 'react';
import type { ScriptRunSummary } from '../../../src/shared/sdk/index.ts';
import { callPlatform } from '../../bridge/calls.ts';
import { useWatchedEntry } from '../../bridge/use-watched.ts';
import { Button, Failure, Spinner, type Status, StatusDot } from '../../kit/index.ts';
import { ActivityPopover } from './activity-popover.tsx';

/**
 * Folds the states of a run into the fewer ones a status dot knows. Finishing and cancelling still
 * count as running, since the script has not ended yet. The Record type demands an entry for each
 * state, so a new one cannot be forgotten.
 */
export const SCRIPT_RUN_STATUS: Record<ScriptRunSummary['state'], Status> = {
  queued: 'queued',
  running: 'running',
  finishing: 'running',
  cancelling: 'running',
  completed: 'done',
  cancelled: 'unknown',
  failed: 'failed',
  interrupted: 'failed',
};

export function ActiveScriptsButton() {
  const { value, hasEnded } = useWatchedEntry('scriptRuns.active');
  const [isOpen, setIsOpen] = useState(false);
  const [hasFailed, setHasFailed] = useState(false);
  // Once the watch has ended, its last value is no longer trusted and the list counts as empty.
  const runs = (!hasEnded && value?.runs) || [];
  // Asks the table and not the raw state. Two queued runs and one cancelling give "Scripts (3)"
  // with a spinner; three queued ones give the same text without it.
  const isRunning = runs.some(({ state }) => SCRIPT_RUN_STATUS[state] === 'running');

  // The button needs at least one run, but the popover depends on isOpen alone. If the last script
  // ends while the user looks, the button goes and the popover stays, saying that there are no
  // active scripts.
  return (
    <>
      {runs.length > 0 && (
        <Button
          variant="ghost"
          size="sm"
          aria-haspopup="dialog"
          aria-expanded={isOpen}
          icon={isRunning && <Spinner size={14} />}
          onClick={() => setIsOpen(true)}
        >
          Scripts ({runs.length})
        </Button>
      )}
      {isOpen && (
        <ActivityPopover title="Active scripts" onClose={() => setIsOpen(false)}>
          {runs.length === 0 && <p className="muted">No active scripts.</p>}
          <ul>
            {runs.map(({ runId, appId, script, state, cleanupError }) => (
              <li key={runId} className="activity-run">
                <StatusDot status={SCRIPT_RUN_STATUS[state]} label={state} />
                <div className="row-text">
                  <span className="row-title">
                    {appId} · {script}
                  </span>
                  <span className="row-line">{state}</span>
                  {cleanupError && <span className="row-line warning">Cleanup failed. Restart Desktop.</span>}
                </div>
                <Button
                  size="sm"
                  onClick={() => callPlatform('scriptRuns.cancel', { appId, runId }).catch(() => setHasFailed(true))}
                >
                  Cancel script
                </Button>
              </li>
            ))}
          </ul>
          {hasFailed && <Failure>The script could not stop.</Failure>}
        </ActivityPopover>
      )}
    </>
  );
}
