import type { BrowserBridge, PageElement } from '../browser-bridge.port.ts';
import { extractQuotedLabel, isUtilityButton, parseElements } from '../snapshot-text/snapshot-lines.ts';
import { type FillRun, scrubText } from './fill-run.ts';
import {
  fieldsOfButtonNode,
  isOfSearchNode,
  isOnlySenderNode,
  nearnessToLetterNode,
  placeInFormNode,
  readTextNode,
  scriptedSenderNode,
  showsLooseAnswer,
} from './nav-action.page.js';
import {
  endsForm,
  INVITE,
  isBarePost,
  isSending,
  LETTER,
  leavesForm,
  reasonIn,
  SEARCH,
  saysApplication,
  saysBook,
  saysOrder,
  saysPost,
  saysSubmit,
  sendsAnywhere,
  sendsLater,
  standsAside,
  WAY_OUT,
} from './nav-words.ts';
import { ResultScrubber } from './privacy/result-scrubber.ts';
import type { HiddenEntry } from './profile/candidate-profile.ts';
import { takeChosenSender } from './sending-guard.page.js';

/** Why a control leads on from a form. What comes first counts more. */
const REASONS = [
  'submit', // by its name, it sends a form
  'end', // such as "Sign up", below what was written
  'next', // by its name, which may also be that of a calendar
  'send', // by its name, it sends a message
  'default', // the browser sends the form by it
  'last', // nothing else seems to send the form
] as const;
type Reason = (typeof REASONS)[number];

/** A control that sends a form or a letter, or leads to the next step. */
export interface NavAction {
  backendId: number;
  label: string;
  reason: Reason;
  /** Whether its name says that it sends a form. An "Apply" may only lead to one, unless the page shows the answers. */
  isNamed: boolean;
  place: Place;
}

/** Where a control stands. */
interface Place {
  /** `placeInFormNode` tells what they are. */
  inForm: 'default' | 'helper' | 'last' | 'popup' | null;
  /** Those of its own form, or else of one before it. `isGone`: what was written last has left the page. */
  fields: { count: number; isOwn: boolean; isWritten: boolean; isGone: boolean };
  /** 0 where it sends no letter that was written. */
  nearnessToLetter: number;
}

/** What may lead on from a form, by its name. */
interface Control {
  label: string;
  isButton: boolean;
  ref: number;
}

/** A search or a newsletter has no more. Beside the last step of an application, such a form is not what is sent. */
const MINOR_FORM_FIELDS = 3;

/** A link or a text with more of them tells about sending. */
const MAX_SENDER_WORDS = 3;

/** And not only a country code. */
const WHOLE_NUMBER = /\d(?:\D*\d){6}/;

/**
 * What `submit` presses: what a tool was just kept from pressing, such as "Decline" beside "Accept" or the Enter of a chat, or
 * else the best control of the page. It is "unclear" where the user may have agreed to something else than the order that the
 * page can place. `isKept`: the former can be found once more.
 */
export async function findNavAction(
  fill: FillRun,
  { isKept } = { isKept: false },
): Promise<{ type: 'submit' | 'next'; backendId: number } | { key: string } | 'unclear' | null> {
  const chosen = await fill.bridge.evaluate(takeChosenSender, isKept);
  if (typeof chosen === 'number') return { type: 'submit', backendId: chosen };
  if (typeof chosen === 'string') return { key: chosen };
  const actions = await findNavActions(fill);
  const [best] = actions;
  if (!best) return null;
  if (best.reason === 'last' && standsAside(best.label)) return null; // "Upload" can stand before "Save"
  const isOther = best.reason === 'default' && !isOfWritten(best);
  if (isOther && (await fill.bridge.evaluate(showsLooseAnswer))) return null; // such as a newsletter below it
  const isOfOtherForm = (it: NavAction) => it !== best && it.place.fields.isOwn && it.place.fields.count > 0;
  const isGuess = isOther && actions.some(isOfOtherForm);
  const mayOrder = (best.reason === 'last' || isGuess) && saysBook(best.label);
  const orders = mayOrder ? [best] : actions.filter(({ label }) => saysOrder(label));
  const [order] = orders;
  if (!order || (isOfWritten(best) && !orders.some(isOfWritten))) {
    return { type: best.reason === 'next' ? 'next' : 'submit', backendId: best.backendId };
  }
  const isMinor = ({ label, place: { fields } }: NavAction) => !saysOrder(label) && fields.isOwn && fields.count === 1;
  const isAlone = actions.every((it) => it === order || isMinor(it));
  const isMeant =
    isAlone &&
    (await fill.bridge.callOnRef(order.backendId, isOnlySenderNode, { wayOut: WAY_OUT.source, letter: LETTER.source }));
  return isMeant ? { type: 'submit', backendId: order.backendId } : 'unclear';
}

export function isOfWritten({ place: { fields, nearnessToLetter } }: NavAction): boolean {
  return fields.isWritten || nearnessToLetter > 0;
}

/**
 * The best comes first: what sends the form that was written in, or else the page's largest. A page can have an "Apply"
 * above its form that only leads there, and a search with a button of its own.
 */
