import { normalizeName } from '../../../../shared/normalize-name.ts';
import type { BrowserBridge } from '../browser-bridge.port.ts';
import { shorterNumbers } from '../fill-tools/field-text.ts';
import type { FillPlanItem } from '../fill-tools/fill-actions.ts';
import { pickComboboxOption, says } from '../fill-tools/option-matching.ts';
import type { AdapterScanResult, FieldTarget, FormAdapter, PageFetch } from '../form-adapters/form-adapter.ts';
import { FORM_ADAPTERS } from '../form-adapters/registry.ts';
import { fetchFor, scanPage } from '../form-adapters/scan-page.ts';
import type { PageScan } from '../form-adapters/scan-thread.ts';
import { successorsOf } from './renewed-targets.ts';

interface FieldIndexOptions {
  bridge: BrowserBridge;
  signal: AbortSignal;
  scannedForms?: ScannedForms;
  /** Shared by the tabs of a run: the index whose ids its model was told last. */
  newest?: { index: FieldIndex | null };
  chain?: readonly FormAdapter[];
  fetcher?: PageFetch;
}

/**
 * The documents whose fields a model was told of, also in earlier runs, and those that got a file without that, with their
 * sites. The last is the newest scan.
 */
export type ScannedForms = Set<string>;

/** `label`: of the field, or else the handle itself. */
export type BuiltItem = { label: string } & ({ item: FillPlanItem } | { error: string });

const HAS_LEFT = 'the page has changed since the scan — re-scan the form';

/** Ids of elements and refs of snapshots. Fields that a vendor names have other ids. */
const ELEMENT_ID = /^(?:g:)?f?\d*[:@]|^@?e\d+$/;

/**
 * What the last scan found on a page, and what the ids mean that the model was given. They hold for the document that was
 * scanned: the engine numbers the elements of another one from the start.
 */
export class FieldIndex {
  readonly #options: Required<FieldIndexOptions>;
  readonly #schemas = new Map<string, unknown>();
  #targets = new Map<string, FieldTarget>();
  /** Only for a form that was read by its labels. */
  #targetByLabel = new Map<string, FieldTarget>();
  #conditional = new Set<string>();
  /** The elements that the page has put in the place of others since the scan. */
  #successors = new Map<number, number>();
  #adapter: FormAdapter;
  /** The document that was scanned, or null before the first scan. */
  #document: string | null = null;
  #site = '';
  #hasLeft = false;

  constructor({
    bridge,
    signal,
    scannedForms = new Set(),
    newest = { index: null },
    chain = FORM_ADAPTERS,
    fetcher = fetchFor(signal),
  }: FieldIndexOptions) {
    const last = chain.at(-1);
    if (!last) throw new Error('form adapter chain is empty');
    this.#options = { bridge, signal, scannedForms, newest, chain, fetcher };
    this.#adapter = last;
  }

  /** The one that read the page. */
  get adapter(): FormAdapter {
    return this.#adapter;
  }

