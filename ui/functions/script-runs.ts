import type { ScriptRunSummary } from '../../src/shared/sdk/index.ts';
import { runStatus } from '../schedules/schedule-texts.ts';

export interface RunPage {
  /** Newest first. */
  runs: ScriptRunSummary[];
  nextCursor: string | null;
}

/** A script's name is only its own within its app. */
export function functionKey(appId: string, script: string): string {
  return `${appId}:${script}`;
}

export function isActive({ state }: Pick<ScriptRunSummary, 'state'>): boolean {
  return runStatus(state) === 'running';
}

export function runTone(state: ScriptRunSummary['state']): string | undefined {
  if (state === 'cancelled') return undefined; // as the user wanted it
  return { done: 'tone-green', failed: 'tone-red', running: 'tone-accent' }[runStatus(state) as string];
}

/** The newest run of each script. Of two that began together, the one that is told later counts. */
export function withRuns(
  last: ReadonlyMap<string, ScriptRunSummary>,
  runs: ScriptRunSummary[],
): ReadonlyMap<string, ScriptRunSummary> {
  const next = new Map(last);
  for (const run of runs) {
    const key = functionKey(run.appId, run.script);
    const known = next.get(key);
    if (!known || known.createdAt <= run.createdAt) next.set(key, run);
  }
  return next;
}

/** The known runs with their newest page as it is now. Older ones stay, unless there may be some between. */
export function withNewestPage(known: RunPage | undefined, page: RunPage): RunPage {
  const ids = new Set(page.runs.map(({ runId }) => runId));
  const older = known?.runs.filter(({ runId }) => !ids.has(runId)) ?? [];
  const follows = known !== undefined && older.length < known.runs.length;
  if (!follows || page.nextCursor === null) return page;
  return { runs: [...page.runs, ...older], nextCursor: older.length > 0 ? known.nextCursor : page.nextCursor };
}

export function withOlderPage(known: RunPage, page: RunPage): RunPage {
  return { runs: [...known.runs, ...page.runs], nextCursor: page.nextCursor };
}
