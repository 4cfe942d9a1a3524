import type { AccessService } from '../../../../platform/access/index.ts';
import type { Connection } from '../../../../platform/db/index.ts';
import type { InteractionService } from '../../../../platform/interactions/index.ts';
import type { RunResource } from '../../../../platform/tool-base/index.ts';
import type { WorkloadSessionFeature } from '../agent-runs/workload-session-feature.ts';
import type { AppRunId, AppSessionId, ParentRunId } from '../ids.ts';
import type { HostTools } from './host-tools.ts';

export interface AppExecutionOptions {
  interactions: InteractionService;
  /** The open `chat.db`. */
  db: Connection;
  access: AccessService;
  runtime: WorkloadSessionFeature;
  /** Replaces the values of the user's profile, and puts them back. */
  redactor: { redact(text: string): string; restore(text: string): string };
  /** The tools that profiles select by name, as they are now. */
  tools(): HostTools;
  /** What a run carries besides its interactions. */
  runResources?(run: RunIdentity): RunResource[];
  /** Whether the app's tools must run one after another. */
  sequentialTools?(appId: string): boolean;
  /** Whether the app must not learn the values of the profile from its agents. */
  hidesProfile?(appId: string): boolean;
  /** Whether a continued session follows the app's current profile instead of the one with which it began. */
  currentProfileOnContinue?(appId: string): boolean;
  /** Of the script run that started a run; none is live without this. */
  parentLive?(appId: string, parentRunId: ParentRunId): boolean;
  parentDeadline?(appId: string, parentRunId: ParentRunId): number;
  parentChanged?(appId: string, parentRunId: ParentRunId): void;
}

export interface RunIdentity {
  appId: string;
  sessionId: AppSessionId;
  runId: AppRunId;
  requestKey: string;
  /** The script run that started this run. */
  parentRunId: ParentRunId | undefined;
  /** Aborted when the run has ended. */
  signal: AbortSignal;
}