  /** For a model, which learns the ids of the fields. */
  async scan(): Promise<{ adapter: string } & Pick<AdapterScanResult, 'fields' | 'coverage'>> {
    const found = await this.#read();
    const { scannedForms, newest } = this.#options;
    newest.index = this;
    scannedForms.delete(this.#document!);
    if (found.fields.length > 0) scannedForms.add(this.#site).add(this.#document!);
    return found;
  }

  /**
   * Reads the page unless that was done before. The ids that a model knows are of its last scan, which may have been in an
   * earlier run: in any other document they stay unknown.
   */
  async ensure(): Promise<void> {
    const { bridge, newest } = this.#options;
    const current = await currentDocument(bridge);
    if (this.#document === current) {
      // An id that the model sends now is of the other tab's scan, where the engine gives the same numbers.
      if (newest.index !== this && newest.index !== null) this.#forget();
      return;
    }
    const isFirst = this.#document === null;
    await this.#read();
    const isNewest = isFirst && [...this.#options.scannedForms].at(-1) === current;
    if (isNewest) newest.index = this;
    else this.#forget();
  }

  /** Forgets the fields once the tab shows another document. */
  async check(): Promise<void> {
    if (this.#document !== null && !(await this.isCurrent())) this.#forget();
  }

  /** Whether the tab still shows the document that was read last, also if the model knows none of its ids. */
  async isCurrent(): Promise<boolean> {
    return this.#document === (await currentDocument(this.#options.bridge));
  }

  /** The page holds a file of the user now, so only `submit` may send it, though the model knows none of its ids. */
  noteUpload(): void {
    const { scannedForms } = this.#options;
    const known = [...scannedForms];
    if (known.includes(this.#document!)) return;
    scannedForms.clear();
    for (const it of [this.#site, this.#document!, ...known]) scannedForms.add(it);
  }

  /** Whether the tab shows a form that was scanned or got a file. */
  async isScanned(): Promise<boolean> {
    const { scannedForms } = this.#options;
    return scannedForms.size > 0 && scannedForms.has(await currentDocument(this.#options.bridge));
  }

  /** Whether the tab shows any page of a site with such a form. */
  async isSiteScanned(): Promise<boolean> {
    const { scannedForms } = this.#options;
    return scannedForms.size > 0 && scannedForms.has(await currentSite(this.#options.bridge));
  }

  /** Fails once the tab shows another document, where the numbers of elements mean others. */
  async requireDocument(): Promise<void> {
    await this.check();
    if (this.#hasLeft) throw new Error(HAS_LEFT);
  }

  /**
   * The element that stands now for one of the scan: some pages build their form anew after each answer. Null when the
   * page has none any more. Fails like `requireDocument`.
   */
  async currentElement(backendId: number): Promise<number | null> {
    const known = this.#successors.get(backendId) ?? backendId;
    const isAttached = this.#options.bridge.callOnRef(known, isAttachedNode).catch(() => false); // it is forgotten
    await this.requireDocument(); // asked in one go: a busy engine takes its time for each answer
    if ((await isAttached) || !this.targets().some((it) => elementsOf(it).includes(backendId))) return known;
    const { targets } = await this.#scan();
    this.#successors = successorsOf(this.targets(), [...targets.values()]);
    return this.#successors.get(backendId) ?? null;
  }

  target(handle: string): FieldTarget | undefined {
    return this.#targets.get(handle);
  }

  targets(): FieldTarget[] {
    return [...this.#targets.values()];
  }

  /** What fills the field with the value, or why nothing can. The reason never repeats the value. */
  buildItem(handle: string, value: string): BuiltItem {
    const target = this.target(handle);
    return target ? itemFor(target, value) : this.#itemByLabel(handle, value);
  }

  #itemByLabel(handle: string, value: string): BuiltItem {
    const refuse = (error: string) => ({ label: handle, error });
    if (this.#hasLeft) return refuse(HAS_LEFT);
    if (this.#conditional.has(handle)) {
      return refuse('field is conditional and not rendered yet; answer the question it depends on, then re-scan');
    }
    if (ELEMENT_ID.test(handle)) {
      const current = JSON.stringify(this.targets().map(({ id, label }) => ({ id, label })));
      return refuse(
        `Unknown scan_form ID. Snapshot refs such as e102 are only for page actions, not filling. Retry with the id for the intended field from this current scan: ${current}. If the field is absent, re-scan the form.`,
      );
    }
    const action = this.#targetByLabel.get(normalizeName(handle))?.action ?? 'type';
    return { label: handle, item: { field: handle, action, value } };
  }

  async #read() {
    const current = await currentDocument(this.#options.bridge);
    if (this.#document !== null && this.#document !== current) this.#forget(); // the scan may fail
    this.#document = current;
    this.#site = await currentSite(this.#options.bridge);
    const { fields, targets, adapter, coverage } = await this.#scan();
    this.#hasLeft = false;
    this.#successors = new Map();
    this.#adapter = this.#options.chain.find(({ id }) => id === adapter)!;
    this.#targets = targets;
    const byLabel = [...targets.values()].reverse().map((it) => [normalizeName(it.label), it] as const);
    this.#targetByLabel = new Map(adapter === 'legacy' ? byLabel : []);
    this.#conditional = new Set(fields.filter((it) => it.conditional && !targets.has(it.id)).map(({ id }) => id));
    return { fields, adapter, ...(coverage && { coverage }) };
  }

  #scan(): Promise<PageScan> {
    return scanPage({ ...this.#options, schemas: this.#schemas });
  }

  #forget(): void {
    this.#hasLeft = true;
    this.#targets = new Map();
    this.#targetByLabel = new Map();
    this.#conditional = new Set();
  }
}

/** Of all documents that any tab shows, each has a name of its own. */
export async function currentDocument(bridge: BrowserBridge): Promise<string> {
  const { frameTree } = await bridge.cdpSend('Page.getFrameTree');
  return frameTree.frame.loaderId;
}

/** Its domain, or for an address without one, such as that of a local server, the origin. */
async function currentSite(bridge: BrowserBridge): Promise<string> {
  const { frameTree } = await bridge.cdpSend('Page.getFrameTree');
  return frameTree.frame.domainAndRegistry || frameTree.frame.securityOrigin;
}

function itemFor(target: FieldTarget, whole: string): BuiltItem {
  const { id, label, action, maxLength, optionTargets, optionTextToId, backendId, css } = target;
  if (target.needsInput) {
    return { label, error: 'field needs manual input — do not guess its question or widget behavior' };
  }
  const value = [whole, ...shorterNumbers(whole)].find((it) => it.length <= (maxLength ?? Infinity));
  if (value === undefined) {
    return { label, error: `value exceeds the field's ${maxLength} character limit` };
  }
  const item = { id, field: label, action, value };
  if (!optionTargets || !optionTextToId) {
    return { label, item: { ...item, ...(backendId !== undefined && { backendId }), ...(css && { css }) } };
  }
  const answer = optionTextToId.has(normalizeName(value)) ? value : onlyOptionFor(value, target);
  const optionBackendId = optionTargets.get(optionTextToId.get(normalizeName(answer)) ?? '');
  if (optionBackendId !== undefined) return { label, item: { ...item, value: answer, optionBackendId } };
  return { label, error: `value matches none of the ${optionTargets.size} options for this field` };
}

/** Groups also answer in sentences, such as "Yes, I am". The model cannot choose for a value that it may not see. */
function onlyOptionFor(value: string, { label, options = [], role }: FieldTarget): string {
  const option = pickComboboxOption(options, value, label) ?? '';
  const others = options.filter((it) => it !== option);
  // Such as "SQL" in "Python, SQL".
  const isNamed = (it: string) => role === 'checkbox-group' && says(value.toLowerCase(), it.trim().toLowerCase());
  return pickComboboxOption(others, value, label) === null && !others.some(isNamed) ? option : '';
}

function elementsOf({ backendId, optionTargets }: FieldTarget): (number | undefined)[] {
  return [backendId, ...(optionTargets?.values() ?? [])];
}

/** Runs in the page. A frame that has gone on leaves its old elements behind. */
function isAttachedNode(this: { isConnected: boolean; ownerDocument: { defaultView: unknown } }): boolean {
  return this.isConnected && this.ownerDocument.defaultView !== null;
}
