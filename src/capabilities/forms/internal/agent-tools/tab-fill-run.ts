import type { BrowserBridge } from '../browser-bridge.port.ts';
import { AgreedSender } from './agreed-sender.ts';
import { FieldIndex, type ScannedForms } from './field-index.ts';
import { type FillRun, type PrivateFillRun, scrubbingPrivacy } from './fill-run.ts';
import { forwardingBridge } from './forwarding-bridge.ts';
import { PageChangedError, PrivacyShutter } from './privacy/privacy-shutter.ts';
import { type HiddenAnswer, ResultScrubber } from './privacy/result-scrubber.ts';
import { CandidateProfile, type ProfileRecord } from './profile/candidate-profile.ts';
import { SnapshotRefs } from './snapshot-refs.ts';

/** Of an answer that is too long for one pattern: the page's engine would refuse it, and with it every picture. */
const PIECE = /\S.{0,2000}(?!\S)/gs;
/** What a page may write in its own way: neither one word, which may be an ordinary one, nor a long text. */
const REWRITTEN = /^(?=.*\P{L}).{6,100}$/u;
/** Of the newest answers, or a tool call would begin with a long pause. */
const MAX_REWRITTEN = 100;

export interface DrivenTab {
  tabId: string;
  bridge: BrowserBridge;
}

/** Whoever owns the tabs of a run, and closes their bridges. */
export interface TabSource {
  /** The tab that the run drives now. Rejects when there is none, with a reason for the model. */
  current(): Promise<DrivenTab>;
  /** Whether the current page is still that of the last call's arrival, before the user was asked about it. */
  isPageOfCall?(): boolean;
}

interface TabFillRunOptions {
  source: TabSource;
  /** As it is now: later changes do not reach the run. */
  profile: Readonly<ProfileRecord>;
  /** To be hidden, as they are now. In texts, whoever calls the tools hides what stands there as it was typed. */
  answers?: () => readonly HiddenAnswer[];
  signal: AbortSignal;
  /** Shared by the runs of a chat. */
  scannedForms?: ScannedForms;
}

interface TabFillRun extends PrivateFillRun {
  fill: FillRun & { agreed: AgreedSender };
  /** Resolves when no page has boxes over it for a picture. */
  whenUnmasked(): Promise<unknown>;
}

/** A run on tabs that may take turns. Each tool call works on one of them. */
export function createTabFillRun({
  source,
  profile,
  answers = () => [],
  signal,
  scannedForms = new Set(),
}: TabFillRunOptions): TabFillRun {
  const candidate = new CandidateProfile(profile);
  const maskEntries = ResultScrubber.fromProfile(candidate).maskEntries();

  const bridgeOf = (tab: () => Promise<DrivenTab>) => forwardingBridge(async () => (await tab()).bridge);
  const privacyOf = (tab: () => Promise<DrivenTab>) => {
    const rewritten = answers().filter(({ value }) => REWRITTEN.test(value.trim()));
    const scrubber = ResultScrubber.fromProfile(candidate, rewritten.slice(-MAX_REWRITTEN));
    return scrubbingPrivacy(scrubber, async () => capture(await tab()));
  };

  const captures = new Set<Promise<string>>();
  function capture(tab: DrivenTab): Promise<string> {
    const picture = takePicture(tab);
    const forget = () => captures.delete(picture);
    captures.add(picture);
    picture.then(forget, forget);
    return picture;
  }

  async function takePicture({ tabId, bridge }: DrivenTab): Promise<string> {
    await bridge.init();
    const answerEntries = new ResultScrubber(answers().flatMap(piecesOf)).maskEntries();
    const png = await new PrivacyShutter(bridge, [...maskEntries, ...answerEntries]).capture();
    if ((await source.current()).tabId !== tabId) {
      throw new PageChangedError('The current page');
    }
    return png.toString('base64');
  }

  const indexes = new WeakMap<BrowserBridge, FieldIndex>();
  const newest = { index: null };
  const indexOf = async (tab: () => Promise<DrivenTab>) => {
    const { bridge } = await tab();
    const ready = forwardingBridge(async () => bridge);
    const known = indexes.get(bridge) ?? new FieldIndex({ bridge: ready, signal, scannedForms, newest });
    indexes.set(bridge, known);
    return known;
  };

  const current = () => source.current();
  const run = {
    bridge: bridgeOf(current),
    index: () => indexOf(current),
    refs: new SnapshotRefs(),
    candidate,
    panel: () => {},
    signal,
    agreed: new AgreedSender(),
  };
  const pin = () => {
    let pinned: Promise<DrivenTab> | undefined;
    const tab = () => {
      pinned ??= current();
      return pinned;
    };
    const requirePageOfCall = async () => {
      await tab();
      if (source.isPageOfCall?.() === false) throw new Error('another page is shown now');
    };
    return {
      fill: { ...run, bridge: bridgeOf(tab), index: () => indexOf(tab), requirePageOfCall },
      privacy: privacyOf(tab),
    };
  };
  return {
    fill: Object.assign(run, { pin }),
    privacy: privacyOf(current),
    whenUnmasked: () => Promise.allSettled(captures),
  };
}

function piecesOf({ token, value }: HiddenAnswer): HiddenAnswer[] {
  return Array.from(value.matchAll(PIECE), ([piece]) => ({ token, value: piece }));
}
