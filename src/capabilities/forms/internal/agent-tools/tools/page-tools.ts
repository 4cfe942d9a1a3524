import Type, { type Static } from 'typebox';
import { type ToolResult, toolText } from '../../../../../platform/tool-base/index.ts';
import { errorMessage } from '../../../../../shared/error-message.ts';
import { normalizeName } from '../../../../../shared/normalize-name.ts';
import { nameOf, roleOf } from '../../../../../shared/web/ax-tree.ts';
import { isWebUrlAllowed } from '../../../../../shared/web/web-url.ts';
import { anyWord } from '../../any-word.ts';
import { type BrowserBridge, isClickRefused } from '../../browser-bridge.port.ts';
import { returnToFilledField } from '../../fill-tools/type.page.js';
import { createPrivateLogger } from '../../private-log.ts';
import type { FillRun } from '../fill-run.ts';
import { isOfWritten, type NavAction } from '../nav-action.ts';
import { saysBook, saysOrder } from '../nav-words.ts';
import { endsLetterNode, showsTextNode } from '../sending-guard.page.js';
import { findGuarded, leaveKeyToSubmit, leaveToSubmit } from '../sending-guard.ts';
import { NoParams, PAGE_PICTURE, PageTool, refusePdf, withDialogs } from './page-tool.ts';
import { focusScrolledPart } from './scrolling.page.js';

const CLICK_ROLES = ['button', 'link', 'menuitem'];
const SCROLL_ROLES = ['textbox', 'searchbox', 'combobox', 'listbox', 'checkbox', 'radio', 'spinbutton'];
const OTHER_ROLES = ['slider', 'switch', 'menuitemcheckbox', 'menuitemradio', 'option', 'tab', 'treeitem'];
const CONTROL_ROLES = [...CLICK_ROLES, ...SCROLL_ROLES, ...OTHER_ROLES];
/** Options go by what is visible, as those of closed dropdowns have names too. */
const NAMED_ROLES = CONTROL_ROLES.filter((role) => !CLICK_ROLES.includes(role) && role !== 'option');

const FIELD_ADDRESSING =
  'Snapshot refs such as e102 address page actions only. For fill_field, fill_fields, choose and get_options, use the exact id from scan_form.fields (for example f0:163). Do not substitute a snapshot ref for a scan_form id.';

const log = createPrivateLogger('fill-tools');

const SnapshotParams = Type.Object({
  interactive_only: Type.Optional(
    Type.Boolean({ description: 'True, the default: only controls. False: also headings, texts and structure.' }),
  ),
});

export class SnapshotTool extends PageTool<typeof SnapshotParams> {
  readonly name = 'snapshot';
  readonly label = 'Inspect page';
  readonly description =
    "Read the page's accessibility tree as text: roles, labels and structure. It holds what the page shows, with placeholders in the place of profile values.";
  readonly parameters = SnapshotParams;

  protected async act({ interactive_only = true }: Static<typeof SnapshotParams>, { bridge, refs }: FillRun) {
    await refusePdf(bridge);
    const snapshot = await refs.snapshot(bridge, interactive_only);
    return toolText({ url: await bridge.url(), snapshot, field_addressing: FIELD_ADDRESSING });
  }
}

export class DetectFormFrameTool extends PageTool<typeof NoParams> {
  readonly name = 'detect_form_frame';
  readonly label = 'Detect form frame';
  readonly description =
    'Find out whether the form lies in a frame of another site, and if so open that frame as the page itself, so that its fields can be reached. Call this first when no fields are found on a page that shows a form. The kinds: "no-iframe-form", no frame holds a better form and nothing changed; "promoted", the form is the page now; "promoted-empty", the frame was opened but shows no form there.';
  readonly parameters = NoParams;

  protected act(_params: unknown, fill: FillRun) {
    return attempt('detect_form_frame', async () => {
      return (await fill.bridge.promoteFormFrameToTopLevel?.()) ?? { kind: 'no-iframe-form' };
    });
  }
}

const ClickParams = Type.Object({
  target: Type.String({
    pattern: '\\S', // every button holds ""
    description: 'Its visible text or accessible name. With a ref, its role if it has neither.',
  }),
  ref: Type.Optional(
    Type.String({
      pattern: '^e\\d+$',
      description: 'For one of several with the same name or text: its ref in your last snapshot, such as e34.',
    }),
  ),
});

