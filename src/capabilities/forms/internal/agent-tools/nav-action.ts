import type { BrowserBridge, PageElement } from '../browser-bridge.port.ts';
import { extractQuotedLabel, isUtilityButton, parseElements } from '../snapshot-text/snapshot-lines.ts';
import { type FillRun, scrubText } from './fill-run.ts';
import {
  fieldsOfButtonNode,
  isOfSearchNode,
  nearnessToLetterNode,
  placeInFormNode,
  readTextNode,
  scriptedSenderNode,
  takeChosenSender,
} from './nav-action.page.js';
import {
  endsForm,
  isPause,
  isSending,
  reasonIn,
  SEARCH,
  SIGN_OUT,
  saysApplication,
  saysPost,
  saysSubmit,
  sendsLater,
  WAY_OUT,
} from './nav-words.ts';
import { ResultScrubber } from './privacy/result-scrubber.ts';
import type { HiddenEntry } from './profile/candidate-profile.ts';

/** The control that leads on from a form. */
interface NavAction {
  type: 'submit' | 'next';
  /** Whether its name says that it sends a form. An "Apply" may only lead to one, unless the page shows the answers. */
  isNamed: boolean;
  /** Whether it sends something wherever it stands: an application, or a mail at another time. */
  sendsAnyway: boolean;
  /** Whether the browser sends by it the page's largest form, or the one that was written in. */
  isDefault: boolean;
  /** Whether it stands for the form that was written in. */
  isWritten: boolean;
  backendId: number;
}

/** And not only a country code. */
const WHOLE_NUMBER = /\d(?:\D*\d){6}/;

/** What makes a button lead on from a form. What comes first counts more. */
const REASONS = ['submit', 'next', 'send', 'default', 'last'] as const;

/** A search or a newsletter has no more. Beside the last step of an application, such a form is not what is sent. */
const MINOR_FORM_FIELDS = 3;

/** A link or a text with more of them tells about sending. */
const MAX_SENDER_WORDS = 3;

/** Names of buttons that send nothing, though the browser would send their form. */
const NOT_SENDING = { wayOut: WAY_OUT.source, search: SEARCH.source };

/** What may lead on from a form, by its name. */
interface Control {
  label: string;
  isButton: boolean;
  ref: number;
}

interface Candidate {
  action: NavAction;
  label: string;
  reason: (typeof REASONS)[number];
  /** Those of its own form, or else of one before it. */
  fields: { count: number; isOwn: boolean; isWritten: boolean };
  nearnessToLetter: number;
}

/**
 * What a tool was just kept from pressing, such as "Decline" beside "Accept". Otherwise the control that sends the form
 * that was written in, or the page's largest, or else the one that leads on in it. A page can have an "Apply" above its
 * form that only leads there, and a search with a button of its own.
 */
export async function findNavAction(fill: FillRun): Promise<Pick<NavAction, 'type' | 'backendId'> | null> {
  const chosen = await fill.bridge.evaluate(takeChosenSender);
  if (typeof chosen === 'number') return { type: 'submit', backendId: chosen };
  const [best = null] = await findNavActions(fill);
  return best;
}

/** The best comes first. */
async function findNavActions(fill: FillRun): Promise<NavAction[]> {
  const isSummary = await showsAnswers(fill);
  const controls = await readControls(fill.bridge);
  const judged = await Promise.all(controls.map((control) => judge(fill.bridge, control, isSummary)));
  return rank(judged.filter((it) => it !== null));
}

async function readControls(bridge: BrowserBridge): Promise<Control[]> {
  const elements = parseElements(await bridge.snapshot(true), ['button ', 'link ', 'statictext ']);
  return elements.flatMap(({ line, normalized, refId }) => {
    const label = extractQuotedLabel(line);
    if (!label || SIGN_OUT.test(label) || isPause(label)) return [];
    const isButton = /^button\b/i.test(normalized);
    const isMeant = isButton ? !isUtilityButton(line) || reasonIn(label) === 'submit' : mayBeSender(label);
    return isMeant ? [{ label, isButton, ref: Number(refId.slice('@e'.length)) }] : [];
  });
}

/** Of a link or a text. */
function mayBeSender(label: string): boolean {
  const isShort = label.trim().split(/\s+/).length <= MAX_SENDER_WORDS && !label.trimEnd().endsWith('?');
  return saysApplication(label) || (isShort && ['submit', 'send'].includes(reasonIn(label) ?? ''));
}

