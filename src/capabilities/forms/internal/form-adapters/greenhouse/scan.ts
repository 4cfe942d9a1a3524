import { createLogger } from '../../../../../platform/logging/index.ts';
import { normalizeName } from '../../../../../shared/normalize-name.ts';
import { computeCoverage, excludedElements, formControls } from '../coverage.ts';
import { attributeSelector } from '../css-text.ts';
import {
  ACTION_FOR_ROLE,
  type AdapterScanResult,
  type FieldRole,
  type FieldTarget,
  type FormField,
} from '../form-adapter.ts';
import { type Control, clean } from '../page-controls/control.ts';
import type { PageDocument, PageElement } from '../page-document.ts';
import { roleForRenderedControl } from '../rendered-control.ts';
import type { GreenhouseQuestion, GreenhouseSchemaField } from './embed-schema.ts';
import exclusions from './exclusions.json' with { type: 'json' };

interface ScanInput {
  controls: readonly Control[];
  dom: PageDocument;
  questions?: readonly GreenhouseQuestion[] | undefined;
}

interface Entry {
  field: FormField;
  /** Missing while the page does not show the control. */
  target?: FieldTarget;
}

/** What the page shows for one field: a control, or the checkboxes of one question. */
type Shown = [PageElement, ...PageElement[]];

/** What the vendor's definition knows of a field. */
interface Definition {
  question: GreenhouseQuestion;
  field: GreenhouseSchemaField;
  /** Another field can answer the same question. */
  hasAlternative: boolean;
}

type Shared = Omit<FormField, 'role' | 'options'> & { options?: readonly string[] };
type Provenance = NonNullable<FieldTarget['provenance']>;

const ROLES: Record<string, FieldRole> = {
  textarea: 'textarea',
  input_file: 'file',
  multi_value_single_select: 'select',
  multi_value_multi_select: 'select',
};

const log = createLogger('greenhouse');

/** The questions of the job first, then what only the page has. */
export function scanGreenhouse({ controls, dom, questions = [] }: ScanInput): AdapterScanResult {
  const formRoot = findFormRoot(dom);
  if (!formRoot) {
    log.debug('greenhouse scan: no form root');
    return { fields: [], targets: new Map() };
  }
  const excluded = excludedElements(formRoot, exclusions);
  const elements = formControls(formRoot).filter((it) => !excluded.has(it) && nameOf(it) !== '');
  const shown = Map.groupBy(elements, nameOf) as Map<string, Shown>;
  const reader = new EntryReader(dom, controls);

  const defined = definitionsFor(questions, shown).map((definition) => {
    const { field } = definition;
    const found = shown.get(foldName(field.name));
    return found ? reader.entry(`gh:${field.name}`, found, definition) : conditionalEntry(definition);
  });
  const known = new Set(questions.flatMap(({ fields }) => fields.map(({ name }) => foldName(name))));
  const rendered = [...shown].filter(([name]) => !known.has(name));
  const entries = [...defined, ...rendered.map(([name, found]) => reader.entry(found[0].id || name, found))];

  const targets = new Map(entries.flatMap(({ target }) => (target ? [[target.id, target] as const] : [])));
  const conditional = entries.filter(({ target }) => !target).length;
  const schema = defined.length;
  const coverage = computeCoverage({ formRoot, result: { targets }, exclusions, schema, conditional });
  log.debug(
    `greenhouse scan: ${entries.length} fields (schema=${schema}, conditional=${conditional}, unseen=${coverage.unseen})`,
  );
  if (coverage.unseen > 0) {
    log.warn(`greenhouse scan: ${coverage.unseen} unseen controls: ${coverage.unseenIds.join(', ')}`);
  }
  return { fields: entries.map(({ field }) => field), targets, coverage };
}

function findFormRoot(dom: PageDocument): PageElement | null | undefined {
  const isApplication = (form: PageElement) => form.querySelector('[id="first_name"]');
  return dom.querySelector('form#application-form') ?? [...dom.querySelectorAll('form')].find(isApplication);
}

/** Checkboxes of one question share their name. */
function nameOf(element: PageElement): string {
  const name = element.getAttribute('name') ?? '';
  return foldName(isToggle(element) ? name || element.id : element.id || name);
}

/** The definition has `candidate_location` where the page has `candidate-location`. */
function foldName(name: string): string {
  return name.replaceAll('-', '_');
}

function isToggle(element: PageElement): boolean {
  return /^(?:checkbox|radio)$/.test(roleForRenderedControl(element));
}

/** The fields that the page shows, or will show after another answer. */
function definitionsFor(questions: readonly GreenhouseQuestion[], shown: ReadonlyMap<string, Shown>): Definition[] {
  const isShown = ({ name }: GreenhouseSchemaField) => shown.has(foldName(name));
  const sections = new Set(questions.filter(({ fields }) => fields.some(isShown)).map(({ section }) => section));
  return questions
    .filter(({ section }) => sections.has(section)) // a company can ask questions of its own in place of a whole one
    .flatMap((question) => {
      // The text that can take the place of a file appears once the user wants it.
      const found = question.fields.filter(isShown);
      const fields = found.length > 0 ? found : question.fields;
      return fields.map((field) => ({ question, field, hasAlternative: fields.length === 2 }));
    });
}

