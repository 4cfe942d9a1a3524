import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FillRun } from './fill-run.ts';
import { isOfSearchNode } from './nav-action.page.js';
import { findNavActions, findOrders, isBareOrder, isOfWritten, type NavAction } from './nav-action.ts';
import { endsForm, INVITE, LETTER, ORDER, SEARCH, SEND, saysBook, saysOrder, sendsAnywhere } from './nav-words.ts';
import {
  chooseKeyOfField,
  chooseSenderNode,
  chooseSendingKey,
  hasControlSaying,
  pressedFromNode,
  sendsEarly,
  showsLetter,
} from './sending-guard.page.js';

/** The user is asked before a form is sent. */
const SENDS_FORM = 'This would send the form. Call submit for that, once the user has asked for it.';

/** With or without Control and the like. The last one sends a mail on many sites. */
const PRESSING_KEY = /(?:Enter|Space| )$|^Alt\+s$/i;

const SENDING_KEY = /^(?:(?:Control|Meta)\+)?Enter$|^Alt\+s$/i;

/**
 * The controls that only `submit` may press: what buys or books, and once a form was scanned or a text is there, what sends
 * it. Its last step may be another page, where a button of any other name can be that of a search.
 */
export async function findGuarded(fill: FillRun): Promise<NavAction[]> {
  const forms = await fill.index();
  const isScanned = (await forms.isScanned()) || (await showsDraft(fill.bridge));
  const refused = await fill.agreed?.refusedOn(fill);
  if (refused === undefined && !isScanned && !(await forms.isSiteScanned())) {
    // Most pages sell nothing, and reading all of their controls would slow every click.
    const words = `${ORDER.source}|${INVITE.source}`;
    return (await fill.bridge.evaluate(hasControlSaying, words)) ? findOrders(fill) : [];
  }
  const actions = await findNavActions(fill);
  const others = actions.filter(({ label }) => !saysOrder(label)); // an order is no reason to let a review go out
  const isDefault = ({ place }: NavAction) => place.inForm === 'default';
  const isGuarded = (it: NavAction) => {
    if (sendsAnywhere(it.label) || isBareOrder(it.label, it.place) || it.label === refused) return true;
    const mayEnd = isScanned && endsForm(it.label) && it.place.inForm !== 'popup'; // unlike the choice of cookies
    if ((saysBook(it.label) || mayEnd) && isOfWritten(it)) return true;
    if (isScanned && it.place.nearnessToLetter > 0 && it.reason !== 'next') return true; // also "Close with comment"
    // Such buttons can be those of two forms: the one that was written in, and the page's largest.
    const isOfSameForm = ({ place }: NavAction) => place.fields.isWritten === it.place.fields.isWritten;
    const best = isDefault(it) ? others.find(isOfSameForm)! : others[0]!;
    const isSender = it === best || (isDefault(it) && isDefault(best)); // such as "Decline" beside "Accept"
    const isLastStep = best.reason === 'send' && best.place.fields.count === 0;
    return isSender && best.reason !== 'next' && (isScanned || best.isNamed || isLastStep);
  };
  return actions.filter(isGuarded);
}

/** Throws when one of the controls would be pressed. `submit` then presses that, or else the very one that was `clicked`. */
export async function leaveToSubmit(
  bridge: BrowserBridge,
  guarded: readonly number[],
  isPressed: (id: number) => unknown,
  clicked?: number,
): Promise<void> {
  const answers = await Promise.all(guarded.map(isPressed));
  const [sender, ...others] = guarded.filter((_, index) => answers[index]);
  if (sender === undefined) return;
  if (clicked === undefined && others.length > 0) {
    throw new Error(
      `${others.length + 1} controls with this text would send something. Take a snapshot and pass a ref.`,
    );
  }
  const chosen = clicked ?? sender;
  await bridge.callOnRef(chosen, chooseSenderNode, chosen);
  throw new Error(SENDS_FORM);
}

/** Throws when the key would press such a control from where the focus is. */
export async function leaveKeyToSubmit(fill: FillRun, key: string): Promise<void> {
  const { bridge } = fill;
  const isScanned = (await (await fill.index()).isScanned()) || (await showsDraft(bridge));
  if (PRESSING_KEY.test(key) && !(await bridge.evaluate(isOfSearchNode, SEARCH.source))) {
    await leavePressToSubmit(fill, key, isScanned);
    const maySend = isScanned && SENDING_KEY.test(key);
    if (maySend && (await bridge.evaluate(chooseSendingKey, { key, letter: LETTER.source })))
      throw new Error(SENDS_FORM);
  }
  if (isScanned && key.endsWith('Enter') && (await bridge.evaluate(sendsEarly))) throw new Error(SENDS_FORM);
}

async function leavePressToSubmit(fill: FillRun, key: string, isScanned: boolean): Promise<void> {
  const { bridge } = fill;
  const pressed: { backendId: number; mayMeanOther: boolean }[] = [];
  for (const { backendId, label } of await findGuarded(fill)) {
    const isOrder = saysOrder(label) || saysBook(label);
    const from = await bridge.callOnRef(backendId, pressedFromNode, { key, isScanned, isOrder });
    // What was written may be for something else than the order.
    if (from) pressed.push({ backendId, mayMeanOther: isOrder && from === 'field' });
  }
  if (pressed.length === 0) return;
  const sender = pressed.find(({ mayMeanOther }) => !mayMeanOther);
  if (sender) await bridge.callOnRef(sender.backendId, chooseSenderNode, sender.backendId);
  else await bridge.evaluate(chooseKeyOfField, key);
  throw new Error(SENDS_FORM);
}

/** A mail can have its text before anything was scanned, and go out by a mere click. */
async function showsDraft(bridge: BrowserBridge): Promise<boolean> {
  return Boolean((await bridge.evaluate(showsLetter)) && (await bridge.evaluate(hasControlSaying, SEND.source)));
}
