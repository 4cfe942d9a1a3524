import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import {
  Dropdown,
  fold,
  isNativeNode,
  isPlace,
  matchPlace,
  placeName,
  placeOfProfile,
  placeSearches,
  readNativeNode,
  setNativeNode,
} from '../form-adapters/widgets/index.ts';
import { createPrivateLogger } from '../private-log.ts';
import {
  isCountryCodeOptions,
  isFixedAnswer,
  pickByCountryName,
  pickByDiallingCode,
  pickComboboxOption,
  says,
} from './option-matching.ts';
import { isSeenNode } from './type.page.js';
import { requireSeen } from './type.ts';

export interface SelectParams {
  /** The label, by which the dropdown is found where no `ref` is given. */
  field: string;
  value: string;
  ref?: number | undefined;
}

export const DROPDOWN_ROLES = ['combobox', 'listbox', 'menu'];
const COUNTRY_KEYS = ['country', 'Country', 'Address Country'];
const MAIL_ADDRESS = /^[^\s@,;]+@[^\s@,;]+$/;
const NATIVE_MS = 250;
const OPTIONS_TOLD = 30;

interface NativeOptions {
  texts: string[];
  isMulti: boolean;
  isFree: boolean;
}

/** The dropdown offers nothing that answers the value. */
export class NoOptionError extends Error {}

const log = createPrivateLogger('fill');

/**
 * Chooses an option of a dropdown, native or not, and gives what the page shows for it. Where no option is the value
 * itself, the one that answers it is chosen. The mail address of a recipient need not be one.
 */
export async function selectIn(
  bridge: BrowserBridge,
  profile: Readonly<Record<string, unknown>>,
  { field, value, ref }: SelectParams,
  signal?: AbortSignal,
): Promise<string> {
  log.debug(`select (field=${field}, valueLen=${value.length})`);
  const id = ref ?? (await bridge.resolveByName(field, DROPDOWN_ROLES));
  const isNative = (await bridge.callOnRef(id, isNativeNode)) === true;
  if (isNative) await requireSeen(bridge, id, field, signal); // any other is clicked
  log.debug(`select strategy=${isNative ? 'native' : 'combobox'} (field=${field})`);
  const seen: string[] = [];
  let isOffered = false;
  const pick: Pick = (options, wanted) => {
    seen.push(...options.filter((it) => !seen.includes(it)));
    const option = pickOptionFor(options, wanted, profile, field);
    // Several options may say the value and more, such as the stations of a city. Which is meant is not for us to guess.
    isOffered ||= option !== null || options.some((it) => says(fold(it), fold(wanted)));
    return option;
  };
  const findAgain = async () => {
    await bridge.refreshAddressIndex();
    const [found, ...others] = await bridge.resolveByNameAll(field, DROPDOWN_ROLES);
    return others.length === 0 ? found : undefined;
  };
  const dropdown = new Dropdown(bridge, id, { signal, findAgain });
  const isRecipient = !isNative && MAIL_ADDRESS.test(value) && (await bridge.callOnRef(id, isSeenNode)) === true;
  const entered = isRecipient && (await dropdown.enter(value));
  if (entered) return entered;
  const choose = (wanted: string) =>
    isNative ? chooseNative(bridge, id, dropdown, wanted, pick) : chooseOrRestore(dropdown, wanted, pick);
  const place = placeOfProfile(value, profile);
  const committed = (await choose(value)) || (place === value ? '' : await choose(place));
  if (!committed) {
    log.error(`select did not commit after option-match (field=${field})`);
    const call = `select(field=${JSON.stringify(field)}, valueLen=${value.length})`;
    const message = `${call} did not commit. Options seen: ${JSON.stringify(seen.slice(0, OPTIONS_TOLD))}`;
    throw isOffered ? new Error(message) : new NoOptionError(message);
  }
  log.debug(`select committed (field=${field})`);
  return committed;
}

/** For a value that no option answers: many fields with suggestions take any text. Gives "" where this one does not. */
export async function writeUnlisted(
  bridge: BrowserBridge,
  id: number,
  value: string,
  signal?: AbortSignal,
): Promise<string> {
  if (isFixedAnswer(value) || (await bridge.callOnRef(id, isSeenNode)) !== true) return '';
  const dropdown = new Dropdown(bridge, id, { signal });
  return orRestore(dropdown, () => dropdown.write(value.replace(/\s+/g, ' ').trim()));
}

type Pick = (options: readonly string[], wanted: string) => string | null;

