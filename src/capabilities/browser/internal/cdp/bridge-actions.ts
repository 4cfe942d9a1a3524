/*
 * Turns the actions of a bridge into calls on its ActivePage. An action that gets a node id first
 * resolves it to an object in the active session. Functions sent into the page then scroll,
 * measure or select, and real mouse or keyboard input does the rest; where input does not take or
 * something is in the way, some actions change the element by script instead. Keyboard input goes
 * to whatever has the focus, so focusing and selecting have to come before typing.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { ActivePage } from './active-page.ts';
import { type CheckOutcome, ClickRefusedError, RefUnreachableError, type ResolvedNode } from './bridge-types.ts';
import {
  buildClickComboboxOptionByTextExpr,
  buildDispatchClickComboboxOptionExpr,
  LIST_VISIBLE_COMBOBOX_OPTIONS_EXPR,
  type OptionClickTarget,
} from './combobox-probes.ts';
import { COVER_FN } from './cover.page.js';
import {
  CHECKABLE_CLICK_FN,
  SCROLL_INTO_VIEW_CENTRE_FN,
  SELECT_ALL_IN_ELEMENT_FN,
  SET_NATIVE_SELECT_FN,
  SETTER_FILL_FALLBACK_FN,
  VISIBLE_TEXT_TARGET_FN,
} from './page-functions.page.js';
import {
  type CoverablePlace,
  centreInFrame,
  clickInFrame,
  findAtRest,
  findUncovered,
  frameOffset,
  type Point,
  toPage,
} from './pointing.ts';
import { upload, uploadByCss } from './upload.ts';

/**
 * Select-all is Command+A on macOS and Control+A elsewhere.
 */
const SELECT_ALL_MOD = process.platform === 'darwin' ? 'Meta' : 'Control';

/** `isOnly`: no other button or link shows the same text. */
type TextTarget = CoverablePlace & { isOnly: boolean };

const log = createLogger('browser');

/** What a bridge does to its page. No line of the log holds what is typed, chosen or searched for. */
export class DebuggerBridgeActions {
  readonly #page: ActivePage;

  constructor(page: ActivePage) {
    this.#page = page;
  }

  // ---- Clicks