export class ClickTool extends PageTool<typeof ClickParams> {
  readonly name = 'click';
  readonly label = 'Click page control';
  readonly description =
    'Click a button, a link or anything else by its visible text or accessible name, also an option that an open dropdown shows. Use it to open custom dropdowns, dismiss what covers the page, reveal hidden fields and operate controls that no other tool can.';
  readonly parameters = ClickParams;

  protected act({ target, ref }: Static<typeof ClickParams>, fill: FillRun) {
    return attempt(`click: ${target}`, async () => {
      const senders = await findGuarded(fill);
      const guarded = senders.map(({ backendId }) => backendId);
      return withDialogs(fill.bridge, () =>
        ref ? clickRef(fill, ref, target, senders) : clickAnything(fill.bridge, target, guarded),
      );
    });
  }
}

async function clickRef(fill: FillRun, ref: string, target: string, senders: readonly NavAction[]): Promise<void> {
  const control = await findByRef(fill, ref, target);
  await leaveRefToSubmit(fill, control, senders);
  if (!(await clickControl(fill.bridge, control.id))) {
    throw new Error(`The page keeps ${ref} off, or does not let it change.`);
  }
}

interface RefControl {
  id: number;
  name: string;
  isText: boolean;
}

async function findByRef({ bridge, refs }: FillRun, ref: string, target: string): Promise<RefControl> {
  const id = await refs.find(bridge, ref);
  const control = id !== null && (await readControl(bridge, id).catch(orFinal));
  // A click on a group, or on a text among others, could press any button there.
  const isText = control && control.role === 'StaticText' && (await bridge.callOnRef(id, isAloneNode)) === true;
  if (!control || !(isText || CONTROL_ROLES.includes(control.role))) {
    throw new Error(`No control has the ref ${ref} now. Take a new snapshot.`);
  }
  const { role, name } = control;
  // The user has read the name, where the click needed a yes.
  if (normalizeName(name || role) === normalizeName(target)) return { id, name, isText };
  throw new Error(
    name
      ? `${ref} is ${JSON.stringify(name)}. Take a new snapshot.`
      : `${ref} has no name. Pass its role as the target: ${JSON.stringify(role)}.`,
  );
}

async function leaveRefToSubmit(
  { bridge, index }: FillRun,
  { id, name, isText }: RefControl,
  senders: readonly NavAction[],
): Promise<void> {
  // Such a button is not among the senders, which go by their names.
  const isSenderOf = async (test: typeof isSenderNode) => (await bridge.callOnRef(id, test)) === true;
  // Beside a named sender of the letter, the last icon is another tool. An order or another form says nothing about it.
  const hasNamedSender = senders.some((it) => !saysOrder(it.label) && !saysBook(it.label) && isOfWritten(it));
  const isUnnamedSender =
    !name && ((await isSenderOf(isSenderNode)) || (!hasNamedSender && (await isSenderOf(endsLetterNode))));
  if (isUnnamedSender && (await (await index()).isScanned())) await leaveToSubmit(bridge, [id], () => true);
  // By name, as a long form may have its button twice.
  const isSender = async (it: number) =>
    (await readControl(bridge, it)).name === name || (isText && (await isWithin(bridge, it, id)));
  const guarded = senders.map(({ backendId }) => backendId);
  await leaveToSubmit(bridge, guarded, isSender, id);
}

async function isWithin(bridge: BrowserBridge, outer: number, inner: number): Promise<boolean> {
  const { node } = await bridge.cdpSend('DOM.describeNode', { backendNodeId: outer, depth: -1 });
  const holds = (it: DomNode): boolean => it.backendNodeId === inner || (it.children ?? []).some(holds);
  return holds(node as DomNode);
}

interface DomNode {
  backendNodeId: number;
  children?: DomNode[];
}

async function readControl(bridge: BrowserBridge, backendNodeId: number): Promise<{ role: string; name: string }> {
  const { nodes } = await bridge.cdpSend('Accessibility.getPartialAXTree', { backendNodeId, fetchRelatives: false });
  return { role: roleOf(nodes[0]), name: nameOf(nodes[0]) };
}

