/** What the loader of a sandbox finds in its page. It is bundled into one text, since apps load nothing but their own files. */

import type { ScriptProgress } from '../contracts/scripts.ts';
import type { CapEntries } from '../table.ts';
import { createAppClient, type EntryClient } from './app-client.ts';
import type { BridgePort, StopSignal } from './port.ts';
import { SdkClient } from './sdk-client.ts';

interface ScriptRun {
  runId: string;
  signal: StopSignal;
  reportProgress(progress: ScriptProgress): void;
}

/** What a script of an app is given beside its input. */
export interface ScriptClient extends ScriptRun {
  cap: EntryClient<CapEntries>;
}

function createScriptClient(port: BridgePort, { runId, signal, reportProgress }: ScriptRun): ScriptClient {
  const cap = new SdkClient(port).entries('cap') as EntryClient<CapEntries>;
  return { runId, signal, reportProgress, cap };
}

Object.assign(globalThis, { __zivraSdk: { createAppClient, createScriptClient } });
