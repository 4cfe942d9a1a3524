import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { poll, SELECT_ALL } from '../form-adapters/widgets/index.ts';
import { createPrivateLogger } from '../private-log.ts';
import { hasText, isSameText, shorterNumbers, textFor, VALUE_FORMS } from './field-text.ts';
import {
  addToEditorNode,
  focusInputNode,
  isReadOnlyNode,
  isSeenNode,
  leaveInputNode,
  reactAwareFillNode,
  readInputValueNode,
  readKindNode,
} from './type.page.js';

export interface TypeParams {
  /** The label, by which the field is found where no `ref` is given. */
  field: string;
  value: string;
  ref?: number | undefined;
  /** Fills a read-only field too, if its form sends it as it stands: only a picker may lie over it. */
  fillsPickers?: boolean;
}

interface TypedText {
  actualValue: string;
  advice?: string;
}

/** Empty for a field that is gone. */
interface FieldKind {
  kind?: string;
  prompt?: string;
}

/** The field, and the value as it should hold it. */
interface Found {
  id: number;
  text: string;
  /** What its values look like, where the browser takes no others. */
  form: string | undefined;
  /** One of several in which a date or a time is typed. Such a part hears only keys, and counts them itself. */
  isPart: boolean;
}

export const TYPE_ROLES = ['textbox', 'searchbox', 'combobox', 'spinbutton'];
const ONE_PART = /^[\p{L}\p{N}]+$/u;
const MAX_ATTEMPTS = 2;
/** A page that has just loaded may still put back what it had. */
const SETTLE_MS = 250;
/** Some pages fade in what comes into view. */
const SEEN_LIMIT_MS = 1_000;
/** Keys that are typed without a look whether the run goes on. */
const KEYS_AT_ONCE = 40;

const KEPT_OTHERS = `The editor still holds its other text. To replace all of it, press ${SELECT_ALL} and Delete there and fill it again.`;
const REPLACED =
  'The new text took the place of the one that you had put there before, which is gone. If both were wanted, fill it again with both texts in one.';
const STALE = 'field rejected the requested value or id is stale; re-scan the form';

/** The page keeps no such text in the field. */
export class TextRefusedError extends Error {}

const log = createPrivateLogger('fill');

/**
 * Puts a text into a field, and gives what the page holds there then. The field stays marked until the plan takes that away.
 */
export async function typeInto(
  bridge: BrowserBridge,
  { field, value, ref, fillsPickers = false }: TypeParams,
  signal?: AbortSignal,
): Promise<TypedText> {
  log.debug(`type: field=${field} len=${value.length}`);
  const find = async () => {
    const id = ref ?? (await bridge.resolveByName(field, TYPE_ROLES));
    const { kind = '', prompt = '' } = ((await bridge.callOnRef(id, readKindNode)) ?? {}) as FieldKind;
    const text = textFor(kind, value, `${prompt} ${field}`);
    return { id, text, form: VALUE_FORMS[kind], isPart: kind === 'part' };
  };
  const set = (it: Found) => enter(bridge, it, it.isPart ? typeWithKeys : setText, signal);

  let found = await find();
  await requireSeen(bridge, found.id, field, signal);
  const isReadOnly = () => bridge.callOnRef(found.id, isReadOnlyNode, fillsPickers);
  if (await poll(isReadOnly, (it) => it !== true, { signal, limitMs: SETTLE_MS })) {
    const held = await readSettled(bridge, found.id, signal);
    if (isKept(held, found.text)) return { actualValue: held };
    throw new TextRefusedError(`${JSON.stringify(field)} takes no text: click it and choose there`);
  }
  if (found.isPart && !ONE_PART.test(found.text)) {
    // Its keys would go on to the other parts, and make up another date.
    throw new Error(`${JSON.stringify(field)} takes only its own part of a date or a time, such as 5`);
  }
  const added = await addToEditor(bridge, found, field, signal);
  if (added) return added;

  let kept = await set(found);
  if (!isKept(kept, found.text) && ref === undefined) {
    log.debug(`type: field=${field} did not persist on cached id, refreshing AX index`);
    await bridge.refreshAddressIndex();
    found = await find();
    kept = await set(found);
  }
  for (const national of shorterNumbers(found.text)) {
    if (isKept(kept, found.text) || !kept) break;
    found = { ...found, text: national }; // the page took the code of the country for a part of the number
    kept = await set(found);
  }
  if (!isKept(kept, found.text) && /[.,]\d\d$/.test(kept ?? '') && String(kept).replace(/\D/g, '') === found.text) {
    found = { ...found, text: `${found.text}.00` }; // the page took the last digits for cents
    kept = await set(found);
  }
  if (!isKept(kept, found.text) && found.form) {
    // Keys would go to the parts of a picker, and make up another date.
    throw new Error(`type(field=${JSON.stringify(field)}) did not persist — it takes a value such as ${found.form}`);
  }
  if (!isKept(kept, found.text)) {
    log.debug(`type: field=${field} programmatic fill did not persist; escalating to keystrokes`);
    kept = await enter(bridge, found, typeWithKeys, signal);
  }
  if (!isKept(kept, found.text)) {
    log.error(`type: field=${field} did not retain the requested value`);
    const reason = ref === undefined ? 'field did not retain the requested value after refresh+retry' : STALE;
    const call = `type(field=${JSON.stringify(field)})`;
    throw new TextRefusedError(`${call} did not persist — ${reason} — keystroke retry also failed`);
  }
  log.debug(`type ok: field=${field}`);
  return { actualValue: kept };
}

