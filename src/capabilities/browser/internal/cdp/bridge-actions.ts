import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import { type CheckOutcome, RefUnreachableError, type ResolvedNode } from '../shared/bridge-types.ts';
import {
  buildClickComboboxOptionByTextExpr,
  buildDispatchClickComboboxOptionExpr,
  LIST_VISIBLE_COMBOBOX_OPTIONS_EXPR,
  type OptionClickTarget,
} from '../shared/combobox-probes.ts';
import type { ActivePage } from './active-page.ts';
import {
  CHECKABLE_CLICK_FN,
  FIND_FILE_INPUT_CSS_FN,
  FRAME_OWNER_ORIGIN_FN,
  SCROLL_INTO_VIEW_CENTRE_FN,
  SELECT_ALL_IN_ELEMENT_FN,
  SET_NATIVE_SELECT_FN,
  SETTER_FILL_FALLBACK_FN,
  VISIBLE_TEXT_TARGET_FN,
} from './page-functions.page.js';
import type { ProtocolRecord } from './transport.ts';

/** In CSS pixels of the viewport. */
export interface Point {
  x: number;
  y: number;
}

const SELECT_ALL_MOD = process.platform === 'darwin' ? 'Meta' : 'Control';

const log = createLogger('browser');

/**
 * What the bridge does to a page. Elements are looked up on the active session, whose frame may be one of another site;
 * input goes to the page as a whole, at points of its own viewport. No line of the log holds what is typed or chosen.
 */
export class DebuggerBridgeActions {
  readonly #page: ActivePage;

  constructor(page: ActivePage) {
    this.#page = page;
  }

  // ---- Pointing

  /** Clicks the middle of the element, as the user would. */
  async click(backendId: number): Promise<void> {
    await this.scrollToCenter(backendId);
    const { x, y } = await this.centreOf(backendId);
    const isInFrame = this.#page.sessions.active !== undefined;
    log.debug(`click: ref=${backendId} via box-model mouse click${isInFrame ? ' (oopif offset applied)' : ''}`);
    await this.#page.input.mouseClick(x, y);
  }

  async clickByCss(css: string): Promise<void> {
    await this.click((await this.querySelectorObjectId(css)).backendNodeId);
  }

