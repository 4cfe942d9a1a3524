import { createLogger } from '../../../../platform/logging/index.ts';
import { errorKind } from '../../../../shared/error-message.ts';
import type { AgentRunId, AgentSessionId } from '../ids.ts';
import type { ToolkitEvent } from '../toolkit/toolkit.ts';

export const RECORDED_EVENT_TYPES = [
  'run_start',
  'run_end',
  'run_suspend',
  'run_resume',
  'operation_abort',
  'message_start',
  'message_update',
  'message_end',
  'tool_start',
  'tool_update',
  'tool_end',
  'entry_added',
  'queue_update',
] as const satisfies readonly ToolkitEvent['type'][];

export type RunEvent = Extract<ToolkitEvent, { type: (typeof RECORDED_EVENT_TYPES)[number] }>;

export interface RunEventEnvelope {
  agentSessionId: AgentSessionId;
  agentRunId: AgentRunId;
  /** 1 for the first event of the run. */
  seq: number;
  at: string;
  event: RunEvent;
}

export type RunEventListener = (envelope: RunEventEnvelope) => unknown;

const log = createLogger('agent-events');

/** Numbers the events of one run and hands them on at once. The listener is never awaited, so it cannot delay the run. */
export function runEvents(
  { agentSessionId, agentRunId }: { agentSessionId: AgentSessionId; agentRunId: AgentRunId },
  listener?: RunEventListener,
  now: () => Date = () => new Date(),
): { emit(event: RunEvent): void; close(): void } {
  let receive = listener;
  let seq = 0;
  // The message of the error could hold what the run is about.
  const failed = (error: unknown) => {
    log.error(`event listener failed for run '${agentRunId}': ${errorKind(error)}`);
  };
  return {
    emit(event) {
      if (!receive) return;
      seq += 1;
      try {
        const returned = receive({ agentSessionId, agentRunId, seq, at: now().toISOString(), event });
        if (returned instanceof Promise) returned.catch(failed);
      } catch (error) {
        failed(error);
      }
    },
    close() {
      receive = undefined;
    },
  };
}
