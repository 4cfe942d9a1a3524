import type { EntryQuery, LaneResult, ToolkitEntry } from './toolkit.ts';
import type { PromptInput } from './user-message.ts';

/** One run in the toolkit, and the only writer of messages into its lane. */
export interface LaneRuntime {
  prompt(message: PromptInput): Promise<LaneResult>;
  resumeWith(message?: PromptInput): Promise<LaneResult>;
  enqueue(kind: 'steer' | 'followUp', text: string): Promise<LaneResult<{ entryId: string }>>;
  abort(): Promise<LaneResult<unknown>>;
  cancelQueued(entryId: string): Promise<LaneResult<{ kind: string }>>;
  findEntries(query: EntryQuery): Promise<ToolkitEntry[]>;
  waitForIdle(): Promise<void>;
  close(): Promise<void>;
}
