/** One tool call of an answer, as the chat stores it. */
export interface ChatToolCall {
  callId: string;
  tool: string;
  state: 'running' | 'done' | 'failed';
  /** The arguments and the result, as the user may read them. */
  input?: string;
  output?: string;
  startedAt?: number;
  elapsedMs?: number;
}