async function clickAnything(bridge: BrowserBridge, target: string, guarded: readonly number[]): Promise<void> {
  await bridge.refreshAddressIndex(); // the control may have just appeared
  const buttons = await findNamed(bridge, target, CLICK_ROLES);
  if (buttons.length > 0) {
    const only = await findOnlyOne(bridge, target, buttons);
    await leaveToSubmit(bridge, guarded, (it) => buttons.includes(it), only);
    return clickOne(bridge, target, only);
  }

  const text = target.trim().toLowerCase();
  const options = (await bridge.listVisibleComboboxOptions()).filter((it) => it.toLowerCase() === text);
  const others = await findNamed(bridge, target, NAMED_ROLES);
  // An open dropdown lies over the rest. Several options with one text are the rows of radio buttons.
  const isOption = options.length === 1 || (options.length > 1 && others.length < 2);
  if (others.length > 0 && !isOption) return clickOnlyOne(bridge, target, others);

  const words = anyWord(RegExp.escape(text)).source;
  await leaveToSubmit(bridge, guarded, (it) => bridge.callOnRef(it, showsTextNode, words));
  if (isOption && (await bridge.clickComboboxOptionByText(target).catch(orFinal))) return;
  try {
    await bridge.clickByText(target);
  } catch (error) {
    orFinal(error);
    if (await bridge.clickComboboxOptionByText(target).catch(orFinal)) return;
    // Its text may be in several parts.
    const named = await findNamed(bridge, target, ['option']);
    const isSeen = await Promise.all(named.map((id) => bridge.callOnRef(id, isSeenNode)));
    const seen = named.filter((_, index) => isSeen[index]);
    if (seen.length > 0) return clickOnlyOne(bridge, target, seen);
    throw new Error(`${errorMessage(error)}; no visible dropdown option matched either`, { cause: error });
  }
}

/** The controls with this very name. */
async function findNamed(bridge: BrowserBridge, target: string, roles: readonly string[]): Promise<number[]> {
  const ids = await bridge.resolveByNameAll(target, roles);
  if (ids[0] === undefined) return [];
  // Where no control has the name, these are all those of a group that has it.
  const { name } = await readControl(bridge, ids[0]);
  return normalizeName(name) === normalizeName(target) ? ids : [];
}

/** Of several with the same name, the one that also shows it. */
async function clickOnlyOne(bridge: BrowserBridge, target: string, ids: number[]): Promise<void> {
  await clickOne(bridge, target, await findOnlyOne(bridge, target, ids));
}

async function findOnlyOne(bridge: BrowserBridge, target: string, ids: number[]): Promise<number> {
  const text = target.trim().toLowerCase();
  const isShown = await Promise.all(ids.map((id) => ids.length === 1 || bridge.callOnRef(id, isButtonOfText, text)));
  const [id, ...others] = ids.filter((_, index) => isShown[index]);
  if (id === undefined || others.length > 0) {
    throw new Error(`${ids.length} controls are named ${JSON.stringify(target)}. Take a snapshot and pass a ref.`);
  }
  return id;
}

async function clickOne(bridge: BrowserBridge, target: string, id: number): Promise<void> {
  if (!(await clickControl(bridge, id)))
    throw new Error(`The page keeps ${JSON.stringify(target)} off, or does not let it change.`);
}

/** Not so for a link around a button with the same text. It runs in the page. */
function isButtonOfText(this: PageNode, text: string): boolean {
  const shows = (it: PageNode) => it.textContent.trim().toLowerCase() === text;
  return shows(this) && ![...this.querySelectorAll('a, button')].some(shows);
}

/** Whether what is around the text shows nothing else. It runs in the page. */
function isAloneNode(this: PageNode & { parentElement: PageNode | null }): boolean {
  return this.parentElement?.textContent.trim() === this.textContent.trim();
}

/** Whether the browser sends a form on its click. It runs in the page. */
function isSenderNode(this: { type?: string; form?: object | null }): boolean {
  return this.type === 'submit' && Boolean(this.form);
}

/** Not so for an option of a closed dropdown. It runs in the page. */
function isSeenNode(this: PageNode): boolean {
  return this.checkVisibility({ visibilityProperty: true });
}

interface PageNode {
  checkVisibility(options: object): boolean;
  textContent: string;
  querySelectorAll(selector: string): Iterable<PageNode>;
}

/** No match, unless nothing else may be tried: the page is gone, or the click would reach something else. */
function orFinal(error: unknown): false {
  if (isGone(error) || isClickRefused(error)) throw error;
  return false;
}

/** False when it is a box that stays as it was. */
async function clickControl(bridge: BrowserBridge, id: number): Promise<boolean> {
  const wanted = await bridge.callOnRef(id, stateAfterClick);
  // What the user sees of these inputs may lie elsewhere, and a click there would choose the next star.
  if (typeof wanted === 'boolean') return (await bridge.checkByBackendId(id, wanted)) !== 'failed';
  if (await bridge.callOnRef(id, isDisabledNode)) return false;
  await bridge.click(id);
  return true;
}

