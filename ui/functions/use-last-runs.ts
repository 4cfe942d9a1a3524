/*
 * Keeps one map from function to its newest run, fed from three sides: a read of every function
 * when the list changes, the watched list of active runs, and runs offered by the caller. All of
 * them merge through `withRuns`, so an answer that arrives late cannot put an older run over a
 * newer one.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { ScriptRunSummary } from '../../src/shared/sdk/index.ts';
import type { ScriptTarget } from '../apps/script-targets.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { useWatchedEntry } from '../bridge/use-watched.ts';
import { forEachOfMany } from '../schedules/run-outcomes.ts';
import { withRuns } from './script-runs.ts';

/** The last run of every function, also while it goes on. Runs can be offered as they are seen. */
export function useLastRuns(apps: ScriptTarget[] | undefined) {
  const [runs, setRuns] = useState<ReadonlyMap<string, ScriptRunSummary>>(new Map());
  const [error, setError] = useState('');
  const functions = apps?.flatMap(({ id: appId, revision, scripts }) =>
    scripts.map(({ name: script }) => ({ appId, revision, script })),
  );
  // The array is new on each render, but its text changes only with an app, revision or script, so
  // only then is everything read again.
  const key = JSON.stringify(functions);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key says what the functions are
  useEffect(() => {
    if (!functions) return;
    let isCurrent = true;
    readLastRuns(functions).then(
      (read) => {
        // An answer or failure for an earlier list of functions is dropped.
        if (!isCurrent) return;
        setRuns((last) => withRuns(last, read));
        setError('');
      },
      (failure) => isCurrent && setError(failureText(failure, 'Run history could not load.')),
    );
    return () => {
      isCurrent = false;
    };
  }, [key]);

  const active = useWatchedEntry('scriptRuns.active').value?.runs;
  const lastActive = useRef<ScriptRunSummary[]>([]);
  useEffect(() => {
    if (!active) return;
    // A run that leaves the active list has ended, but the list does not tell how. If r1 and r2
    // were active and now only r2 is, the function of r1 is read again for its final state.
    const ended = lastActive.current.filter(({ runId }) => !active.some((it) => it.runId === runId));
    // Must follow the comparison above, which needs the previous list.
    lastActive.current = active;
    setRuns((last) => withRuns(last, active));
    const take = (read: ScriptRunSummary[]) => setRuns((last) => withRuns(last, read));
    readLastRuns(ended).then(take, () => {}); // its app may be gone
  }, [active]);

  const offer = useCallback((run: ScriptRunSummary) => setRuns((last) => withRuns(last, [run])), []);
  return { runs, error, offer };
}

async function readLastRuns(functions: { appId: string; script: string }[]): Promise<ScriptRunSummary[]> {
  const found: ScriptRunSummary[] = [];
  await forEachOfMany(functions, async ({ appId, script }) => {
    const { runs } = await callPlatform('scriptRuns.newest', { appId, script, limit: 1 });
    // A function that has never run adds nothing, and so gets no entry in the map.
    found.push(...runs);
  });
  return found;
}
