/*
 * Turns a Greenhouse application page into fields and targets by joining the page's controls with
 * the vendor's question definitions. Controls are grouped under a folded name, which is also how a
 * defined field finds them. Defined fields that are on the page go through EntryReader, those not
 * yet there become conditional entries, and controls without a definition are read from the markup
 * alone. The vendor result takes both lists, the defined ones apart from the rendered ones.
 */
import { excludedElements, formControls } from '../coverage.ts';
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
import { labelOf, roleForRenderedControl } from '../rendered-control.ts';
import { type Entry, groupEntry, noForm, vendorResult } from '../vendor-scan.ts';
import type { GreenhouseQuestion, GreenhouseSchemaField } from './embed-schema.ts';
import exclusions from './exclusions.json' with { type: 'json' };

interface ScanInput {
  controls: readonly Control[];
  dom: PageDocument;
  questions?: readonly GreenhouseQuestion[] | undefined;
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

/**
 * Role and options differ between a single control and a group, whose options are pairs of id and
 * text, so each adds its own.
 */
type Shared = Omit<FormField, 'role' | 'options'> & { options?: readonly string[] };
type Provenance = NonNullable<FieldTarget['provenance']>;

/**
 * Needed only for fields that are not on the page yet. A control on the page tells its own role,
 * and a type missing here counts as text.
 */
const ROLES: Record<string, FieldRole> = {
  textarea: 'textarea',
  input_file: 'file',
  multi_value_single_select: 'select',
  multi_value_multi_select: 'select',
};

/** The questions of the job first, then what only the page has. */
export function scanGreenhouse({ controls, dom, questions = [] }: ScanInput): AdapterScanResult {
  const formRoot = findFormRoot(dom);
  if (!formRoot) return noForm('greenhouse');
  const excluded = excludedElements(formRoot, exclusions);
  // A control with neither name nor id is dropped, since nothing could match it to a question or
  // select it later.
  const elements = formControls(formRoot).filter((it) => !excluded.has(it) && nameOf(it) !== '');
  // groupBy makes a group only for an element it has, so no list is empty and the cast to Shown
  // holds.
  const shown = Map.groupBy(elements, nameOf) as Map<string, Shown>;
  const reader = new EntryReader(dom, controls);

  const defined = definitionsFor(questions, shown, dom).map((definition) => {
    const { field } = definition;
    const found = shown.get(foldName(field.name));
    return found ? reader.entry(found, definition) : conditionalEntry(definition);
  });
  // Folded like the keys of shown, or candidate-location would come a second time as a field
  // without a definition.
  const known = new Set(questions.flatMap(({ fields }) => fields.map(({ name }) => foldName(name))));
  const rest = [...shown].filter(([name]) => !known.has(name));
  const rendered = rest.map(([, found]) => reader.entry(found));
  return vendorResult({ vendor: 'greenhouse', formRoot, exclusions, defined, rendered });
}

/**
 * The form's own id decides. Failing that, the first form with a first_name element is taken,
 * which passes over search or newsletter forms.
 */
function findFormRoot(dom: PageDocument): PageElement | null | undefined {
  const isApplication = (form: PageElement) => form.querySelector('[id="first_name"]');
  return dom.querySelector('form#application-form') ?? [...dom.querySelectorAll('form')].find(isApplication);
}

/** Checkboxes of one question share their name. */
function nameOf(element: PageElement): string {
  const name = element.getAttribute('name') ?? '';
  // A text input goes by its id first. Checkboxes go by name, as their ids differ: question_1[]_0
  // and question_1[]_1 both fall under question_1[].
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
function definitionsFor(
  questions: readonly GreenhouseQuestion[],
  shown: ReadonlyMap<string, Shown>,
  dom: PageDocument,
): Definition[] {
  const isShown = ({ name }: GreenhouseSchemaField) => shown.has(foldName(name));
  /** The name of a file stands where its input was. */
  const isGiven = ({ name }: GreenhouseSchemaField) =>
    dom.querySelector(attributeSelector('id', `upload-label-${name}`));
  // A section counts as present once one of its fields is on the page. Questions of absent
  // sections are left out instead of being announced as conditional.
  const sections = new Set(questions.filter(({ fields }) => fields.some(isShown)).map(({ section }) => section));
  return questions
    .filter(({ section }) => sections.has(section)) // a company can ask questions of its own in place of a whole one
    .flatMap((question) => {
      // The text that can take the place of a file appears once the user wants it.
      const found = question.fields.filter(isShown);
      // Three cases: fields on the page are taken alone; if none is there but a file was already
      // given, the question is answered and yields nothing; otherwise all its fields are expected
      // later.
      const fields = found.length > 0 ? found : question.fields.some(isGiven) ? [] : question.fields;
      // Counted after the choice above: a file input whose textarea is not on the page yet has no
      // alternative.
      return fields.map((field) => ({ question, field, hasAlternative: fields.length === 2 }));
    });
}

function conditionalEntry(definition: Definition): Entry {
  const { question, field, hasAlternative } = definition;
  const label = hasAlternative && field.type === 'textarea' ? `${question.label} (text)` : question.label;
  const role = ROLES[field.type] ?? 'text';
  // No target, because there is no control on the page to act on.
  return { field: { id: `gh:${field.name}`, label, role, ...traitsOf(definition), conditional: true } };
}

/**
 * A trait that does not apply leaves out its key, so spreading the result never overwrites what
 * the page told with undefined.
 */
function traitsOf({ question, field, hasAlternative }: Definition) {
  return {
    ...(question.required && { required: true }),
    ...(field.type === 'multi_value_multi_select' && { selectionMode: 'multiple' as const }),
    ...(field.options.length > 0 && { options: field.options }),
    ...(hasAlternative && { requiredAlternativeGroup: `gh:${question.label}` }),
  };
}

/**
 * Reads entries from the page's elements, adding what the live controls know, such as options and
 * backend ids. A control is found by the identity of its element, so both must come from the same
 * DOM.
 */
class EntryReader {
  readonly #dom: PageDocument;
  readonly #controls: ReadonlyMap<PageElement | undefined, Control>;

  constructor(dom: PageDocument, controls: readonly Control[]) {
    this.#dom = dom;
    this.#controls = new Map(controls.map((control) => [control.element, control]));
  }

  entry(elements: Shown, definition?: Definition): Entry {
    const [element] = elements;
    const caption = this.#captionOf(element);
    // A lone checkbox with a question above it is a group of one, while a lone one without, such
    // as a consent box, is a field of its own.
    const isGroup = isToggle(element) && (elements.length > 1 || caption !== '');
    // A group without a caption gets no label from its first box, as that names only an option.
    // The label of the definition steps in below.
    const shownLabel = caption || (isGroup ? '' : labelOf(this.#dom, element));
    const label = withoutMarks(shownLabel) || (definition?.question.label ?? '');
    const isInPlaceOfFile = caption !== '' && element.localName === 'textarea';
    const id = isGroup ? nameIn(element) : element.id || nameIn(element);
    // The traits of the definition come last and win. They can add required but not remove it, so
    // an asterisk on the page is enough.
    const shared = {
      id: definition ? `gh:${definition.field.name}` : id,
      label: isInPlaceOfFile ? `${label} (text)` : label,
      ...(isRequired(element, shownLabel) && { required: true }),
      ...(definition && traitsOf(definition)),
    };
    const provenance = definition ? 'schema' : 'rendered';
    return isGroup ? this.#group(shared, elements, provenance) : this.#single(shared, element, provenance);
  }

  #single(shared: Shared, element: PageElement, provenance: Provenance): Entry {
    const { backendId, options = [], optionsTruncated } = this.#controls.get(element) ?? {};
    // react-select puts its input inside this element. By its own markup the input would not be
    // known as a list.
    const isList = element.closest('.select__control') !== null;
    const field: Shared & Pick<FormField, 'role'> = {
      role: isList ? 'select' : roleForRenderedControl(element),
      ...(options.length > 0 && { options }),
      ...(optionsTruncated && { optionsTruncated }),
      ...(element.closest('.select__value-container--is-multi') && { selectionMode: 'multiple' }),
      ...shared,
    };
    const widget = isList ? 'react-select' : element.closest('.iti') ? 'phone' : undefined;
    // The id picks out one control. The name is the fallback, and it exists because nameless
    // controls were dropped earlier.
    const css = element.id ? attributeSelector('id', element.id) : attributeSelector('name', nameIn(element));
    const target = { ...field, action: ACTION_FOR_ROLE[field.role], css, provenance };
    return { field, target: { ...target, ...(backendId !== undefined && { backendId }), ...(widget && { widget }) } };
  }

  #group(shared: Shared, elements: Shown, provenance: Provenance): Entry {
    const role = roleForRenderedControl(elements[0]) === 'radio' ? 'radio-group' : 'checkbox-group';
    const options = elements.map((element) => {
      const { backendId } = this.#controls.get(element) ?? {};
      const text = withoutMarks(labelOf(this.#dom, element));
      // A box without an id goes by its text.
      return { id: element.id || text, text, ...(backendId !== undefined && { backendId }) };
    });
    // Matches all boxes of the question, since they share the name.
    const css = attributeSelector('name', nameIn(elements[0]));
    return groupEntry({ ...shared, role }, options, { css, provenance });
  }

  /** The question of a file or of checkboxes. Their own labels only name the ways to answer it. */
  #captionOf(element: PageElement): string {
    // Other controls ignore the box around them: a text input in a fieldset keeps its own label.
    if (!/^(?:checkbox|radio|file|textarea)$/.test(roleForRenderedControl(element))) return '';
    const box = element.closest('fieldset, [role="group"]');
    const id = box?.getAttribute('aria-labelledby');
    // An aria-labelledby takes precedence over a legend, even if it points to nothing, which gives
    // an empty caption.
    const caption = id ? this.#dom.querySelector(attributeSelector('id', id)) : box?.querySelector('legend');
    return clean(caption?.textContent);
  }
}

function nameIn(element: PageElement): string {
  return element.getAttribute('name') ?? '';
}

function withoutMarks(label: string): string {
  // Only marks at the end go: "Phone *" becomes "Phone" and "Website (optional)" becomes
  // "Website".
  return label.replace(/\s*(?:\*+|\(optional\))$/i, '');
}

/**
 * Needs the label as shown, before withoutMarks takes the asterisk off. For checkboxes the
 * requirement may be stated on the box around them instead.
 */
function isRequired(element: PageElement, label: string): boolean {
  const box = element.closest('fieldset, [role="group"]');
  return label.endsWith('*') || [element, box].some((it) => it?.getAttribute('aria-required') === 'true');
}
