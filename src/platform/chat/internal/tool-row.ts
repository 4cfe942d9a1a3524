import type { ChatToolRow } from '../../../shared/sdk/index.ts';
import { PHRASES } from './tool-phrases.ts';

/** A tool call of an answer, as it is stored. Its texts are redacted and bounded. */
export interface ChatToolCall {
  callId: string;
  tool: string;
  state: 'running' | 'done' | 'failed';
  input?: string;
  output?: string;
  startedAt?: number;
  elapsedMs?: number;
}

/** The row of the call at `index` of its answer. `waiting` says that the answer's run waits for the user. */
export function toolRow(call: ChatToolCall, index: number, waiting: boolean): ChatToolRow {
  const { tool, state, input, output, elapsedMs } = call;
  const phrases = Object.hasOwn(PHRASES, tool) ? PHRASES[tool] : undefined;
  const row: ChatToolRow = {
    id: String(index + 1),
    service: phrases?.service ?? 'Chat',
    summary: phrases?.[state] ?? tool,
    state: waiting && state === 'running' ? 'waiting' : state,
  };
  if (input === undefined && output === undefined) return row;
  const details = {
    name: tool,
    ...(input !== undefined && { input }),
    ...(output !== undefined && { output }),
    ...(elapsedMs !== undefined && { elapsedMs }),
  };
  return { ...row, details };
}
