/*
 * Holds the state behind one function's page: the shown run, its history, the last saved schedule
 * and one error text. Starting a run only yields an id; setting that id opens a watch, and each
 * update from it reaches both the local state and the caller's `onRun`. Starting and scheduling go
 * through `act`, which shares one busy flag and clears the error first.
 */
import { useCallback, useEffect, useEffectEvent, useState } from 'react';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import type { ScriptRunSummary, ScriptRunView } from '../../src/shared/sdk/index.ts';
import type { ScriptTarget } from '../apps/script-targets.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import type { ScriptInput } from '../schedules/script-input.ts';
import { isActive } from './script-runs.ts';
import { useFunctionHistory } from './use-function-history.ts';

/** Runs one function, follows the run that the user looks at, and saves schedules for it. */
export function useFunction(
  { id: appId, revision: definitionRevision }: ScriptTarget,
  script: string,
  lastRun: ScriptRunSummary | undefined,
  onRun: (run: ScriptRunSummary) => void,
) {
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  const [runId, setRunId] = useState<string | null>(null);
  const [run, setRun] = useState<ScriptRunView | null>(null);
  const [saved, setSaved] = useState<ScheduleView | null>(null);
  const fail = useCallback((failure: unknown) => setError(failureText(failure, 'The operation failed.')), []);
  const history = useFunctionHistory(appId, script, lastRun, fail);

  // An effect event sees the newest `onRun` without being a dependency, so a caller that passes a
  // new function on each render does not restart the watch.
  const take = useEffectEvent((next: ScriptRunView) => {
    setRun(next);
    onRun(next);
  });
  useEffect(() => {
    if (!runId) return;
    let hasEnded = false;
    return watchPlatform(
      'scriptRuns.watch',
      { appId, runId },
      (next) => {
        // Noted before the update is passed on: a watch that stops after the run has ended is no
        // error, while one that stops earlier is reported.
        hasEnded = !isActive(next);
        take(next);
      },
      (reason) => hasEnded || setError(`Run updates stopped: ${reason}`),
    );
  }, [appId, runId]);

  // The old run is dropped together with the id, so its result is not shown as that of the new run
  // before the first update.
  function showOnly(id: string | null) {
    setRun(null);
    setRunId(id);
  }

  /** One thing at a time. Gives whether it went well. */
  async function act(action: () => Promise<void>): Promise<boolean> {
    if (isBusy) return false;
    setIsBusy(true);
    setError('');
    try {
      await action();
      return true;
    } catch (failure) {
      // The failure becomes error text and a false result, so callers need not catch anything.
      fail(failure);
      return false;
    } finally {
      setIsBusy(false);
    }
  }

  return {
    isBusy,
    error,
    /** The one whose result is shown. */
    run,
    history,
    /** The last schedule that was made here. */
    saved,
    show: setRunId,
    start: (input: ScriptInput) =>
      act(async () => {
        const isRunning = run !== null && isActive(run); // then it may be why no other starts, and can be cancelled
        // A run that still goes on stays visible until the new one has its id. If the start fails,
        // it is still there to be cancelled.
        if (!isRunning) showOnly(null);
        const request = { appId, definitionRevision, script, input, requestKey: crypto.randomUUID() };
        const started = await callPlatform('scriptRuns.run', request);
        showOnly(started.runId);
      }),
    // Does not pass through `act`, so a run can be cancelled while a start is pending. The new
    // state comes through the watch.
    cancel: () => {
      if (run) callPlatform('scriptRuns.cancel', { appId, runId: run.runId }).catch(fail);
    },
    schedule: (input: ScriptInput, cron: string, timeZone: string) =>
      act(async () => {
        const target = { kind: 'script' as const, script, input };
        const name = `${script} schedule`;
        const request = { appId, definitionRevision, name, cron, timeZone, target, requestKey: crypto.randomUUID() };
        setSaved(await callPlatform('scheduleAdmin.create', request));
      }),
  };
}
