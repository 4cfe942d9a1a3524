import { createHash } from 'node:crypto';

/**
 * The request key of one tool call: the same when the call is retried, so that it acts once. The run belongs to it,
 * since ids of calls can repeat in other runs.
 */
export function callRequestKey(runId: string, toolCallId: string): string {
  if (!runId) throw new Error('This run has no run id.');
  if (!toolCallId) throw new Error('The model sent a tool call with no id.');
  const hex = createHash('sha256').update(`${runId}\n${toolCallId}`).digest('hex');
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-8${hex.slice(17, 20)}-${hex.slice(20, 32)}`;
}
