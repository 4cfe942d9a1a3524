import { type RunPrivacy, redactJsonText, type TextPart } from '../../../../platform/tool-base/index.ts';
import type { PanelOp } from '../../../../shared/fill-panel.ts';
import { isPlainObject } from '../../../../shared/plain-object.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { AgreedSender } from './agreed-sender.ts';
import type { FieldIndex } from './field-index.ts';
import type { LendFile } from './file-match.ts';
import type { ResultScrubber } from './privacy/result-scrubber.ts';
import type { CandidateProfile } from './profile/candidate-profile.ts';
import type { SnapshotRefs } from './snapshot-refs.ts';

/** What one agent run lends to the tools that read and fill pages. */
export interface FillRun {
  bridge: BrowserBridge;
  /** The fields of the page, as far as they are known. */
  index(): Promise<FieldIndex>;
  refs: SnapshotRefs;
  candidate: CandidateProfile;
  /** For what the profile has no file for. */
  lendFile?: LendFile | undefined;
  /** Hears of the progress. */
  panel(ops: readonly PanelOp[]): void;
  signal: AbortSignal;
  /** Where the user may be asked before something is sent. */
  agreed?: AgreedSender;
  /** Fails if the user has gone to another tab since the call came: they may have allowed it for the first one. */
  requirePageOfCall?(): Promise<void>;
  /** The run as one tool call sees it: it stays on the tab that it touches first. */
  pin?(): PrivateFillRun;
}

export interface PrivateFillRun {
  fill: FillRun;
  privacy: RunPrivacy;
}

/** `capture` takes a masked picture, which stands in for every image. */
export function scrubbingPrivacy(scrubber: ResultScrubber, capture: () => Promise<string>): RunPrivacy {
  const redactText = (text: string) => scrubText(scrubber, text);
  const scrubDetails = (value: unknown): unknown => {
    if (typeof value === 'string') return redactText(value);
    if (Array.isArray(value)) return value.map(scrubDetails);
    if (!isPlainObject(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, scrubDetails(field)]));
  };
  return { redactText, scrubDetails, maskImage: capture };
}

/** In JSON, each text on its own. */
export function scrubText(scrubber: ResultScrubber, text: string): string {
  return redactJsonText(text, (it) => {
    const [part] = scrubber.scrub({ content: [{ type: 'text', text: it }] }).content;
    return (part as TextPart).text;
  });
}
