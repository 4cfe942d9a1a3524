import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import {
  Dropdown,
  focusSelectNode,
  fold,
  matchPlace,
  placeSearches,
  readSelectCommittedNode,
  readSelectOptionsNode,
  setNativeSelectNode,
} from '../form-adapters/widgets/index.ts';
import { isCountryCodeOptions, pickComboboxOption } from '../option-matching/option-matching.ts';
import { type FillExecutionContext, instructionFor } from './fill-actions.ts';

export interface SelectParams {
  /** The label, by which the dropdown is found where no `ref` is given. */
  field: string;
  value: string;
  ref?: number | undefined;
}

const SELECT_ROLES = ['combobox', 'listbox', 'menu'];
const COUNTRY_KEYS = ['country', 'Country', 'Address Country'];
const NATIVE_MS = 250;
const OPTIONS_TOLD = 30;

const log = createLogger('fill');

/**
 * Chooses an option of a dropdown, native or not, and gives what the page shows for it. Where no option is the value
 * itself, the one that answers it is chosen.
 */
export async function selectIn(
  bridge: BrowserBridge,
  { instructions, profile = {} }: FillExecutionContext,
  { field, value, ref }: SelectParams,
  signal?: AbortSignal,
): Promise<string> {
  log.debug(`select (field=${field}, valueLen=${value.length})`);
  const id = ref ?? (await bridge.resolveByName(field, SELECT_ROLES));
  const isNative = (await bridge.callOnRef(id, focusSelectNode)) === 'SELECT';
  log.debug(`select strategy=${isNative ? 'native' : 'combobox'} (field=${field})`);
  const seen: string[] = [];
  const pick = (options: readonly string[]) => {
    seen.push(...options.filter((it) => !seen.includes(it)));
    const country = isCountryCodeOptions(options) ? countryIn(profile) : undefined;
    return pickComboboxOption(options, country ?? value) ?? options[matchPlace(options, value)] ?? null;
  };
  const committed = isNative
    ? await chooseNative(bridge, id, value, pick)
    : await chooseListed(new Dropdown(bridge, id, signal), value, pick);
  if (!committed) {
    log.error(`select did not commit after option-match (field=${field})`);
    const call = `select(field=${JSON.stringify(field)}, valueLen=${value.length})`;
    throw new Error(`${call} did not commit. Options seen: ${JSON.stringify(seen.slice(0, OPTIONS_TOLD))}`);
  }
  log.debug(`select committed (field=${field})`);
  instructions.push(instructionFor(field, { action: 'select', value, actualValue: committed }));
  return committed;
}

type Pick = (options: readonly string[]) => string | null;

async function chooseNative(bridge: BrowserBridge, id: number, value: string, pick: Pick): Promise<string> {
  const options = ((await bridge.callOnRef(id, readSelectOptionsNode)) ?? []) as string[];
  const option = options.find((it) => fold(it) === fold(value)) ?? pick(options);
  if (option === null || !(await bridge.callOnRef(id, setNativeSelectNode, option))) return '';
  await sleep(NATIVE_MS);
  const committed = ((await bridge.callOnRef(id, readSelectCommittedNode)) ?? '') as string;
  return fold(committed) === fold(option) ? committed : '';
}

/** A list may show only a part of its options until one types. So what merely answers the value comes after a search. */
async function chooseListed(dropdown: Dropdown, value: string, pick: Pick): Promise<string> {
  if (fold(await dropdown.committed()) === fold(value)) return dropdown.committed();
  const all = await dropdown.open();
  let option = all.find((it) => fold(it) === fold(value)) ?? null;
  for (const text of new Set([value, ...placeSearches(value)])) option ??= pick(await dropdown.search(text));
  option ??= pick(await dropdown.open());
  if (option === null) {
    await dropdown.clear();
    return '';
  }
  const committed = await dropdown.choose(option);
  if (committed !== '') return committed;
  await dropdown.open(); // it may have closed under the click
  return dropdown.choose(option);
}

/** What identifies an option that ends in a dialling code: several countries share one. */
function countryIn(profile: Readonly<Record<string, unknown>>): string | undefined {
  const values = COUNTRY_KEYS.map((key) => profile[key]);
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '')?.trim();
}
