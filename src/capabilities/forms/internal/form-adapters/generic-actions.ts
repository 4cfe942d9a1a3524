import { basename } from 'node:path';
import { errorMessage } from '../../../../shared/error-message.ts';
import { normalizeName } from '../../../../shared/normalize-name.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import type { FillActionEnv, FillPlanItem } from '../fill-tools/fill-actions.ts';
import { yesOrNo } from '../fill-tools/option-matching.ts';
import { DROPDOWN_ROLES, NoOptionError, selectIn, writeUnlisted } from '../fill-tools/select.ts';
import { freeTextNode, readInputValueNode, suggestsPlacesNode } from '../fill-tools/type.page.js';
import { requireSeen, TextRefusedError, TYPE_ROLES, typeInto } from '../fill-tools/type.ts';
import { uploadTo } from '../fill-tools/upload.ts';
import { createPrivateLogger } from '../private-log.ts';
import type { ActionTable, FormAdapter } from './form-adapter.ts';
import { checkedState, pickOption, readAnswer, readOptions, showsFileNode } from './widgets/index.ts';

const CHECKABLE_ROLES = ['checkbox', 'radio'];
const ADDED =
  'The field still holds what was there before, such as other recipients. Take away whom the user does not mean.';
const UNLISTED = 'Typed, not chosen from the list, which has nothing that fits: check that the form accepts it.';

const log = createPrivateLogger('fill-tools');

/** What every adapter begins with. They work with the item alone. */
export const GENERIC_ACTIONS: ActionTable = {
  async type({ bridge, profile, signal }, { field, value, backendId: ref }) {
    const choose = () => selectIn(bridge, profile, { field, value, ref }, signal).catch(() => null);
    const suggestsPlaces = ref !== undefined && (await bridge.callOnRef(ref, suggestsPlacesNode)) === true;
    // Of an address, the suggestions may only have the city, or the same street elsewhere.
    if (suggestsPlaces && !/\d/.test(value)) {
      await requireSeen(bridge, ref, field, signal);
      const place = await choose();
      if (place !== null) return { actualValue: place };
    }
    try {
      return await typeInto(bridge, { field, value, ref }, signal);
    } catch (error) {
      if (!(error instanceof TextRefusedError) || ref === undefined || suggestsPlaces) throw error;
      // Some fields keep only what is chosen from their suggestions.
      const chosen = await choose();
      if (chosen !== null) return { actualValue: chosen };
      // The click may have opened the field, and the date in that of a picker is sent as it stands.
      return await typeInto(bridge, { field, value, ref, fillsPickers: true }, signal);
    }
  },
  async select({ bridge, profile, signal }, { field, value, backendId: ref }, target) {
    const id = ref ?? (await bridge.resolveByName(field, DROPDOWN_ROLES));
    const freeText = await bridge.callOnRef(id, freeTextNode);
    const type = () => typeInto(bridge, { field, value, ref: id }, signal);
    if (freeText === 'search') return type();
    const before = await readAnswer(bridge, id);
    try {
      const actualValue = await selectIn(bridge, profile, { field, value, ref }, signal);
      const isAdded = before !== '' && actualValue.startsWith(`${before}, `);
      return { actualValue, ...(isAdded && { advice: ADDED }) };
    } catch (error) {
      if (freeText !== null) return type().catch(() => Promise.reject(error)); // which names the options
      const mayBeUnlisted = error instanceof NoOptionError && target?.provenance !== 'schema';
      const written = mayBeUnlisted ? await writeUnlisted(bridge, id, value, signal).catch(() => '') : '';
      if (written === '') throw error;
      return { actualValue: written, advice: UNLISTED };
    }
  },
  async upload({ bridge }, { field, value, css, backendId: ref }) {
    if (css)
      await bridge.uploadByCss(css, [value]); // sites give such an input a new name with each file
    else await uploadTo(bridge, { field, path: value, ref });
    return { actualValue: value };
  },
  radio: check,
  checkbox: check,
};

/** What the value makes of a checkbox, if it is a word for that. */
export function checkedBy(value: string): boolean | undefined {
  const word = value.trim().toLowerCase();
  return word === '' ? false : yesOrNo(word);
}

