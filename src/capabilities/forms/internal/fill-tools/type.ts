import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { SELECT_ALL } from '../form-adapters/widgets/index.ts';
import { type FillExecutionContext, instructionFor } from './fill-actions.ts';
import { focusInputNode, reactAwareFillNode, readInputValueNode, unhighlightFieldNode } from './type.page.js';

export interface TypeParams {
  /** The label, by which the field is found where no `ref` is given. */
  field: string;
  value: string;
  ref?: number | undefined;
}

const TYPE_ROLES = ['textbox', 'searchbox', 'combobox', 'spinbutton'];
const MAX_ATTEMPTS = 2;
/** A page that has just loaded may still put back what it had. */
const SETTLE_MS = 250;

const log = createLogger('fill');

/** Puts a text into a field, and makes sure that the page has kept it. */
export async function typeInto(
  bridge: BrowserBridge,
  { instructions }: FillExecutionContext,
  { field, value, ref }: TypeParams,
): Promise<void> {
  log.debug(`type: field=${field} len=${value.length}`);
  const marked = new Set<number>();
  const isKept = (text: unknown) => typeof text === 'string' && withPlainLines(text) === withPlainLines(value);
  const read = (id: number) => bridge.callOnRef(id, readInputValueNode);
  const set = async (id: number) => {
    marked.add(id);
    let text: unknown;
    for (let attempt = 0; attempt < MAX_ATTEMPTS && !isKept(text); attempt++) {
      await bridge.callOnRef(id, reactAwareFillNode, value);
      await sleep(SETTLE_MS);
      text = await read(id);
    }
    return text;
  };
  try {
    let id = ref ?? (await bridge.resolveByName(field, TYPE_ROLES));
    let text = await set(id);
    if (!isKept(text) && ref === undefined) {
      log.debug(`type: field=${field} did not persist on cached id, refreshing AX index`);
      await bridge.refreshAddressIndex();
      id = await bridge.resolveByName(field, TYPE_ROLES);
      text = await set(id);
    }
    if (!isKept(text)) {
      log.debug(`type: field=${field} programmatic fill did not persist; escalating to keystrokes`);
      await typeWithKeys(bridge, id, value);
      text = await read(id);
    }
    if (!isKept(text)) {
      log.error(`type: field=${field} did not retain the requested value`);
      const reason = ref === undefined ? 'field did not retain the requested value after refresh+retry' : STALE;
      throw new Error(`type(field=${JSON.stringify(field)}) did not persist — ${reason} — keystroke retry also failed`);
    }
    instructions.push(instructionFor(field, { action: 'fill', value, actualValue: text as string }));
    log.debug(`type ok: field=${field}`);
  } finally {
    for (const id of marked) await bridge.callOnRef(id, unhighlightFieldNode).catch(() => {}); // it is gone
  }
}

const STALE = 'field rejected the requested value or id is stale; re-scan the form';

/** Some pages take nothing but keys. */
async function typeWithKeys(bridge: BrowserBridge, id: number, value: string): Promise<void> {
  if (!(await bridge.callOnRef(id, focusInputNode))) return; // the keys would go elsewhere
  await bridge.keyboardPress(SELECT_ALL);
  await bridge.keyboardPress('Backspace');
  if (value !== '') await bridge.keyboardType(value);
  await sleep(SETTLE_MS);
}

function withPlainLines(text: string): string {
  return text.replace(/\r\n?/g, '\n');
}
