import { basename } from 'node:path';
import { createLogger } from '../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { type FillActionEnv, type FillPlanItem, instructionFor } from '../fill-tools/fill-actions.ts';
import { selectIn } from '../fill-tools/select.ts';
import { readInputValueNode } from '../fill-tools/type.page.js';
import { typeInto } from '../fill-tools/type.ts';
import { uploadTo } from '../fill-tools/upload.ts';
import { probeHiddenFileInputs } from '../scan/file-inputs.ts';
import type { ActionTable, FormAdapter } from './form-adapter.ts';
import { attach, pickOption, readAnswer, readChecked, readFileName, readOptions } from './widgets/index.ts';

const CHECKABLE_ROLES = ['checkbox', 'radio'];
const DROPDOWN_ROLES = ['combobox', 'listbox', 'menu'];
const CHECKBOX_FALSEY = ['false', 'no', 'unchecked', 'off', '0', ''];
const CHECKBOX_TRUTHY = ['true', 'yes', 'checked', 'on', '1'];

const log = createLogger('fill-tools');

/** What every adapter begins with. They work with the item alone. */
export const GENERIC_ACTIONS: ActionTable = {
  async type({ bridge, ctx }, { field, value, backendId: ref }) {
    await typeInto(bridge, ctx, { field, value, ref });
    return {};
  },
  async select({ bridge, ctx, signal }, { field, value, backendId: ref }) {
    return { actualValue: await selectIn(bridge, ctx, { field, value, ref }, signal) };
  },
  async upload({ bridge, ctx }, { field, value, css }) {
    if (css) {
      await attach(bridge, css, [value]);
      ctx.instructions.push(instructionFor(field, { css, action: 'upload', value, actualValue: value }));
    } else await uploadTo(bridge, ctx, { field, paths: [value] });
    return { actualValue: value };
  },
  async radio({ bridge, ctx }, { field, value, optionBackendId }) {
    const option = value.trim() || field;
    await selectOption(bridge, field, value, optionBackendId);
    ctx.instructions.push(instructionFor(field, { action: 'check', value, actualValue: option, isRadio: true }));
    return { actualValue: option };
  },
  async checkbox(env, item) {
    const actualValue = await check(env, item);
    const { field, value } = item;
    env.ctx.instructions.push(instructionFor(field, { action: 'check', value, actualValue }));
    return { actualValue };
  },
};

/** What the value makes of a checkbox, if it is a word for that. */
export function checkedBy(value: string): boolean | undefined {
  const word = value.trim().toLowerCase();
  if (CHECKBOX_TRUTHY.includes(word)) return true;
  return CHECKBOX_FALSEY.includes(word) ? false : undefined;
}

async function check({ bridge }: FillActionEnv, item: FillPlanItem): Promise<string> {
  const { field, value, backendId, optionBackendId } = item;
  const checked = optionBackendId === undefined ? checkedBy(value) : undefined;
  if (checked === undefined) {
    await selectOption(bridge, field, value, optionBackendId);
    return value || 'true';
  }
  const id = backendId ?? (await bridge.resolveByName(field, CHECKABLE_ROLES));
  const status = await pickOption(bridge, id, checked);
  if (status === 'failed') {
    throw new Error(`checkbox/radio ${JSON.stringify(field)} did not commit to checked=${checked} (status=${status})`);
  }
  return String(checked);
}

async function selectOption(bridge: BrowserBridge, field: string, option: string, id?: number): Promise<void> {
  const status = await pickOption(bridge, id ?? (await resolveOption(bridge, field, option)));
  if (status !== 'failed') return;
  throw new Error(`radio/checkbox option in ${JSON.stringify(field)} did not commit (optionLen=${option.length})`);
}

/** A toggle goes by the text of its option, and its question is the name of the group around it. It never guesses. */
async function resolveOption(bridge: BrowserBridge, field: string, value: string): Promise<number> {
  const [name, option] = [JSON.stringify(field), value.trim()];
  const byField = await bridge.resolveByNameAll(field, CHECKABLE_ROLES);
  const byValue = option === '' ? [] : await bridge.resolveByNameAll(option, CHECKABLE_ROLES);
  if (byValue.length === 1) return byValue[0]!;
  if (byValue.length > 1) {
    const scoped = byValue.filter((id) => byField.includes(id));
    if (scoped.length === 1) return scoped[0]!;
    const counts = `${byValue.length} matches on page, ${scoped.length} under the group`;
    throw new Error(`ambiguous option for group ${name} (${counts})`);
  }
  if (byField.length === 1) return byField[0]!;
  if (byField.length > 1) throw new Error(`ambiguous checkbox/radio ${name} (${byField.length} candidates)`);
  const wanted = option === '' ? '' : ` matching the mapped value (len=${option.length})`;
  throw new Error(`no checkbox/radio option for ${name}${wanted}`);
}

export const genericReadOptions: FormAdapter['readOptions'] = (bridge, target, label) =>
  readFieldOptions(bridge, label, target?.backendId);

export const genericUploadTargets = probeHiddenFileInputs;

/** What a dropdown offers now. Null for anything else. */
async function readFieldOptions(bridge: BrowserBridge, label: string, backendId?: number): Promise<string[] | null> {
  const id = backendId ?? (await resolveDropdown(bridge, label));
  if (id === null) return null;
  const options = await readOptions(bridge, id);
  return options.length > 0 ? options : null;
}

async function resolveDropdown(bridge: BrowserBridge, label: string): Promise<number | null> {
  try {
    return await bridge.resolveByName(label, DROPDOWN_ROLES);
  } catch (error) {
    log.debug(`get_options: skip ${JSON.stringify(label)} (not a dropdown): ${errorMessage(error)}`);
    return null;
  }
}

/** What the page holds for the field now: null where that cannot be told. A page may have replaced the control meanwhile. */
export async function genericReadValue(bridge: BrowserBridge, item: FillPlanItem): Promise<string | null> {
  if (item.action === 'upload') return item.css ? readFileName(bridge, item.css) : basename(item.value);
  const id = await currentControl(bridge, item);
  if (id === null) return null;
  if (item.action === 'select') return readAnswer(bridge, id);
  if (item.action === 'type') return (await bridge.callOnRef(id, readInputValueNode)) as string | null;
  const isChecked = await readChecked(bridge, id);
  if (item.optionBackendId === undefined && checkedBy(item.value) !== undefined) return String(isChecked);
  return isChecked ? item.value || 'true' : '';
}

const ROLES_OF_ACTION = {
  type: ['textbox', 'searchbox', 'combobox', 'spinbutton'],
  select: DROPDOWN_ROLES,
  radio: CHECKABLE_ROLES,
  checkbox: CHECKABLE_ROLES,
};

/** The control that was filled, or the only one of its name where the page has replaced that. */
async function currentControl(bridge: BrowserBridge, item: FillPlanItem): Promise<number | null> {
  const { field, value, action, backendId, optionBackendId } = item;
  const id = optionBackendId ?? backendId;
  if (id !== undefined && (await bridge.callOnRef(id, isConnectedNode).catch(() => false))) return id;
  const name = optionBackendId === undefined ? field : value;
  await bridge.refreshAddressIndex();
  const [found, ...others] = await bridge.resolveByNameAll(
    name,
    ROLES_OF_ACTION[action as keyof typeof ROLES_OF_ACTION],
  );
  return found !== undefined && others.length === 0 ? found : null;
}

/** Runs in the page. */
function isConnectedNode(this: { isConnected: boolean }): boolean {
  return this.isConnected;
}