async function check({ bridge, signal }: FillActionEnv, item: FillPlanItem) {
  const { field, value, backendId, optionBackendId } = item;
  const checked = wantedState(item);
  if (checked === undefined) {
    const id = optionBackendId ?? (await resolveOption(bridge, item));
    if ((await pickOption(bridge, id, true, signal)) === 'failed') {
      throw new Error(`radio/checkbox option in ${JSON.stringify(field)} did not commit (optionLen=${value.length})`);
    }
  } else {
    const id = backendId ?? (await bridge.resolveByName(field, CHECKABLE_ROLES));
    const status = await pickOption(bridge, id, checked, signal);
    if (status === 'failed') {
      const call = `checkbox/radio ${JSON.stringify(field)}`;
      throw new Error(`${call} did not commit to checked=${checked} (status=${status})`);
    }
  }
  return { actualValue: answerOf(item) };
}

/** Once the control is as the item wants it. */
function answerOf(item: FillPlanItem): string {
  const { field, value, action } = item;
  return action === 'radio' ? value.trim() || field : String(wantedState(item) ?? (value || 'true'));
}

/** What becomes of a control that is a question of its own. Its own label as a value says yes to it. */
function wantedState({ field, value, action, backendId, optionBackendId }: FillPlanItem): boolean | undefined {
  if (optionBackendId !== undefined || (backendId === undefined && action === 'radio')) return undefined;
  const isOwnLabel = backendId !== undefined && normalizeName(value) === normalizeName(field);
  return isOwnLabel || checkedBy(value);
}

/** A toggle goes by the text of its option, and its question is the name of the group around it. It never guesses. */
async function resolveOption(bridge: BrowserBridge, { field, value, backendId }: FillPlanItem): Promise<number> {
  const [name, option] = [JSON.stringify(field), value.trim()];
  const isAlone = backendId !== undefined; // so it has no options
  const find = async (text: string): Promise<number[]> =>
    text === '' || isAlone ? [] : bridge.resolveByNameAll(text, CHECKABLE_ROLES);
  const [byField, byValue] = [await find(field), await find(option)];
  const scoped = byField.length === 0 ? byValue : byValue.filter((id) => byField.includes(id));
  if (scoped.length === 1) return scoped[0]!;
  if (byValue.length > 1) {
    const under = byField.length === 0 ? 0 : scoped.length;
    throw new Error(`ambiguous option for group ${name} (${byValue.length} matches on page, ${under} under the group)`);
  }
  if (byField.length === 1) return byField[0]!;
  if (byField.length > 1) throw new Error(`ambiguous checkbox/radio ${name} (${byField.length} candidates)`);
  const wanted = option === '' ? '' : ` matching the mapped value (len=${option.length})`;
  throw new Error(`no checkbox/radio option for ${name}${wanted}`);
}

/** What a dropdown offers now. Null for anything else. */
export const genericReadOptions: FormAdapter['readOptions'] = async (bridge, target, label) => {
  const id = target?.backendId ?? (await resolveDropdown(bridge, label));
  if (id === null) return null;
  const options = await readOptions(bridge, id);
  return options.length > 0 ? options : null;
};

async function resolveDropdown(bridge: BrowserBridge, label: string): Promise<number | null> {
  try {
    return await bridge.resolveByName(label, DROPDOWN_ROLES);
  } catch (error) {
    log.debug(`get_options: skip ${JSON.stringify(label)} (not a dropdown): ${errorMessage(error)}`);
    return null;
  }
}

/** What the page holds for the field now, "" for nothing. */
export async function genericReadValue(bridge: BrowserBridge, item: FillPlanItem): Promise<string> {
  const { value, action, css } = item;
  if (action === 'upload') {
    const name = basename(value);
    return (await bridge.evaluate(showsFileNode, { css, name })) ? name : '';
  }
  const id = item.optionBackendId ?? item.backendId ?? (await findAnew(bridge, item));
  if (action === 'select') return readAnswer(bridge, id);
  if (action === 'type') return ((await bridge.callOnRef(id, readInputValueNode)) as string | undefined) ?? '';
  const state = (await checkedState(bridge, id)) ?? true; // the action has seen it
  return state === (wantedState(item) ?? true) ? answerOf(item) : '';
}

/** Of a form that is known by its labels alone. */
async function findAnew(bridge: BrowserBridge, item: FillPlanItem): Promise<number> {
  await bridge.refreshAddressIndex();
  const { field, action } = item;
  if (action === 'type') return bridge.resolveByName(field, TYPE_ROLES);
  if (action === 'select') return bridge.resolveByName(field, DROPDOWN_ROLES);
  return wantedState(item) === undefined ? resolveOption(bridge, item) : bridge.resolveByName(field, CHECKABLE_ROLES);
}
