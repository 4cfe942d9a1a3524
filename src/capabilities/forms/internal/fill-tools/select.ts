import { setTimeout as sleep } from 'node:timers/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import {
  clearFilterIfPresent,
  clickSelectOptionNode,
  focusSelectNode,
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
const KEY_DELAY_MS = 10;
const FILTER_MS = 250;
const COMMIT_MS = 150;
const NATIVE_MS = 250;
const OPEN_MS = 200;
const OPTIONS_TOLD = 30;

const log = createLogger('fill');

/**
 * Chooses an option of a dropdown, native or not, and gives what the page has taken. Where no option is the value itself,
 * the one that answers it is chosen. Enter is never pressed: it could send the form.
 */
export async function selectIn(
  bridge: BrowserBridge,
  { instructions, profile }: FillExecutionContext,
  { field, value, ref }: SelectParams,
): Promise<string> {
  log.debug(`select (field=${field}, valueLen=${value.length})`);
  const id = ref ?? (await bridge.resolveByName(field, SELECT_ROLES));
  const dropdown = new Dropdown(bridge, id);
  const isNative = (await dropdown.focus()) === 'SELECT';
  const choose = (text: string) => (isNative ? dropdown.set(text) : dropdown.typeAndClick(text));
  log.debug(`select strategy=${isNative ? 'native' : 'combobox'} (field=${field})`);

  let committed = await choose(value);
  if (!committed) {
    log.warn(`select: value did not commit, escalating to option-match (field=${field})`);
    const options = isNative ? await dropdown.options() : await dropdown.openedOptions();
    log.debug(`select: read ${options.length} options (field=${field})`);
    const country = isCountryCodeOptions(options) && countryIn(profile);
    const option = pickComboboxOption(options, country || value);
    if (option !== null) committed = await choose(option);
    if (!committed) {
      log.error(`select did not commit after option-match (field=${field})`);
      const seen = JSON.stringify(options.slice(0, OPTIONS_TOLD));
      const call = `select(field=${JSON.stringify(field)}, valueLen=${value.length})`;
      throw new Error(`${call} did not commit. Options seen: ${seen}`);
    }
  }
  log.debug(`select committed (field=${field})`);
  instructions.push(instructionFor(field, { action: 'select', value, actualValue: committed }));
  return committed;
}

class Dropdown {
  readonly #bridge: BrowserBridge;
  readonly #id: number;

  constructor(bridge: BrowserBridge, id: number) {
    this.#bridge = bridge;
    this.#id = id;
  }

  async focus(): Promise<string> {
    const tag = await this.#bridge.callOnRef(this.#id, focusSelectNode);
    if (!tag) throw new Error('field cannot be focused — re-scan the form');
    return tag as string;
  }

  async options(): Promise<string[]> {
    return ((await this.#bridge.callOnRef(this.#id, readSelectOptionsNode)) as string[] | undefined) ?? [];
  }

  /** The whole list of a menu that was filtered. */
  async openedOptions(): Promise<string[]> {
    await this.focus();
    await clearFilterIfPresent(this.#bridge, this.#id);
    await this.#bridge.keyboardPress('ArrowDown');
    await sleep(OPEN_MS);
    return this.options();
  }

  /** For a native select. Gives what is chosen then, or "" if that is not this text. */
  async set(text: string): Promise<string> {
    if (!(await this.#bridge.callOnRef(this.#id, setNativeSelectNode, text))) return '';
    await sleep(NATIVE_MS);
    return this.#committed(text);
  }

  /** For any other dropdown. What is typed opens and filters its menu. */
  async typeAndClick(text: string): Promise<string> {
    await this.focus();
    await clearFilterIfPresent(this.#bridge, this.#id);
    await this.#bridge.keyboardType(text, { delay: KEY_DELAY_MS });
    await sleep(FILTER_MS);
    if (!(await this.#bridge.callOnRef(this.#id, clickSelectOptionNode, text))) return '';
    await sleep(COMMIT_MS);
    return this.#committed(text);
  }

  async #committed(text: string): Promise<string> {
    const committed = ((await this.#bridge.callOnRef(this.#id, readSelectCommittedNode)) as string | undefined) ?? '';
    return fold(committed) === fold(text) && !/^(?:select(?:\.{3})?)?$/.test(fold(committed)) ? committed : '';
  }
}

/** What identifies an option that ends in a dialling code: several countries share one. */
function countryIn(profile: FillExecutionContext['profile'] = {}): string | undefined {
  const values = COUNTRY_KEYS.map((key) => profile[key]);
  return values.find((value): value is string => typeof value === 'string' && value.trim() !== '')?.trim();
}

function fold(text: string): string {
  return text.trim().replace(/\s+/g, ' ').toLowerCase();
}