async function chooseNative(
  bridge: BrowserBridge,
  id: number,
  dropdown: Dropdown,
  value: string,
  pick: Pick,
): Promise<string> {
  const { texts, isMulti, isFree } = (await bridge.callOnRef(id, readNativeNode)) as NativeOptions;
  const whole = pick(texts, value) ?? (isFree ? value : null);
  const wanted = isMulti ? splitAnswers(value, texts).map((it) => pick(texts, it)) : [whole];
  for (const option of wanted) {
    if (option === null || !(await bridge.callOnRef(id, setNativeNode, option))) return '';
  }
  await sleep(NATIVE_MS);
  const held = await Promise.all(wanted.map((it) => dropdown.held(it!)));
  return held.includes('') ? '' : held[0]!;
}

function chooseOrRestore(dropdown: Dropdown, value: string, pick: Pick): Promise<string> {
  return orRestore(dropdown, () => chooseListed(dropdown, value, pick));
}

/** A search in an input that also shows the answer takes that away. */
async function orRestore(dropdown: Dropdown, answer: () => Promise<string>): Promise<string> {
  const before = await dropdown.answer();
  const committed = await answer();
  if (committed === '' && before !== '' && (await dropdown.answer()) === '') {
    await chooseListed(dropdown, before, (options, old) => options.find((it) => fold(it) === fold(old)) ?? null);
  }
  return committed;
}

async function chooseListed(dropdown: Dropdown, value: string, pick: Pick): Promise<string> {
  const held = await dropdown.held(value);
  if (held !== '') return held;
  const first = await dropdown.open();
  const isExact = (it: string) => fold(it) === fold(value);
  const exact = pick(first.filter(isExact), value);
  const answers = exact === null && dropdown.isMulti ? splitAnswers(value, first) : [value];
  if (answers.length > 1) {
    let committed = '';
    for (const answer of answers) {
      committed = await chooseListed(dropdown, answer, pick);
      if (committed === '') break;
    }
    return committed;
  }
  const isWhole = first.length > 0 && (isFixedAnswer(value) || isCountryCodeOptions(first));
  const option =
    exact ?? (isWhole ? pick(await dropdown.all(), value) : await search(dropdown, value, pick, first.length > 0));
  const committed = option === null ? '' : await dropdown.choose(option);
  await (committed === '' ? dropdown.forget() : dropdown.leave());
  return committed;
}

/** Joined by ", ", which can also stand in an option. */
export function splitAnswers(value: string, options: readonly string[]): string[] {
  const byLength = options.toSorted((a, b) => b.length - a.length);
  const answers: string[] = [];
  for (let rest = value.trim(); rest !== ''; rest = rest.slice(answers.at(-1)!.length).replace(/^,\s*/, '')) {
    const isNext = (option: string) => fold(`${rest}, `).startsWith(`${fold(option)},`);
    answers.push(byLength.find(isNext) ?? rest.split(', ', 1)[0]!);
  }
  return answers.filter(Boolean);
}

/** A list may show only a part of its options until one types. So what merely answers the value comes after a search. */
async function search(dropdown: Dropdown, value: string, pick: Pick, isListed: boolean): Promise<string | null> {
  let isSearched = true;
  for (const text of searchesFor(value)) {
    const found = await dropdown.search(text, (options) => {
      const option = pick(options, value);
      if (option === null) return null;
      return fold(option) !== fold(value) && says(fold(value), fold(option)) ? 'part' : 'all';
    });
    isSearched = found !== null;
    if (!found) break;
    const option = pick(found, value);
    if (option !== null) return option;
  }
  if (isSearched && !isListed) return null; // any other may only be slow to open
  await dropdown.forget();
  await dropdown.open();
  return pick(await dropdown.all(), value);
}

/** A place is found by its city or by its name in full. */
function searchesFor(value: string): Set<string> {
  if (value.includes(',')) return new Set([...placeSearches(value), value]);
  return new Set([isPlace(value) ? placeName(value) : value]);
}

function pickOptionFor(
  options: readonly string[],
  value: string,
  profile: Readonly<Record<string, unknown>>,
  field: string,
) {
  const exact = options.find((it) => fold(it) === fold(value));
  if (exact !== undefined) return exact;
  if (isCountryCodeOptions(options)) {
    return pickByCountryName(value, options) ?? pickByDiallingCode(value, options, countryIn(profile));
  }
  const pick = (answer: string) => pickComboboxOption(options, answer, field);
  const wanted = placeOfProfile(value, profile);
  if (wanted.includes(',')) {
    // An option that only begins with the city of the profile may be in another state.
    return options[matchPlace(options, wanted)] ?? (wanted === value ? pick(value) : null);
  }
  const name = placeName(value);
  return options.find((it) => placeName(it) === name) ?? pick(isPlace(value) ? name : value);
}

function countryIn(profile: Readonly<Record<string, unknown>>): string | undefined {
  const values = COUNTRY_KEYS.map((key) => profile[key]);
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '')?.trim();
}
