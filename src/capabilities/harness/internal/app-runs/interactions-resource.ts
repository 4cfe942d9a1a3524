import type { InteractionService } from '../../../../platform/interactions/index.ts';
import type { RunResource, ToolContext } from '../../../../platform/tool-base/index.ts';
import type { AppRunId, ParentRunId } from '../ids.ts';

/** What every run of an app carries: whom it serves, how it asks the user, and as whom its tools call entries. */
export function interactionsResource({
  appId,
  appRunId,
  interactions,
  signal,
  definitionRevision,
  parent,
}: {
  appId: string;
  appRunId: AppRunId;
  interactions: Pick<InteractionService, 'forRun'>;
  /** Aborted when the run ends. */
  signal: AbortSignal;
  definitionRevision: string;
  /** The script run that started this run. */
  parent?: { id: ParentRunId; deadlineAt: number; isLive(): boolean } | undefined;
}): RunResource {
  const app = { appId, definitionRevision };
  const context = {
    appId,
    interactions: interactions.forRun(appId, appRunId, 'harness', parent?.deadlineAt),
    browserCaller: { kind: 'app-view', ...app, runId: appRunId, isLive: () => !signal.aborted },
    // Also without a parent the key is taken, so that no other resource can make the run act as a script.
    caller: parent && { kind: 'app-script', ...app, runId: parent.id, isLive: () => parent.isLive() },
  } satisfies ToolContext;
  return { key: `interactions:${appRunId}`, exclusive: false, context };
}