  /** Clicks the first visible button or link whose text holds the needle. */
  async clickByText(needle: string): Promise<void> {
    const target = (await this.#page.evalActive(
      `(${VISIBLE_TEXT_TARGET_FN})(${JSON.stringify(needle)})`,
    )) as Point | null;
    if (!target) {
      log.error(`clickByText: no visible match (needle length=${needle.length})`);
      throw new Error(`clickByText: no match for '${needle}'`);
    }
    log.debug(`clickByText: clicking matched element (needle length=${needle.length})`);
    await this.#clickInFrame(target);
  }

  async scrollToCenter(backendId: number): Promise<void> {
    await this.#callOnNode(backendId, SCROLL_INTO_VIEW_CENTRE_FN);
  }

  // ---- Dropdowns whose options have no reliable roles

  async listVisibleComboboxOptions(): Promise<string[]> {
    const options = ((await this.#page.evalActive(LIST_VISIBLE_COMBOBOX_OPTIONS_EXPR)) ?? []) as string[];
    log.debug(`listVisibleComboboxOptions: ${options.length} visible option(s)`);
    return options;
  }

  /** False when no option of an open dropdown has the text, or none that can be reached. */
  async clickComboboxOptionByText(text: string): Promise<boolean> {
    const target = text.trim().toLowerCase();
    if (!target) {
      log.debug('clickComboboxOptionByText: empty target, skipping');
      return false;
    }
    log.debug(`clickComboboxOptionByText: matching option (target length=${target.length})`);
    const option = (await this.#page.evalActive(
      buildClickComboboxOptionByTextExpr(target),
    )) as OptionClickTarget | null;
    if (!option) {
      log.debug('clickComboboxOptionByText: no exact match found');
      return false;
    }
    if (!option.obscured) {
      await this.#clickInFrame(option); // some dropdowns take no click but the user's
      return true;
    }
    if (option.obscuredBy === 'null') {
      log.warn('clickComboboxOptionByText: matched option is off-screen, skipping');
      return false;
    }
    log.warn(
      `clickComboboxOptionByText: matched option covered by ${option.obscuredBy}; dispatching click on the option element`,
    );
    return (await this.#page.evalActive(buildDispatchClickComboboxOptionExpr(target))) === true;
  }

  // ---- Files

  /** Gives the files to the input that the element is or, for a button beside one, to the nearest. */
  async upload(backendId: number, paths: readonly string[]): Promise<void> {
    log.debug(`upload: ref=${backendId}, ${paths.length} file(s)`);
    const { objectId, backendNodeId } = await this.#page.resolveNode(backendId);
    try {
      await this.#page.active('DOM.setFileInputFiles', { files: paths, backendNodeId });
      log.debug(`upload: ref=${backendId} succeeded via direct file input`);
      return;
    } catch (error) {
      const { message } = error as Error;
      if (!/not a file input/i.test(message)) {
        log.error(`upload: ref=${backendId} direct setFileInputFiles failed:`, message);
        throw error;
      }
    }
    log.debug(`upload: ref=${backendId} not a file input, walking DOM for nearest <input type=file>`);
    const { result } = await this.#page.active('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: FIND_FILE_INPUT_CSS_FN,
    });
    if (result.objectId) {
      await this.#page.active('DOM.setFileInputFiles', { files: paths, objectId: result.objectId });
    } else if (result.value) {
      log.debug(`upload: ref=${backendId} routing to nearest file input via CSS`);
      await this.uploadByCss(result.value, paths);
    } else {
      const problem = `no <input type="file"> found within 5 ancestor levels; can't upload`;
      log.error(`upload: ref=${backendId} ${problem}`);
      throw new Error(`upload(ref=${backendId}): ${problem}`);
    }
  }

  async uploadByCss(css: string, paths: readonly string[]): Promise<void> {
    const { backendNodeId } = await this.querySelectorObjectId(css);
    await this.#page.active('DOM.setFileInputFiles', { files: paths, backendNodeId });
  }

  // ---- Values

  /** Replaces the value. `requireLocator`: an element that cannot have the focus counts as gone. */
  async fill(backendId: number, value: string, { requireLocator = false } = {}): Promise<void> {
    log.debug(`fill: ref=${backendId}, value length=${value.length}`);
    const { objectId } = await this.#page.resolveNode(backendId);
    try {
      await this.#page.active('DOM.focus', { objectId });
    } catch (error) {
      throw requireLocator ? new RefUnreachableError(backendId, { cause: error }) : error;
    }
    await this.#page.callOn(objectId, SELECT_ALL_IN_ELEMENT_FN, []);
    if (value) await this.#page.input.insertText(value);
    else await this.#page.input.press('Delete');

    const found = await this.#page.callOn(objectId, 'function () { return this.value; }', []);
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

  /** Picks an option by its text; of a dropdown that is no select element, the first suggestion for it. */
  async select(backendId: number, option: string): Promise<void> {
    const tagName = await this.tagName(backendId);
    if (tagName === 'SELECT') {
      log.debug(`select: ref=${backendId} via native <select> value setter (option length=${option.length})`);
      await this.#callOnNode(backendId, SET_NATIVE_SELECT_FN, option);
      return;
    }
    log.debug(
      `select: ref=${backendId} is <${tagName}>, using combobox keyboard typeahead (option length=${option.length})`,
    );
    await this.#empty(backendId);
    await this.#page.input.type(option, { delay: 30 });
    await sleep(500); // the suggestions may come from the network
    await this.#page.input.press('ArrowDown');
    await sleep(100);
    await this.#page.input.press('Enter');
  }

  /** Types behind the value that is there. */
  async typeText(backendId: number, text: string): Promise<void> {
    log.debug(`typeText: ref=${backendId}, text length=${text.length}`);
    await this.#focus(backendId);
    await this.#page.input.press('End');
    await this.#page.input.type(text);
  }

  async clear(backendId: number): Promise<void> {
    log.debug(`clear: ref=${backendId}`);
    await this.#empty(backendId);
  }

  async check(backendId: number, checked: boolean): Promise<void> {
    if ((await this.#callOnNode(backendId, 'function () { return this.checked; }')) === checked) {
      log.debug(`check: ref=${backendId} already checked=${checked}, no-op`);
      return;
    }
    log.debug(`check: ref=${backendId} toggling to checked=${checked}`);
    await this.click(backendId);
  }

  /** Like `check`, but also where something lies over the element; any other element is clicked. */
  async checkByBackendId(backendId: number, checked: boolean): Promise<CheckOutcome> {
    log.debug(`checkByBackendId: backendId=${backendId}, checked=${checked}`);
    return ((await this.#callOnNode(backendId, CHECKABLE_CLICK_FN, checked)) ?? 'unknown') as CheckOutcome;
  }

  async press(key: string): Promise<void> {
    await this.#page.input.press(key);
  }

  async tagName(backendId: number): Promise<string> {
    return (await this.#callOnNode(backendId, 'function () { return this.tagName; }')) as string;
  }

  async #focus(backendId: number): Promise<void> {
    const { objectId } = await this.#page.resolveNode(backendId);
    await this.#page.active('DOM.focus', { objectId });
  }

  async #empty(backendId: number): Promise<void> {
    await this.#focus(backendId);
    await this.#page.input.press(`${SELECT_ALL_MOD}+a`);
    await this.#page.input.press('Backspace');
  }

  // ---- Places

  /** The first match in the document of the active session, without its frames. */
  async querySelectorObjectId(css: string): Promise<ResolvedNode> {
    const { root } = await this.#page.active('DOM.getDocument', { depth: 0 });
    const { nodeId } = await this.#page.active('DOM.querySelector', { nodeId: root.nodeId, selector: css });
    if (!nodeId) throw new Error(`no element matches ${css}`);
    const { node } = await this.#page.active('DOM.describeNode', { nodeId });
    return this.#page.resolveNode(node.backendNodeId);
  }

  /** The middle of the element's content in the page's viewport. */
  async centreOf(backendNodeId: number): Promise<Point> {
    const { model } = await this.#page.active('DOM.getBoxModel', { backendNodeId });
    const [x1, y1, x2, y2, x3, y3, x4, y4] = model.content;
    const middle = (...values: number[]) => (Math.min(...values) + Math.max(...values)) / 2;
    return this.#toPage({ x: middle(x1, x2, x3, x4), y: middle(y1, y2, y3, y4) });
  }

  /** Where the content of the active session's frame begins in the page's viewport. */
  async frameOffset(): Promise<Point> {
    const offset = { x: 0, y: 0 };
    let frame = this.#page.sessions.active && this.#page.sessions.ownerOf(this.#page.sessions.active);
    while (frame) {
      const { frameId, parentSessionId } = frame;
      try {
        // The element of the frame belongs to the document around it.
        const send = (method: string, params: ProtocolRecord) =>
          this.#page.transport.send(method, params, parentSessionId);
        const { backendNodeId } = await send('DOM.getFrameOwner', { frameId });
        const { object } = await send('DOM.resolveNode', { backendNodeId });
        const { result } = await send('Runtime.callFunctionOn', {
          objectId: object.objectId,
          functionDeclaration: FRAME_OWNER_ORIGIN_FN,
          returnByValue: true,
        });
        offset.x += result.value.x;
        offset.y += result.value.y;
      } catch {
        log.debug('frameOffset: parent lookup failed for one level, using the offset so far');
        break;
      }
      frame = parentSessionId && this.#page.sessions.ownerOf(parentSessionId);
    }
    return offset;
  }

  async #toPage({ x, y }: Point): Promise<Point> {
    const offset = await this.frameOffset();
    return { x: x + offset.x, y: y + offset.y };
  }

  async #clickInFrame(point: Point): Promise<void> {
    const { x, y } = await this.#toPage(point);
    await this.#page.input.mouseClick(x, y);
  }

  async #callOnNode(backendId: number, declaration: string, ...args: unknown[]): Promise<unknown> {
    const { objectId } = await this.#page.resolveNode(backendId);
    return this.#page.callOn(objectId, declaration, args);
  }
}