/** It runs in the page, and the receiver may be a text. */
function isDisabledNode(this: { matches?(selector: string): boolean }): boolean {
  return this.matches?.(':disabled') === true;
}

/** Of a checkbox or a radio button. It runs in the page. */
function stateAfterClick(this: { localName: string; type: string; checked: boolean }): boolean | null {
  if (this.localName !== 'input' || !/^(checkbox|radio)$/.test(this.type)) return null;
  return this.type === 'radio' || !this.checked;
}

const SCROLLING_KEY = /^(?:End|Home|PageDown|PageUp)$/;

const PressKeyParams = Type.Object({ key: Type.String({ description: 'Such as Tab, Enter, Escape or ArrowDown.' }) });

export class PressKeyTool extends PageTool<typeof PressKeyParams> {
  readonly name = 'press_key';
  readonly label = 'Press key';
  readonly description = 'Press one key, to move on from a control or to commit what it holds.';
  readonly parameters = PressKeyParams;

  protected act({ key }: Static<typeof PressKeyParams>, fill: FillRun) {
    return attempt(`press_key: ${key}`, async () => {
      await fill.bridge.evaluate(returnToFilledField);
      if (SCROLLING_KEY.test(key)) await fill.bridge.evaluate(focusScrolledPart);
      await leaveKeyToSubmit(fill, key);
      return withDialogs(fill.bridge, () => fill.bridge.keyboardPress(key));
    });
  }
}

const ScrollToParams = Type.Object({
  id: Type.Optional(Type.String({ description: "The field's id from a scan of the form, or its label." })),
  field: Type.Optional(Type.String({ description: "The field's label." })),
});

export class ScrollToTool extends PageTool<typeof ScrollToParams> {
  readonly name = 'scroll_to';
  readonly label = 'Scroll to field';
  readonly description = 'Scroll a field or control to the centre of the viewport, to see it before working with it.';
  readonly parameters = ScrollToParams;

  protected act({ id, field }: Static<typeof ScrollToParams>, fill: FillRun) {
    const name = id || field || '';
    return attempt(`scroll_to: ${name}`, async () => {
      const index = await fill.index();
      await index.check();
      const { label = name, backendId, optionTargets } = index.target(name) ?? {};
      const [id = await fill.bridge.resolveByName(label, SCROLL_ROLES)] = [
        backendId ?? optionTargets?.values().next().value,
      ];
      await fill.bridge.scrollToCenter(id);
    });
  }
}

const OpenUrlParams = Type.Object({ url: Type.String() });

export class OpenUrlTool extends PageTool<typeof OpenUrlParams> {
  readonly name = 'open_url';
  readonly label = 'Open URL';
  readonly description = 'Go to another address on this page, such as the link to an application form.';
  readonly parameters = OpenUrlParams;

  protected async act({ url }: Static<typeof OpenUrlParams>, fill: FillRun) {
    if (!isWebUrlAllowed(url)) return toolText({ ok: false, error: 'unsupported-url' });
    // The rest of an address can carry personal data.
    return attempt(`open_url: ${new URL(url).hostname}`, () => fill.bridge.navigate(url));
  }
}

export class ScreenshotTool extends PageTool<typeof NoParams> {
  readonly name = 'screenshot';
  readonly label = 'Take screenshot';
  readonly description =
    'Take a picture of what the selected page or app preview shows, when its texts do not explain a control or a layout. scroll_to brings other fields into view. Black boxes cover private values, some with the placeholder of the value; a covered input is filled.';
  readonly parameters = NoParams;

  protected async act(_params: unknown, { bridge }: FillRun): Promise<ToolResult> {
    await refusePdf(bridge);
    return { content: [PAGE_PICTURE] };
  }
}

/** What the page refuses is an answer, so that the model can try another way. */
async function attempt(what: string, action: () => Promise<unknown>): Promise<ToolResult> {
  try {
    return toolText(Object.assign({ ok: true }, await action()));
  } catch (error) {
    const message = isGone(error) ? 'This page has been closed.' : errorMessage(error);
    log.warn(`${what}: ${message}`);
    return toolText({ ok: false, error: message });
  }
}

/** Whether the page was closed under the bridge, mostly by the user. */
function isGone(error: unknown): boolean {
  return error instanceof Error && error.name === 'BridgeDetachedError';
}
