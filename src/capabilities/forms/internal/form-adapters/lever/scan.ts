import { createLogger } from '../../../../../platform/logging/index.ts';
import { normalizeName } from '../../../../../shared/normalize-name.ts';
import { computeCoverage, excludedElements, formControls } from '../coverage.ts';
import { attributeSelector, formatIdSelector } from '../css-text.ts';
import {
  ACTION_FOR_ROLE,
  type AdapterScanResult,
  type FieldRole,
  type FieldTarget,
  type FormField,
} from '../form-adapter.ts';
import { type Control, clean } from '../page-controls/control.ts';
import type { PageDocument, PageElement } from '../page-document.ts';
import { backendIds, roleForRenderedControl } from '../rendered-control.ts';
import {
  findFormRoot,
  type LeverCardField,
  type LeverStandardField,
  parseLeverForm,
  SURVEY_LOCATION_SELECTOR,
} from './apply-page.ts';
import exclusions from './exclusions.json' with { type: 'json' };

const ROLE_FOR_STANDARD: Record<LeverStandardField['kind'], FieldRole> = {
  resume: 'file',
  name: 'text',
  email: 'text',
  phone: 'text',
  location: 'text',
  org: 'text',
  url: 'text',
  comments: 'textarea',
  consent: 'checkbox',
  eeo: 'select',
  'opportunity-location': 'select',
  'survey-location': 'select',
  pronouns: 'checkbox-group',
};
const ROLE_FOR_CARD_TYPE: Record<LeverCardField['type'], FieldRole> = {
  text: 'text',
  date: 'text',
  university: 'text',
  unknown: 'text',
  textarea: 'textarea',
  dropdown: 'select',
  'multiple-choice': 'radio-group',
  'multiple-select': 'checkbox-group',
  file: 'file',
};

interface Entry {
  field: FormField;
  /** Missing while the page hides the control. */
  target?: FieldTarget;
}

const log = createLogger('lever');

/** The questions that every posting has first, then those of the company, then what else the page asks. */
export function scanLever({ controls, dom }: { controls: readonly Control[]; dom: PageDocument }): AdapterScanResult {
  const formRoot = findFormRoot(dom);
  if (!formRoot) {
    log.debug('lever scan: no form root');
    return { fields: [], targets: new Map() };
  }
  const { standard, cards } = parseLeverForm(dom);
  const reader = new EntryReader(dom, controls);
  const entries = [
    ...standard.map((field) => reader.standard(field)),
    ...reader.customPronouns(),
    ...cards.map((field) => reader.card(field)),
  ];
  const names = new Set([...standard, ...cards].map(({ name }) => name));
  const excluded = excludedElements(formRoot, [...exclusions, SURVEY_LOCATION_SELECTOR]);
  const rest = formControls(formRoot).filter((element) => {
    return !excluded.has(element) && !names.has(element.getAttribute('name') || element.id);
  });
  const rendered = rest.map((element, at) => reader.rendered(element, at));

  const targets = new Map(
    [...entries, ...rendered].flatMap(({ target }) => (target ? [[target.id, target] as const] : [])),
  );
  const conditional = entries.filter(({ target }) => !target).length;
  const coverage = computeCoverage({ formRoot, result: { targets }, exclusions, schema: entries.length, conditional });
  log.debug(
    `lever scan: ${entries.length + rendered.length} fields (schema=${entries.length}, conditional=${conditional})`,
  );
  if (coverage.unseen > 0) {
    log.warn(`lever scan: ${coverage.unseen} unseen controls: ${coverage.unseenIds.join(', ')}`);
  }
  return { fields: [...entries, ...rendered].map(({ field }) => field), targets, coverage };
}

class EntryReader {
  readonly #dom: PageDocument;
  readonly #idOf: (element: PageElement) => { backendId?: number };

  constructor(dom: PageDocument, controls: readonly Control[]) {
    this.#dom = dom;
    this.#idOf = backendIds(controls);
  }

  standard({ kind, name, label, required, options }: LeverStandardField): Entry {
    const role = ROLE_FOR_STANDARD[kind];
    const css = kind === 'survey-location' ? SURVEY_LOCATION_SELECTOR : attributeSelector('name', name);
    const shared = { id: name, label, role, ...(required && { required }) };
    if (kind === 'pronouns') return this.#group(shared, options);
    const entry = this.#single(shared, css, options);
    if (kind !== 'location') return entry;
    // People type it, and the page takes nothing but one of its own suggestions.
    const target = {
      ...entry.target!,
      role: 'select',
      action: 'select',
      widget: 'typeahead',
      optionsTruncated: true,
    } as const;
    return { ...entry, target };
  }