/** Null for a control that does not lead on. */
async function judge(
  bridge: BrowserBridge,
  { label, isButton, ref }: Control,
  isSummary: boolean,
): Promise<Candidate | null> {
  const element = await bridge.resolveSnapshotRef(ref);
  const backendId = isButton ? element.backendNodeId : await findScriptedSender(bridge, element);
  if (backendId === null) return null;
  const place = await bridge.callOnRef(backendId, placeInFormNode, NOT_SENDING);
  const maySendLetter = isSending(label) || saysPost(label);
  const nearness = maySendLetter ? Number(await bridge.callOnRef(backendId, nearnessToLetterNode)) : 0;
  const isLast = place === 'last' || (place !== 'aside' && (endsForm(label) || nearness > 0));
  const likely = reasonIn(label) ?? (place === 'default' ? place : isLast ? 'last' : null);
  if (!likely || (place === 'beside' && !isSending(label))) return null;
  if (await bridge.callOnRef(backendId, isOfSearchNode, SEARCH.source)) return null;
  const fields = (await bridge.callOnRef(backendId, fieldsOfButtonNode)) as Candidate['fields'];
  // Links and texts around a form may send something else, such as feedback.
  const sendsAnyway = saysApplication(label) || sendsLater(label);
  const isSure = isButton || fields.isOwn || isSummary || sendsAnyway;
  const reason = isSure ? likely : 'last';
  if (reason === 'last' && fields.count < 2 && nearness === 0) return null; // it may clear a search
  const nearnessToLetter = sendsLater(label) ? -1 : nearness; // "Send" goes before that
  const isNamed = (isSure && saysSubmit(label)) || (isSummary && ['submit', 'send'].includes(reason));
  const type = reason === 'next' ? 'next' : 'submit';
  const action: NavAction = {
    type,
    isNamed,
    sendsAnyway,
    isDefault: place === 'default',
    isWritten: fields.isWritten,
    backendId,
  };
  return { action, label, reason, fields, nearnessToLetter };
}

function rank(candidates: readonly Candidate[]): NavAction[] {
  const isLastStep = candidates.some(({ action, fields }) => action.isNamed && !(fields.isOwn && fields.count > 0));
  const isMinor = ({ reason, fields }: Candidate) =>
    ['default', 'last'].includes(reason) && fields.count <= MINOR_FORM_FIELDS && !fields.isWritten;
  return candidates
    .filter((it) => !(isLastStep && isMinor(it)))
    .toSorted((a, b) => compare(weightsOf(b), weightsOf(a)))
    .map(({ action }) => action);
}

/** What comes first counts more. */
function weightsOf({ label, reason, fields, nearnessToLetter }: Candidate): number[] {
  // The last step may only show the answers.
  const count = Math.max(fields.count, isSending(label) ? 1 : 0);
  // A link to instructions can have this name, too.
  const isCertain = saysApplication(label) && (fields.isOwn || fields.count <= MINOR_FORM_FIELDS);
  const isEnd = reason === 'last' && fields.isWritten && endsForm(label);
  const isClear = reason !== 'last' || isEnd;
  const order = isEnd ? 0.5 : REASONS.indexOf(reason); // a "Next" may be that of a calendar
  return [nearnessToLetter, fields.isWritten, count, isCertain, isClear, fields.isOwn, -order].map(Number);
}

/** By the first place in which they differ. */
function compare(a: readonly number[], b: readonly number[]): number {
  return a.map((it, at) => it - b[at]!).find((difference) => difference !== 0) ?? 0;
}

/**
 * Whether the page has the user's phone number in its text, as a summary before the last step does. Names and mail addresses
 * tell nothing: many sites show them on every page.
 */
async function showsAnswers({ bridge, candidate }: FillRun): Promise<boolean> {
  const isNumber = ({ attribute, value }: HiddenEntry) => /phone/i.test(attribute) && WHOLE_NUMBER.test(value);
  const numbers = new ResultScrubber(candidate.hiddenEntries().filter(isNumber));
  const text = String(await bridge.evaluateIsolated(readTextNode));
  return scrubText(numbers, text) !== text;
}

/** What runs a script when a link or a text is clicked, if that is no button. */
async function findScriptedSender(bridge: BrowserBridge, { objectId }: PageElement): Promise<number | null> {
  const call = { objectId, functionDeclaration: String(scriptedSenderNode) };
  const { result } = await bridge.cdpSend('Runtime.callFunctionOn', call);
  if (result.subtype !== 'node') return null;
  const { node } = await bridge.cdpSend('DOM.describeNode', { objectId: result.objectId });
  return node.backendNodeId;
}

/**
 * The controls that only `submit` may press: once a form was scanned, the user is asked before it is sent. Its last step may
 * be another page, where a button of any other name can be that of a search.
 */
export async function findGuarded(fill: FillRun): Promise<number[]> {
  const forms = await fill.index();
  const isScanned = await forms.isScanned();
  if (!isScanned && !(await forms.isSiteScanned())) return [];
  const actions = await findNavActions(fill);
  const isGuarded = (it: NavAction) => {
    const best = it.isDefault ? actions.find(({ isWritten }) => isWritten === it.isWritten)! : actions[0]!;
    const isSender = it === best || (it.isDefault && best.isDefault);
    return it.sendsAnyway || (isSender && best.type === 'submit' && (isScanned || best.isNamed));
  };
  return actions.filter(isGuarded).map(({ backendId }) => backendId);
}
