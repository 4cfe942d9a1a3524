/*
 * Subscribes to one script run and gives a component its latest view, an error text and a way to
 * watch again. The watch closes itself once a run arrives that is no longer active.
 */
import { isActiveRun } from '../../../src/shared/active-run.ts';
import type { ScriptRunView } from '../../../src/shared/sdk/index.ts';
import { capClient } from '../../bridge/calls.ts';
import { useWatched } from '../../bridge/use-watched.ts';
import type { ScriptRunTarget } from './parsers.ts';

export interface ScriptRunLoad {
  run: ScriptRunView | null;
  error: string;
  loading: boolean;
  retry(): void;
}

/** Follows a run of a mini app's script until it ends. */
export function useScriptRun(target: ScriptRunTarget | null, enabled = true): ScriptRunLoad {
  // The {} stands in for a null target, which could not be destructured.
  const { appId = '', runId = '' } = (enabled && target) || {};
  const watched = useWatched<ScriptRunView>(appId && runId ? `${appId}:${runId}` : null, (onRun, onEnd) => {
    const onValue = (run: ScriptRunView) => {
      // Passed on before the watch stops, so that the final state still reaches the view.
      onRun(run);
      if (!isActiveRun(run.state)) stop();
    };
    const stop = capClient('chat').watch('scripts.watch', { appId, runId }, onValue, onEnd);
    return stop;
  });
  return {
    run: watched.value ?? null,
    error: watched.hasEnded ? 'This run is not available. Check the mini app and its Access.' : '',
    loading: watched.loading,
    retry: watched.watchAgain,
  };
}