  customPronouns(): Entry[] {
    const element = this.#dom.querySelector('#customPronounsTextField');
    if (!element) return [];
    const shared = { id: 'lv:custom-pronouns', label: 'Custom pronouns', role: 'text' } as const;
    return [isHidden(element) ? hiddenEntry(shared) : this.#single(shared, '#customPronounsTextField')];
  }

  card({ name, type, text, required, options }: LeverCardField): Entry {
    const css = attributeSelector('name', name);
    const element = this.#dom.querySelector(css);
    const role = ROLE_FOR_CARD_TYPE[type];
    const shared = { id: name, label: text, role, ...(required && { required }) };
    if (element && isHidden(element)) return hiddenEntry({ ...shared, ...(options.length > 0 && { options }) });
    if (role === 'radio-group' || role === 'checkbox-group') return this.#group(shared, options);
    // A picker of its own stands beside the field, and only what is chosen there counts.
    const siblings = [...(element?.parentElement?.children ?? [])];
    const isPicker =
      /^(?:university|unknown)$/.test(type) && siblings.some((it) => it.classList.contains('dropdown-container'));
    return this.#single({ ...shared, ...(isPicker && { needsInput: true }) }, css, options);
  }

  /** What neither the standard questions nor the cards explain. */
  rendered(element: PageElement, at: number): Entry {
    const name = element.getAttribute('name');
    const id = name || element.id;
    const label = clean(this.#labelOf(element));
    const role = roleForRenderedControl(element);
    const css = name ? attributeSelector('name', name) : id ? formatIdSelector(id) : undefined;
    const shared = { id: id || `sweep-${at + 1}`, label, role, ...(!id && { needsInput: true }) };
    const target = { ...shared, action: ACTION_FOR_ROLE[role], ...this.#idOf(element), ...(css && { css }) };
    return { field: shared, target: { ...target, provenance: 'rendered' } };
  }

  #labelOf(element: PageElement): string {
    const label = element.id ? this.#dom.querySelector(`label${attributeSelector('for', element.id)}`) : null;
    const wrapping = element.closest('label');
    return element.getAttribute('aria-label') || label?.textContent || wrapping?.textContent || '';
  }

  #single(shared: Omit<FormField, 'options'>, css: string, options: readonly string[] = []): Entry {
    const element = this.#dom.querySelector(css);
    const field = { ...shared, ...(options.length > 0 && { options }) };
    const target = { ...field, action: ACTION_FOR_ROLE[shared.role], ...(element && this.#idOf(element)), css };
    return { field, target: { ...target, provenance: 'schema' } };
  }

  /** Options with the same text stay apart by their number. */
  #group(shared: Omit<FormField, 'options'>, texts: readonly string[]): Entry {
    const members = [...this.#dom.querySelectorAll(`input${attributeSelector('name', shared.id)}`)].filter(
      (it) => it.id !== 'customPronounsTextField',
    );
    const custom = shared.id === 'pronouns' ? this.#dom.querySelector('#customPronounsOption') : null;
    const options = texts.map((text, at) => {
      const occurrence = texts.slice(0, at).filter((it) => normalizeName(it) === normalizeName(text)).length + 1;
      const element = members[at] ?? custom;
      const { backendId } = element ? this.#idOf(element) : {};
      return { id: occurrence === 1 ? text : `${text} #${occurrence}`, text, backendId };
    });
    const field = { ...shared, options: options.map(({ id, text }) => ({ id, text })) };
    return {
      field,
      target: {
        ...shared,
        action: ACTION_FOR_ROLE[shared.role],
        optionTargets: new Map(
          options.flatMap(({ id, backendId }) => (backendId === undefined ? [] : [[id, backendId]])),
        ),
        optionTextToId: new Map(options.toReversed().map(({ id, text }) => [normalizeName(text), id])),
        options: texts,
        provenance: 'schema',
      },
    };
  }
}

function hiddenEntry(field: FormField): Entry {
  return { field: { ...field, conditional: true } };
}

/** The page hides a section with all that is in it. */
function isHidden(element: PageElement): boolean {
  for (let it: PageElement | null = element; it; it = it.parentElement) {
    if (it.classList.contains('hidden') || /display:\s*none/i.test(it.getAttribute('style') ?? '')) return true;
  }
  return false;
}
