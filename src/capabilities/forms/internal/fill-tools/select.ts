import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import {
  Dropdown,
  focusSelectNode,
  fold,
  hasWords,
  isPlace,
  matchPlace,
  placeSearches,
  readAnswer,
  readSelectOptionsNode,
  setNativeSelectNode,
} from '../form-adapters/widgets/index.ts';
import { isCountryCodeOptions, isFixedAnswer, pickComboboxOption } from '../option-matching/option-matching.ts';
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
    const exact = options.find((it) => fold(it) === fold(value));
    if (exact !== undefined) return exact;
    const place = isPlace(value) ? options[matchPlace(options, value)] : undefined;
    return place ?? pickComboboxOption(options, country ?? value);
  };
  const committed = isNative
    ? await chooseNative(bridge, id, pick)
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

async function chooseNative(bridge: BrowserBridge, id: number, pick: Pick): Promise<string> {
  const option = pick(((await bridge.callOnRef(id, readSelectOptionsNode)) ?? []) as string[]);
  if (option === null || !(await bridge.callOnRef(id, setNativeSelectNode, option))) return '';
  await sleep(NATIVE_MS);
  const committed = await readAnswer(bridge, id);
  return hasWords(fold(committed), fold(option)) ? committed : '';
}

/** A list may show only a part of its options until one types. So what merely answers the value comes after a search. */
async function chooseListed(dropdown: Dropdown, value: string, pick: Pick): Promise<string> {
  if (await dropdown.holds(value)) return value;
  const first = await dropdown.open();
  let option = first.find((it) => fold(it) === fold(value)) ?? (isFixedAnswer(value) ? pick(first) : null);
  for (const text of option === null ? searchesFor(value) : []) {
    const found = await dropdown.search(text, pick);
    option = found && pick(found);
    if (option !== null || !found) break;
  }
  if (option === null) {
    await dropdown.forget();
    await dropdown.open();
    option = pick(await dropdown.all());
  }
  const committed = option === null ? '' : await dropdown.choose(option);
  await (committed === '' ? dropdown.forget() : dropdown.leave());
  return committed;
}

/** A place is found by its city rather than as it stands. */
function searchesFor(value: string): Set<string> {
  return new Set(value.includes(',') ? [...placeSearches(value), value] : [value]);
}

/** What identifies an option that ends in a dialling code: several countries share one. */
function countryIn(profile: Readonly<Record<string, unknown>>): string | undefined {
  const values = COUNTRY_KEYS.map((key) => profile[key]);
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '')?.trim();
}
