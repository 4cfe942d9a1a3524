import type { RunInteractions } from '../../interactions/index.ts';
import type { EntryCaller } from '../../registry/index.ts';

/** What a capability lends one agent run. */
export interface RunResource {
  /** Runs conflict only on equal keys. */
  key: string;
  /** Only one run at a time holds the key, unless this is false. */
  exclusive?: boolean;
  /** Becomes part of the run's tool context. */
  context?: Readonly<Record<string, unknown>>;
  /** Called once when the run ends, whether it ran or not. */
  dispose?(): Promise<void>;
}

/** The page on which a call works, as it was when the call came. */
export interface PageOfCall {
  /** None for the preview of an app. */
  readonly address: string | undefined;
  /** False once the user looks at another one, or it has led to another. */
  isShown(): boolean;
  /** What else the user should know before they allow the call. */
  describe?(): Promise<Record<string, string>>;
}

/** What every tool call of one run receives. Capabilities add their own keys through the run's resources. */
export interface ToolContext {
  readonly [capability: string]: unknown;
  readonly appId?: string;
  readonly interactions?: RunInteractions;
  readonly browserCaller?: Extract<EntryCaller, { kind: 'app-view' }>;
  /** Only in a child run of a script, which acts as that script. */
  readonly caller?: Extract<EntryCaller, { kind: 'app-script' }> | undefined;
  /** Told of each call before the user may be asked about it. Gives the page if the tool works on the one that is shown. */
  readonly noteCall?: (toolName: string) => PageOfCall | undefined;
  /** Takes one more resource in the middle of a turn. */
  readonly claimResource?: (resource: RunResource) => void;
  /** Set for a call that asks the user before its entries run, also where they are allowed. */
  readonly asksFirst?: true;
  /** The web address that the user wrote or a search found, letter for letter, by what the model has of it. */
  readonly writtenAddress?: (redacted: string) => string | undefined;
  /** Takes the web addresses that a search found. */
  readonly noteFound?: (addresses: readonly string[]) => void;
  /** Whether the user themselves wrote the private value behind this placeholder. */
  readonly isWritten?: (token: string) => boolean;
  /** The connection of this call. */
  readonly connection?: { readonly id: string; readonly name: string; readonly ref: string };
}
