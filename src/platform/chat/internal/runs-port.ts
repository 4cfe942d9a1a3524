import type { ThinkingLevel } from '../../../shared/models/thinking-levels.ts';
import type { ChatModelList, RunSnapshot } from '../../../shared/sdk/index.ts';

export interface ChatTurn {
  model: string;
  message: string;
  requestKey: string;
  thinkingLevel?: ThinkingLevel;
}

export interface ChatRunReceipt {
  sessionId: string;
  runId: string;
}

export interface ChatToolEvent {
  runId: string;
  toolCallId: string;
  toolName: string;
  phase: 'start' | 'end';
  isError: boolean;
  input?: string;
  output?: string;
}

export interface ChatThinkingEvent {
  runId: string;
  /** What the current model message has thought so far. */
  text: string;
  complete: boolean;
}

/** The agent runs of the chat, and of no other app. */
export interface ChatRunsPort {
  models(): Promise<ChatModelList>;
  start(turn: ChatTurn): Promise<ChatRunReceipt>;
  /** Refuses with `NoRuntimeError` when the session never got as far as an agent. */
  continue(turn: ChatTurn & { sessionId: string }): Promise<ChatRunReceipt>;
  /** The message of a run as the model got it. */
  input?(runId: string): string;
  run(runId: string): RunSnapshot;
  cancel(runId: string): { state: 'cancel_requested' | 'already_terminal' };
  onChange(listener: () => void): () => void;
  onToolEvent(listener: (event: ChatToolEvent) => void): () => void;
  onThinking(listener: (event: ChatThinkingEvent) => void): () => void;
}
