import { setImmediate } from 'node:timers/promises';
import type {
  AgentMessage,
  BranchScan,
  Context,
  Entry,
  HarnessEvent,
  OperationResultRecord,
  SuspendedRun,
} from '@earendil-works/pi-agent-core';
import type { Api, Model, Models } from '@earendil-works/pi-ai';

// The toolkit's types as the rest of the harness knows them. Nothing but this runtime and the session store
// imports the toolkit itself.

export type {
  ExecutionEnv,
  FileError,
  FileErrorCode,
  FileInfo,
  PromptTemplate,
  Session as ToolkitSession,
  Skill,
} from '@earendil-works/pi-agent-core';
export type { ImageContent, UserMessage } from '@earendil-works/pi-ai';
export type ToolkitContext = Context;
export type ToolkitMessage = AgentMessage;
export type ToolkitEvent = HarnessEvent;
export type ToolkitEntry = Entry;
export type EntryQuery = BranchScan;

/** The resolved model of a run, with the models of its connection. */
export interface ModelSelection {
  connection: string;
  modelId: string;
  model: Model<Api>;
  models: Models;
}

export type LaneOutcome = OperationResultRecord | SuspendedRun;
/** How an operation of the lane ended, or why it did not begin. */
export type LaneResult<T = LaneOutcome> = { ok: true; value: T } | { ok: false; error: Error };

/** Each before those that need it. */
const LARGE_PARTS = [
  'harness/session/index.js',
  'harness/skills.js',
  'harness/tools/index.js',
  'harness/compaction/compaction.js',
  'harness/runtime/lane.js',
];

let loaded: Promise<typeof import('@earendil-works/pi-agent-core')> | undefined;

/** The start of the program does not wait for the toolkit: it loads afterwards, or with a run that comes sooner. */
export function loadToolkit() {
  loaded ??= loadInParts();
  return loaded;
}

/** An import loads all that it needs in one go, which would hold up the program. */
async function loadInParts() {
  await import('typebox/value');
  const entry = import.meta.resolve('@earendil-works/pi-agent-core');
  for (const part of LARGE_PARTS) {
    await setImmediate();
    await import(new URL(part, entry).href);
  }
  await setImmediate();
  const toolkit = await import('@earendil-works/pi-agent-core');
  await setImmediate();
  await import('@earendil-works/pi-session-backend-sqlite-node');
  return toolkit;
}