export async function findNavActions(fill: FillRun): Promise<NavAction[]> {
  const isSummary = await showsAnswers(fill);
  const controls = await readControls(fill.bridge);
  const judged = await Promise.all(controls.map((control) => judge(fill.bridge, control, isSummary)));
  return rank(judged.filter((it) => it !== null));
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

/** Those that buy, book or invite, also on a page where no form was scanned. */
export async function findOrders({ bridge }: FillRun): Promise<NavAction[]> {
  const orders = (await readControls(bridge)).filter(({ label }) => saysOrder(label) || INVITE.test(label));
  const judged = await Promise.all(orders.map((control) => judge(bridge, control, false)));
  return judged.filter((it) => it !== null);
}

async function readControls(bridge: BrowserBridge): Promise<Control[]> {
  const elements = parseElements(await bridge.snapshot(true), ['button ', 'link ', 'statictext ']);
  return elements.flatMap(({ line, normalized, refId }) => {
    const label = extractQuotedLabel(line);
    if (!label || leavesForm(label)) return [];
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
async function judge(bridge: BrowserBridge, control: Control, isSummary: boolean): Promise<NavAction | null> {
  const { label, isButton, ref } = control;
  const element = await bridge.resolveSnapshotRef(ref);
  const mayBeLink = !isButton || saysOrder(label); // many links to the checkout are made to look like buttons
  const backendId = mayBeLink ? await findScriptedSender(bridge, element) : element.backendNodeId;
  if (backendId === null || (await bridge.callOnRef(backendId, isOfSearchNode, SEARCH.source))) return null;
  const place = await findPlace(bridge, backendId, label);
  const reason = reasonOf(control, place, isSummary);
  if (!reason) return null;
  const isNamed = isSummary ? ['submit', 'send'].includes(reason) : reason === 'submit' && saysSubmit(label);
  return { backendId, label, reason, isNamed, place };
}

/** What runs a script when a link or a text is clicked, if that is no button. */
async function findScriptedSender(bridge: BrowserBridge, { objectId }: PageElement): Promise<number | null> {
  const call = { objectId, functionDeclaration: String(scriptedSenderNode) };
  const { result } = await bridge.cdpSend('Runtime.callFunctionOn', call);
  if (result.subtype !== 'node') return null;
  const { node } = await bridge.cdpSend('DOM.describeNode', { objectId: result.objectId });
  return node.backendNodeId;
}

async function findPlace(bridge: BrowserBridge, backendId: number, label: string): Promise<Place> {
  const maySendLetter = isSending(label) || saysPost(label);
  const notSending = { wayOut: WAY_OUT.source, search: SEARCH.source };
  return {
    inForm: (await bridge.callOnRef(backendId, placeInFormNode, notSending)) as Place['inForm'],
    fields: (await bridge.callOnRef(backendId, fieldsOfButtonNode)) as Place['fields'],
    nearnessToLetter: maySendLetter ? Number(await bridge.callOnRef(backendId, nearnessToLetterNode)) : 0,
  };
}

/** The last step may only show the answers, in a form without any field or where a script has taken the fields away. */
export function isBareOrder(label: string, { fields }: Place): boolean {
  const reason = reasonIn(label);
  if (reason && !(reason === 'send' && saysBook(label))) return false; // "Send money"
  return fields.isOwn
    ? fields.count === 0 && (saysBook(label) || endsForm(label))
    : fields.count < 2 && (saysBook(label) || (fields.isGone && endsForm(label)));
}

/** Null where it seems to serve something else than sending. */
function reasonOf({ label, isButton }: Control, place: Place, isSummary: boolean): Reason | null {
  const { inForm, fields, nearnessToLetter } = place;
  if (inForm === 'helper' && !isSending(label) && !saysOrder(label)) return null; // such as the "Apply" of a discount code
  if (isButton && isBareOrder(label, place)) return 'last';
  const isLast =
    inForm === 'last' || (inForm !== 'popup' && (endsForm(label) || saysBook(label) || nearnessToLetter > 0));
  const reason = reasonIn(label) ?? (inForm === 'default' ? 'default' : isLast ? 'last' : null);
  // Links and texts around a form may send something else, such as feedback.
  const isSure = isButton || fields.isOwn || isSummary || sendsAnywhere(label);
  if (!reason || (isSure && reason !== 'last')) return reason;
  if (fields.count < 2 && nearnessToLetter === 0) return null; // it may clear a search
  return fields.isWritten && endsForm(label) && !standsAside(label) ? 'end' : 'last';
}

function rank(actions: readonly NavAction[]): NavAction[] {
  // Its button stands in no form with fields.
  const isLastStep = actions.some(({ isNamed, reason, place: { fields } }) => {
    return (isNamed || (reason === 'next' && fields.isWritten)) && !(fields.isOwn && fields.count > 0);
  });
  const isMinor = ({ reason, place: { fields } }: NavAction) =>
    ['default', 'last'].includes(reason) && fields.count <= MINOR_FORM_FIELDS && !fields.isWritten;
  return actions.filter((it) => !(isLastStep && isMinor(it))).toSorted((a, b) => compare(weightsOf(b), weightsOf(a)));
}

/** What comes first counts more. */
function weightsOf({ label, reason, place: { fields, nearnessToLetter } }: NavAction): number[] {
  return [
    sendsLater(label) ? -1 : Math.ceil(nearnessToLetter), // "Send" goes before that
    nearnessToLetter > 0 && isBarePost(label), // and "Post" before "Everyone can reply"
    nearnessToLetter,
    fields.isWritten,
    Math.max(fields.count, isSending(label) ? 1 : 0), // the last step may only show the answers
    saysApplication(label) && (fields.isOwn || fields.count <= MINOR_FORM_FIELDS), // or it links to instructions
    reason !== 'last',
    fields.isOwn,
    -REASONS.indexOf(reason),
    isBarePost(label), // "Comment" before "Close with comment"
  ].map(Number);
}

/** By the first place in which they differ. */
function compare(a: readonly number[], b: readonly number[]): number {
  return a.map((it, at) => it - b[at]!).find((difference) => difference !== 0) ?? 0;
}