  /** Clicks the middle of the element, as the user would. */
  async click(backendId: number): Promise<void> {
    // Every call of the callback scrolls, looks for a cover and measures again, so the three
    // results belong together. A centre kept from an earlier call could be stale once the page has
    // moved.
    const { objectId, ...centre } = await findUncovered(this.#page, async () => {
      const objectId = await this.#show(backendId);
      const cover = (await this.#page.callOn(objectId, COVER_FN)) as string | null;
      return { ...(await centreInFrame(this.#page, { objectId })), objectId, cover };
    });
    const isInFrame = this.#page.sessions.active !== undefined;
    log.debug(`click: ref=${backendId} via box-model mouse click${isInFrame ? ' (oopif offset applied)' : ''}`);
    await clickInFrame(this.#page, centre, objectId);
  }

  async clickByCss(css: string): Promise<void> {
    await this.click((await this.querySelectorObjectId(css)).backendNodeId);
  }

  /** Clicks the visible button or link with this text, or else the only one that has it among its words. */
  async clickByText(needle: string): Promise<void> {
    // The page cannot see this module's imports, so the source of the helper functions is written
    // into the expression and passed as arguments. JSON.stringify makes the text a literal;
    // otherwise a quote or backslash in it would break the expression.
    const find = `(${VISIBLE_TEXT_TARGET_FN})(${JSON.stringify(needle)}, ${SCROLL_INTO_VIEW_CENTRE_FN}, ${COVER_FN})`;
    const target = await findUncovered(this.#page, () => this.#page.evalActive(find) as Promise<TextTarget | null>);
    if (!target) {
      log.error(`clickByText: no visible match (needle length=${needle.length})`);
      throw new Error(`clickByText: no match for '${needle}'`);
    }
    // This comes before the mouse is used, so an ambiguous text leads to no click.
    if (!target.isOnly)
      throw new ClickRefusedError(`clickByText: several buttons or links show '${needle}', so name one by its ref`);
    log.debug(`clickByText: clicking matched element (needle length=${needle.length})`);
    await clickInFrame(this.#page, target);
  }

  async check(backendId: number, checked: boolean): Promise<void> {
    // An element without a `checked` property gives undefined, which equals neither true nor
    // false, so it is clicked.
    if ((await this.#callOnNode(backendId, 'function () { return this.checked; }')) === checked) {
      log.debug(`check: ref=${backendId} already checked=${checked}, no-op`);
      return;
    }
    log.debug(`check: ref=${backendId} toggling to checked=${checked}`);
    await this.click(backendId);
  }

  /** Works whatever lies over the element. One that cannot be checked is clicked. */
  async checkByBackendId(backendId: number, checked: boolean): Promise<CheckOutcome> {
    log.debug(`checkByBackendId: backendId=${backendId}, checked=${checked}`);
    // A null or undefined answer from the page function becomes 'unknown', so the caller gets an
    // outcome in any case.
    return ((await this.#callOnNode(backendId, CHECKABLE_CLICK_FN, checked)) ?? 'unknown') as CheckOutcome;
  }

  // ---- Dropdowns, also those whose options have no role

  async listVisibleComboboxOptions(): Promise<string[]> {
    const options = ((await this.#page.evalActive(LIST_VISIBLE_COMBOBOX_OPTIONS_EXPR)) ?? []) as string[];
    log.debug(`listVisibleComboboxOptions: ${options.length} visible option(s)`);
    return options;
  }

  /** False when no option has the text, or none that comes into view. */
  async clickComboboxOptionByText(text: string): Promise<boolean> {
    const target = text.trim().toLowerCase();
    // A text of nothing but spaces is empty after trimming and ends here, before the page is
    // asked.
    if (!target) {
      log.debug('clickComboboxOptionByText: empty target, skipping');
      return false;
    }
    log.debug(`clickComboboxOptionByText: matching option (target length=${target.length})`);
    const find = buildClickComboboxOptionByTextExpr(target);
    const option = await findAtRest(
      this.#page,
      () => this.#page.evalActive(find) as Promise<OptionClickTarget | null>,
      true,
    );
    if (!option) {
      log.debug('clickComboboxOptionByText: no exact match found');
      return false;
    }
    if (!option.isOnly)
      throw new ClickRefusedError(
        `several places show '${text}': take a snapshot and pass the ref of the one you mean`,
      );
    if (!option.obscured) {
      await clickInFrame(this.#page, option); // some dropdowns take no click but the user's
      return true;
    }
    // obscuredBy is text, so this case arrives as the word 'null' and not as the value. Without
    // this branch the code below would click by script an option that the user cannot see.
    if (option.obscuredBy === 'null') {
      log.warn('clickComboboxOptionByText: matched option is off-screen, skipping');
      return false;
    }
    const cover = option.obscuredBy;
    log.warn(`clickComboboxOptionByText: matched option covered by ${cover}; dispatching click on the option element`);
    // The first search returned only data and no handle on the element, so this expression looks
    // the option up again by the same lower-case text. Anything but true counts as not clicked.
    return (await this.#page.evalActive(buildDispatchClickComboboxOptionExpr(target))) === true;
  }

  /** Picks an option by its text. In a dropdown that is no select element, it takes the first suggestion. */
  async select(backendId: number, option: string): Promise<void> {
    const tagName = await this.tagName(backendId);
    const length = `(option length=${option.length})`;
    if (tagName === 'SELECT') {
      log.debug(`select: ref=${backendId} via native <select> value setter ${length}`);
      await this.#callOnNode(backendId, SET_NATIVE_SELECT_FN, option);
      return;
    }
    log.debug(`select: ref=${backendId} is <${tagName}>, using combobox keyboard typeahead ${length}`);
    // The order matters: old text would mix with the search, the typed text brings up the
    // suggestions, ArrowDown moves to the first and Enter takes it. The short pause before Enter
    // gives the list time to mark the choice.
    await this.#empty(backendId);
    await this.#page.input.type(option, { delay: 30 });
    await sleep(500); // the suggestions may come from the network
    await this.#page.input.press('ArrowDown');
    await sleep(100);
    await this.#page.input.press('Enter');
  }

  // ---- Text

  /** Replaces the value. With `requireLocator`, an element that cannot take the focus counts as gone. */
  async fill(backendId: number, value: string, { requireLocator = false } = {}): Promise<void> {
    log.debug(`fill: ref=${backendId}, value length=${value.length}`);
    // The element is not checked for being connected here. One that cannot take the focus makes
    // DOM.focus reject, and `requireLocator` decides whether the caller sees that error or a
    // RefUnreachableError with it as the cause.
    const { objectId } = await this.#page.resolveNode(backendId);
    try {
      await this.#page.active('DOM.focus', { objectId });
    } catch (error) {
      throw requireLocator ? new RefUnreachableError(backendId, { cause: error }) : error;
    }
    // With everything selected, the inserted text replaces the old value. For an empty value there
    // is nothing to insert, so Delete removes the selection.
    await this.#page.callOn(objectId, SELECT_ALL_IN_ELEMENT_FN);
    if (value) await this.#page.input.insertText(value);
    else await this.#page.input.press('Delete');

    // An element without a `value`, such as an editable div, gives undefined and cannot be
    // compared, so it counts as filled. If 'Ada' was wanted and an empty string is found, the
    // setter is used.
    const found = await this.#page.callOn(objectId, 'function () { return this.value; }');
    if (found === value || found === undefined) {
      log.debug(`fill: ref=${backendId} filled via insertText`);
    } else {
      log.warn(`fill: ref=${backendId} value did not stick, falling back to the element's own setter`);
      await this.#page.callOn(objectId, SETTER_FILL_FALLBACK_FN, [value]);
    }
  }

  async fillByCss(css: string, value: string): Promise<void> {
    await this.fill((await this.querySelectorObjectId(css)).backendNodeId, value);
  }

  /** Types behind the value that is there. */
  async typeText(backendId: number, text: string): Promise<void> {
    log.debug(`typeText: ref=${backendId}, text length=${text.length}`);
    await this.#focus(backendId);
    // Focusing does not settle where the caret stands, so End moves it before the first character
    // is typed.
    await this.#page.input.press('End');
    await this.#page.input.type(text);
  }

  async clear(backendId: number): Promise<void> {
    log.debug(`clear: ref=${backendId}`);
    await this.#empty(backendId);
  }

  async press(key: string): Promise<void> {
    // No element is named here: the key goes to whatever has the focus at the moment.
    await this.#page.input.press(key);
  }

  // ---- Files

  async upload(backendId: number, paths: readonly string[]): Promise<void> {
    await upload(this.#page, backendId, paths);
  }

  async uploadByCss(css: string, paths: readonly string[]): Promise<void> {
    await uploadByCss(this.#page, css, paths);
  }

  // ---- Elements and their places

  async tagName(backendId: number): Promise<string> {
    return (await this.#callOnNode(backendId, 'function () { return this.tagName; }')) as string;
  }

  async scrollToCenter(backendId: number): Promise<void> {
    await this.#show(backendId);
  }

  querySelectorObjectId(css: string): Promise<ResolvedNode> {
    return this.#page.querySelectorObjectId(css);
  }

  /**
   * The centre is measured within the frame and then converted to the page. Nothing is scrolled
   * first, so the point can lie outside the visible area.
   */
  async centreOf(backendNodeId: number): Promise<Point> {
    return toPage(this.#page, await centreInFrame(this.#page, { backendNodeId }));
  }

  frameOffset(): Promise<Point> {
    return frameOffset(this.#page);
  }

  /** Gives the object that a click on the element has to reach. */
  async #show(backendId: number): Promise<string> {
    const { objectId } = await this.#page.resolveConnected(backendId);
    // `callOn` returns a copy by value, which would lose the element. Without returnByValue the
    // engine answers with a handle, and the page function has to return an object for the handle
    // to exist.
    const show = { objectId, functionDeclaration: SCROLL_INTO_VIEW_CENTRE_FN };
    return (await this.#page.active('Runtime.callFunctionOn', show)).result.objectId!;
  }

  /**
   * The node is resolved anew on every call, so an element that the page has replaced is refused
   * before the function runs on it.
   */
  async #callOnNode(backendId: number, declaration: string, ...args: unknown[]): Promise<unknown> {
    const { objectId } = await this.#page.resolveConnected(backendId);
    return this.#page.callOn(objectId, declaration, args);
  }

  async #focus(backendId: number): Promise<void> {
    const { objectId } = await this.#page.resolveNode(backendId);
    await this.#page.active('DOM.focus', { objectId });
  }

  /**
   * The focus has to come first, or select-all and Backspace would act on whatever had it before.
   */
  async #empty(backendId: number): Promise<void> {
    await this.#focus(backendId);
    await this.#page.input.press(`${SELECT_ALL_MOD}+a`);
    await this.#page.input.press('Backspace');
  }
}
