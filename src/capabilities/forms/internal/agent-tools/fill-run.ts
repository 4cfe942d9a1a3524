import {
  type RunPrivacy,
  type RunResource,
  redactJsonText,
  type TextPart,
} from '../../../../platform/tool-base/index.ts';
import type { PanelOp } from '../../../../shared/fill-panel.ts';
import { isPlainObject } from '../../../../shared/plain-object.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FillInstruction } from '../fill-tools/fill-actions.ts';
import { CandidateProfile, type ProfileRecord } from './candidate-profile.ts';
import { FieldIndex } from './field-index.ts';
import { PrivacyShutter } from './privacy-shutter.ts';
import { type MaskEntry, ResultScrubber } from './result-scrubber.ts';

/** The control that leads on from a form. */
export interface NavAction {
  type: 'submit' | 'next';
  label: string;
  backendId: number;
}

/** What one agent run lends to the tools that read and fill pages. */
export interface FillRun {
  bridge: BrowserBridge;
  /** The fields of the page, as far as they are known. */
  index(): Promise<FieldIndex>;
  candidate: CandidateProfile;
  /** Hears of the progress. */
  panel(ops: readonly PanelOp[]): void;
  instructions: FillInstruction[];
  signal: AbortSignal;
  /** Answers what the result of the submission tells besides. */
  recordSubmission?(answers: { label: string; value: string }[]): Promise<Record<string, unknown>>;
  /** The last one that was looked for, if there was one. */
  lastNav: NavAction | null;
  outcome?: { status: 'submit-requested' | 'done'; summary?: string };
  /** The run as one tool call sees it: it stays on the tab that it touches first. */
  pin?(): PrivateFillRun;
}

export interface PrivateFillRun {
  fill: FillRun;
  privacy: RunPrivacy;
}

type FillRunOptions = Pick<FillRun, 'bridge' | 'signal' | 'recordSubmission'> &
  Partial<Pick<FillRun, 'index' | 'candidate' | 'panel' | 'instructions'>> & {
    /** Of the candidate, where none is given. */
    profile?: Readonly<ProfileRecord>;
    privacy?: RunPrivacy;
    /** What pictures hide, if that is not what texts hide. */
    maskEntries?: readonly MaskEntry[];
  };

export function createFillRun({
  bridge,
  signal,
  index = indexOf(bridge, signal),
  profile = {},
  candidate = new CandidateProfile(profile),
  panel = () => {},
  instructions = [],
  recordSubmission,
  maskEntries,
  privacy = privacyOn(bridge, candidate, maskEntries),
}: FillRunOptions): PrivateFillRun {
  return { fill: { bridge, index, candidate, panel, instructions, signal, recordSubmission, lastNav: null }, privacy };
}

function indexOf(bridge: BrowserBridge, signal: AbortSignal): FillRun['index'] {
  const index = new FieldIndex({ bridge, signal });
  return async () => index;
}

function privacyOn(bridge: BrowserBridge, candidate: CandidateProfile, maskEntries?: readonly MaskEntry[]): RunPrivacy {
  const scrubber = ResultScrubber.fromProfile(candidate);
  const shutter = new PrivacyShutter(bridge, maskEntries ?? scrubber.maskEntries());
  return scrubbingPrivacy(scrubber, async () => (await shutter.capture()).toString('base64'));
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

export function fillRunRequest({ fill, privacy }: PrivateFillRun): RunResource {
  return { key: 'fill-run', exclusive: false, context: { fill, fillPrivacy: privacy } };
}