function conditionalEntry(definition: Definition): Entry {
  const { question, field, hasAlternative } = definition;
  const label = hasAlternative && field.type === 'textarea' ? `${question.label} (text)` : question.label;
  const role = ROLES[field.type] ?? 'text';
  return { field: { id: `gh:${field.name}`, label, role, ...traitsOf(definition), conditional: true } };
}

function traitsOf({ question, field, hasAlternative }: Definition) {
  return {
    ...(question.required && { required: true }),
    ...(field.type === 'multi_value_multi_select' && { selectionMode: 'multiple' as const }),
    ...(field.options.length > 0 && { options: field.options }),
    ...(hasAlternative && { requiredAlternativeGroup: `gh:${question.label}` }),
  };
}

class EntryReader {
  readonly #dom: PageDocument;
  readonly #controls: ReadonlyMap<PageElement | undefined, Control>;

  constructor(dom: PageDocument, controls: readonly Control[]) {
    this.#dom = dom;
    this.#controls = new Map(controls.map((control) => [control.element, control]));
  }

  entry(id: string, elements: Shown, definition?: Definition): Entry {
    const [element] = elements;
    const caption = this.#captionOf(element);
    const isGroup = isToggle(element) && (elements.length > 1 || caption !== '');
    const shownLabel = isGroup ? caption : this.#labelOf(element, caption);
    const shared = {
      ...{ id, label: withoutMarks(shownLabel) || (definition?.question.label ?? '') },
      ...(isRequired(element, shownLabel) && { required: true }),
      ...(definition && traitsOf(definition)),
    };
    const provenance = definition ? 'schema' : 'rendered';
    return isGroup ? this.#group(shared, elements, provenance) : this.#single(shared, element, provenance);
  }

  #single(shared: Shared, element: PageElement, provenance: Provenance): Entry {
    const { backendId, options = [], optionsTruncated } = this.#controls.get(element) ?? {};
    const isList = element.closest('.select__control') !== null;
    const field: Shared & Pick<FormField, 'role'> = {
      role: isList ? 'select' : roleForRenderedControl(element),
      ...(options.length > 0 && { options }),
      ...(optionsTruncated && { optionsTruncated }),
      ...(element.closest('.select__value-container--is-multi') && { selectionMode: 'multiple' }),
      ...shared,
    };
    const widget = isList ? 'react-select' : element.closest('.iti') ? 'phone' : undefined;
    const css = element.id ? attributeSelector('id', element.id) : attributeSelector('name', nameIn(element));
    const target = { ...field, action: ACTION_FOR_ROLE[field.role], css, provenance };
    return { field, target: { ...target, ...(backendId !== undefined && { backendId }), ...(widget && { widget }) } };
  }

  #group(shared: Shared, elements: Shown, provenance: Provenance): Entry {
    const role = roleForRenderedControl(elements[0]) === 'radio' ? 'radio-group' : 'checkbox-group';
    const options = elements.map((element) => ({
      id: element.id,
      text: withoutMarks(this.#labelOf(element)),
      element,
    }));
    const optionTargets = options.flatMap(({ id, element }) => {
      const { backendId } = this.#controls.get(element) ?? {};
      return backendId === undefined ? [] : [[id, backendId] as const];
    });
    return {
      field: { ...shared, role, options: options.map(({ id, text }) => ({ id, text })) },
      target: {
        ...{ ...shared, role, action: ACTION_FOR_ROLE[role], provenance },
        css: attributeSelector('name', nameIn(elements[0])),
        options: options.map(({ text }) => text),
        optionTargets: new Map(optionTargets),
        optionTextToId: new Map(options.map(({ id, text }) => [normalizeName(text), id])),
      },
    };
  }

  /** The question of a file or of checkboxes. Their own labels only name the ways to answer it. */
  #captionOf(element: PageElement): string {
    if (!/^(?:checkbox|radio|file|textarea)$/.test(roleForRenderedControl(element))) return '';
    const box = element.closest('fieldset, [role="group"]');
    const id = box?.getAttribute('aria-labelledby');
    const caption = id ? this.#dom.querySelector(attributeSelector('id', id)) : box?.querySelector('legend');
    return clean(caption?.textContent);
  }

  #labelOf(element: PageElement, caption = ''): string {
    if (caption) return element.localName === 'textarea' ? `${withoutMarks(caption)} (text)` : caption;
    const label = element.id && this.#dom.querySelector(`label${attributeSelector('for', element.id)}`);
    return clean(
      label ? label.textContent : (element.closest('label')?.textContent ?? element.getAttribute('aria-label')),
    );
  }
}

function nameIn(element: PageElement): string {
  return element.getAttribute('name') ?? '';
}

function withoutMarks(label: string): string {
  return label.replace(/\s*(?:\*+|\(optional\))$/i, '');
}

function isRequired(element: PageElement, label: string): boolean {
  const box = element.closest('fieldset, [role="group"]');
  return label.endsWith('*') || [element, box].some((it) => it?.getAttribute('aria-required') === 'true');
}