/** Fails for a field that the page hides from the user. */
export async function requireSeen(
  bridge: BrowserBridge,
  id: number,
  field: string,
  signal?: AbortSignal,
): Promise<void> {
  const isSeen = () => bridge.callOnRef(id, isSeenNode);
  if (await poll(isSeen, Boolean, { signal, limitMs: SEEN_LIMIT_MS })) return;
  throw new Error(`nobody can see ${JSON.stringify(field)} on the page, so it stays empty`);
}

function isKept(onPage: string | null, text: string): onPage is string {
  return onPage !== null && isSameText(onPage, text);
}

/** Null for a field that is to be filled as a whole. An editor keeps the text that others have put there. */
async function addToEditor(
  bridge: BrowserBridge,
  { id, text }: Found,
  field: string,
  signal?: AbortSignal,
): Promise<TypedText | null> {
  const put = (await bridge.callOnRef(id, addToEditorNode, { text })) as { isInPlace: boolean } | null;
  if (put === null) return null;
  let all = await readSettled(bridge, id, signal);
  if (all !== null && !hasText(all, text)) {
    await addWithKeys(bridge, id, text);
    all = await readSettled(bridge, id, signal);
  }
  if (isKept(all, text)) return { actualValue: all }; // all of it came from here, and was only edited
  if (all !== null && hasText(all, text)) {
    return { actualValue: all, advice: put.isInPlace ? `${KEPT_OTHERS} ${REPLACED}` : KEPT_OTHERS };
  }
  throw new Error(
    `type(field=${JSON.stringify(field)}) did not persist — the editor holds other text and took no more`,
  );
}

async function addWithKeys(bridge: BrowserBridge, id: number, text: string): Promise<void> {
  if (!(await bridge.callOnRef(id, focusInputNode))) return; // the keys would go elsewhere
  const addition = await bridge.callOnRef(id, addToEditorNode, { text, forKeys: true });
  if (typeof addition === 'string') await typeAndLeave(bridge, id, addition);
}

/** Tries again where the page does not keep the text, and gives what it holds in the end. */
async function enter(
  bridge: BrowserBridge,
  found: Found,
  put: (bridge: BrowserBridge, found: Found) => Promise<unknown>,
  signal?: AbortSignal,
): Promise<string | null> {
  let kept: string | null = null;
  for (let attempt = 0; attempt < MAX_ATTEMPTS && !isKept(kept, found.text); attempt++) {
    await put(bridge, found);
    kept = await readSettled(bridge, found.id, signal);
  }
  return kept;
}

async function readSettled(bridge: BrowserBridge, id: number, signal?: AbortSignal): Promise<string | null> {
  await sleep(SETTLE_MS, undefined, { signal });
  return ((await bridge.callOnRef(id, readInputValueNode)) as string | undefined) ?? null;
}

function setText(bridge: BrowserBridge, { id, text }: Found): Promise<unknown> {
  return bridge.callOnRef(id, reactAwareFillNode, text);
}

/** Some pages take nothing but keys. Enter, which can send a form, is never pressed: a line break comes as a text. */
async function typeWithKeys(bridge: BrowserBridge, { id, text, isPart }: Found): Promise<void> {
  if (!(await bridge.callOnRef(id, focusInputNode))) return; // the keys would go elsewhere
  if (!isPart) {
    // In a part of a date these could reach the others.
    await bridge.keyboardPress(SELECT_ALL);
    await bridge.keyboardPress('Backspace');
  }
  await typeAndLeave(bridge, id, text);
}

async function typeAndLeave(bridge: BrowserBridge, id: number, text: string): Promise<void> {
  const characters = [...text];
  while (characters.length > 0) await bridge.keyboardType(characters.splice(0, KEYS_AT_ONCE).join(''));
  await bridge.callOnRef(id, leaveInputNode);
}
