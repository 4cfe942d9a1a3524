import type { ScalarRecord, ScriptProgress } from '../../../shared/sdk/index.ts';
import type { View } from '../../../shell/types.ts';
import type { Confirm } from '../../ingress/ipc/index.ts';

export type SandboxFailure = 'load_failed' | 'runtime_failed';

/** What runs in a sandbox, and who hears of it. */
export interface SandboxOptions {
  kind: 'view' | 'script';
  /** The asset key of its first module. */
  entry: string;
  /** Of a script. */
  input?: ScalarRecord;
  runId?: string;
  /** Whether the owner still wants it. */
  isLive(): boolean;
  ready?(): void;
  result?(value: unknown): void;
  /** A throw ends the sandbox. */
  progress?(report: ScriptProgress): void;
  failed?(code: SandboxFailure): void;
  /** Answers for the user where the access level is to ask. Without it a dialog does. */
  confirm?: Confirm;
}

export interface SandboxHandle {
  readonly id: string;
  readonly view: View;
  readonly ready: Promise<void>;
  /** Takes no more calls, and ends its streams. */
  quiesce(): void;
  abort(): void;
  /** Settles when every call under way has. */
  drain(): Promise<void>;
  close(): Promise<void>;
}
