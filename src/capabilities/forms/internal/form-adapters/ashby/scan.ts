/*
 * Turns an Ashby page and the questions of its posting into fields, with the targets by which they
 * are filled. Questions of the schema come first, matched to their boxes by path; then the resume
 * uploader, boxes that no shown question explains, and at last the controls that are left over. A
 * question carries the elements it claims, and the later steps leave out what is claimed, so that
 * a control is not offered a second time. What comes from the page alone is marked as rendered
 * before everything goes to `vendorResult`.
 */
import { createLogger } from '../../../../../platform/logging/index.ts';
import { excludedElements, formControls } from '../coverage.ts';
import { attributeSelector } from '../css-text.ts';
import {
  ACTION_FOR_ROLE,
  type AdapterScanResult,
  type FieldRole,
  type FieldTarget,
  type FormField,
} from '../form-adapter.ts';
import type { Control } from '../page-controls/control.ts';
import type { PageDocument, PageElement } from '../page-document.ts';
import { backendIds, labelOf, placeSelector, roleForRenderedControl } from '../rendered-control.ts';
import { type Entry, groupEntry, vendorResult } from '../vendor-scan.ts';
import exclusions from './exclusions.json' with { type: 'json' };
import type { AshbySchemaField } from './posting-schema.ts';

/**
 * Without a schema all boxes on the page count as unexplained. The controls serve to look up
 * backend ids; the elements themselves are found in the DOM.
 */
interface ScanInput {
  controls: readonly Control[];
  dom: PageDocument;
  schema?: readonly AshbySchemaField[] | undefined;
}

interface Question extends Entry {
  /** The controls that it stands for. */
  claims: PageElement[];
}

/**
 * What is known of a question before its control is found. The control decides the role and may
 * bring options.
 */
type Shared = Omit<FormField, 'options' | 'role'>;

const AUTOFILL = '.ashby-application-form-autofill-uploader';
const COMBOBOX = 'input[role="combobox"]';
const CONTROL = 'input:not([type="hidden"]), textarea, select';
const TITLE = 'label.ashby-application-form-question-title';

const log = createLogger('ashby');

/** The questions of the posting first, then what else the page has. */
export function scanAshby({ controls, dom, schema = [] }: ScanInput): AdapterScanResult {
  // The body stands in when the page has no box, or when the first box is in no form.
  const formRoot = dom.querySelector('[data-field-path]')?.closest('form') ?? dom.body;
  const reader = new EntryReader(dom, controls);
  // Hidden questions are dropped here, and their paths are therefore missing from the known ones
  // below. If the page shows such a question after all, it comes back as an unexplained one that
  // is left to the user.
  const shown = schema.filter(({ hidden }) => !hidden);
  const defined = shown.map((field) => reader.question(field));
  const claimed = new Set(defined.flatMap(({ claims }) => claims));
  // One shared element is enough to drop a question.
  const isOpen = ({ claims }: Question) => !claims.some((it) => claimed.has(it));
  const autofill = reader.autofill(formRoot).filter(isOpen);
  const unexplained = reader.unexplained(new Set(shown.map(({ path }) => path))).filter(isOpen);
  // Must come after both filters, or these questions would find their own elements claimed, and
  // before the rest is gathered, or their controls would be listed again.
  for (const { claims } of [...autofill, ...unexplained]) for (const element of claims) claimed.add(element);
  const excluded = excludedElements(formRoot, exclusions);
  const rest = formControls(formRoot).filter((element) => !claimed.has(element) && !excluded.has(element));
  const rendered = [...autofill, ...unexplained, ...rest.map((element, at) => reader.rendered(element, at))];
  return vendorResult({ vendor: 'ashby', formRoot, exclusions, defined, rendered });
}

class EntryReader {
  readonly #dom: PageDocument;
  readonly #idOf: (element: PageElement) => { backendId?: number };

  constructor(dom: PageDocument, controls: readonly Control[]) {
    this.#dom = dom;
    this.#idOf = backendIds(controls);
  }

  /**
   * Ends in one of three ways: a conditional field when the page has no box, a fillable one when
   * the box has the control of its type, and otherwise a field for the user.
   */
  question({ path, title, type, required, options }: AshbySchemaField): Question {
    const shared = { id: path, label: title, ...(required && { required }) };
    const css = attributeSelector('data-field-path', path);
    const box = this.#dom.querySelector(css);
    // There is no control to go by, so the role is a mere default and the field gets no target.
    if (!box) return { field: { ...shared, role: 'text', conditional: true }, claims: [] };
    const entry = this.#entryIn(box, css, shared, type, options);
    if (entry) return entry;
    log.warn(`ashby scan: field "${path}" (${type}) has a container but no recognized control`);
    const byHand = { ...shared, needsInput: true };
    // The second try goes by what the box holds. For a String question with nothing but a file
    // input, the first try looks for an input with the path as its id and fails; `typeOf` then
    // says Unknown, and the field gets the role of the file input. With no control at all, a text
    // field without a target remains.
    return this.#entryIn(box, css, byHand, typeOf(box)) ?? { field: { ...byHand, role: 'text' }, claims: [] };
  }

  /** Questions of the page that the posting does not have. They are left to the user, like all that it does not explain. */
  unexplained(known: ReadonlySet<string>): Question[] {
    return [...this.#dom.querySelectorAll('[data-field-path]')].flatMap((box) => {
      const path = box.getAttribute('data-field-path') ?? '';
      // The path becomes the id of the field, so a box with an empty one cannot be used.
      if (path === '' || known.has(path)) return [];
      const title = box.querySelector(TITLE)?.textContent.trim() ?? '';
      const required = title.endsWith('*') || box.querySelector('[required], [aria-required="true"]') !== null;
      // "Name *" becomes "Name". A title of nothing but the asterisk leaves an empty text, and the
      // label is then taken from the first control, or from the box if it has none.
      const label = title.replace(/\s*\*$/, '') || labelOf(this.#dom, box.querySelector(CONTROL) ?? box);
      const shared = { id: path, label, needsInput: true, ...(required && { required }) };
      const entry = this.#entryIn(box, attributeSelector('data-field-path', path), shared, typeOf(box));
      // A box without a control is dropped here, while a question of the schema would still be
      // reported.
      return entry ? [asRendered(entry)] : [];
    });
  }

  /** Reads a resume and fills the form from it. */
  autofill(formRoot: PageElement): Question[] {
    const css = `${AUTOFILL} input[type="file"]`;
    const input = formRoot.querySelector(css);
    const shared = { id: 'ashby:autofill-resume', label: 'Autofill from resume' };
    // Not marked as needing input, unlike the other fields that come from the page alone.
    return input ? [asRendered(this.#single(shared, 'file', input, css))] : [];
  }

  /**
   * The position keeps ids apart when controls share a label: two nameless text inputs called Team
   * end in "Team:0" and "Team:1".
   */
  rendered(element: PageElement, at: number): Question {
    const name = element.getAttribute('name');
    const label = labelOf(this.#dom, element);
    const role = roleForRenderedControl(element);
    const [attribute, value] = element.id ? ['id', element.id] : ['name', name];
    // Goes by the id, else by the name, else by the place of the element.
    const css = value ? attributeSelector(attribute!, value) : placeSelector(element);
    const shared = {
      id: element.id || `ashby:rendered:${role}:${name || label || 'unlabeled'}:${at}`,
      ...{ label, needsInput: true },
      ...(element.hasAttribute('required') && { required: true }),
    };
    return asRendered(this.#single(shared, role, element, css));
  }

  /**
   * Gives undefined when the box lacks the control that the type calls for. Callers rely on that
   * to try another way.
   */
  #entryIn(
    box: PageElement,
    css: string,
    shared: Shared,
    type: AshbySchemaField['type'],
    options: readonly string[] = [],
  ): Question | undefined {
    // The shared id is the path, which text inputs and textareas are expected to carry as their
    // own id.
    const byId = attributeSelector('id', shared.id);
    // `inner` is looked up within the box, but the target's selector has to work on the whole
    // page. So it begins with the selector of the box, unless the caller gives one that does
    // without.
    const single = (role: FieldRole, inner: string, selector = `${css} ${inner}`, rest?: Partial<FieldTarget>) => {
      const element = box.querySelector(inner);
      return element ? this.#single(shared, role, element, selector, rest) : undefined;
    };
    // `rest` comes last, so that a multiple choice can replace the single mode.
    const typeahead = (rest: Partial<FieldTarget>) =>
      single('select', COMBOBOX, `${css} ${COMBOBOX}`, { widget: 'typeahead', selectionMode: 'single', ...rest });
    switch (type) {
      case 'LongText':
        return single('textarea', `textarea${byId}`, byId);
      case 'File':
        return single('file', 'input[type="file"]');
      case 'Location':
        return typeahead({ optionsTruncated: true });
      case 'ValueSelect':
        // Radios win over a typeahead, and a box without radios gives undefined here.
        return this.#group(box, css, shared, 'radio') ?? typeahead({ options });
      case 'MultiValueSelect':
        return this.#group(box, css, shared, 'checkbox') ?? typeahead({ options, selectionMode: 'multiple' });
      case 'Boolean':
        return this.#yesNo(box, css, shared) ?? single('checkbox', 'input[type="checkbox"]');
      case 'Unknown': {
        // With a hidden input before a textarea this finds the textarea. The selector below
        // repeats the ban on hidden inputs, or one that precedes a visible input would be taken in
        // its place.
        const element = box.querySelector(CONTROL);
        return element
          ? single(roleForRenderedControl(element), `${element.localName}:not([type="hidden"])`)
          : undefined;
      }
      default: {
        // Types without a case of their own end here as text, and the phone widget is told by the
        // `.iti` element around the input.
        const isPhone = box.querySelector(`.iti input${byId}`) !== null;
        return single('text', `input${byId}`, byId, isPhone ? { widget: 'phone' } : {});
      }
    }
  }

  /** Two buttons, which the engine does not know as one control. */
  #yesNo(box: PageElement, css: string, shared: Shared): Question | undefined {
    if (!['yes', 'no'].every((it) => box.querySelector(`button[data-option="${it}"]`))) return undefined;
    const field = { ...shared, role: 'select', options: ['Yes', 'No'] } as const;
    const parts = { css: `${css} button, ${css} input`, widget: 'yesno' } as const; // some keep a checkbox behind them
    const target = { ...field, ...parts, action: 'select', provenance: 'schema' } as const;
    // Claims the inputs behind the buttons, or a checkbox there would turn up again as a field of
    // its own. There may be none.
    return { field, target, claims: [...box.querySelectorAll('input')] };
  }

  #group(box: PageElement, css: string, shared: Shared, kind: 'radio' | 'checkbox'): Question | undefined {
    const members = [...box.querySelectorAll(`input[type="${kind}"]`)];
    // An empty group would keep the caller from trying the typeahead.
    if (members.length === 0) return undefined;
    const role = kind === 'radio' ? 'radio-group' : 'checkbox-group';
    // Options are told apart by the id of their control, or else its value, because two of them
    // may have the same text.
    const options = members.map((member) => ({
      ...{ id: member.id || member.getAttribute('value') || '', text: labelOf(this.#dom, member) },
      ...this.#idOf(member),
    }));
    const rest = { css: `${css} input[type="${kind}"]`, provenance: 'schema' } as const;
    return { ...groupEntry({ ...shared, role }, options, rest), claims: members };
  }

  /**
   * The field gets what the model may see, and the target adds the widget, the action and the ways
   * to find the control. An empty list of options is left out of the field.
   */
  #single(
    shared: Shared,
    role: FieldRole,
    element: PageElement,
    css?: string,
    rest: Partial<FieldTarget> = {},
  ): Question {
    const { options, optionsTruncated, selectionMode } = rest;
    const field = {
      ...{ ...shared, role },
      ...(options?.length && { options }),
      ...(optionsTruncated && { optionsTruncated }),
      ...(selectionMode && { selectionMode }),
    };
    // The action follows from the role and stands after `rest`, so `rest` cannot change it.
    const target = { ...field, ...rest, action: ACTION_FOR_ROLE[role], ...this.#idOf(element), ...(css && { css }) };
    return { field, target: { ...target, provenance: 'schema' }, claims: [element] };
  }
}

/**
 * Replaces the schema provenance that the shared helpers put in. A question without a target stays
 * without one.
 */
function asRendered({ target, ...question }: Question): Question {
  return { ...question, ...(target && { target: { ...target, provenance: 'rendered' } }) };
}

/** By what the page shows. */
function typeOf(box: PageElement): AshbySchemaField['type'] {
  const has = (css: string) => box.querySelector(css) !== null;
  // Comes first because yes and no buttons may have a checkbox behind them.
  if (has('button[data-option]')) return 'Boolean';
  if (has('input[type="radio"]')) return 'ValueSelect';
  // A lone checkbox is no list of choices. It falls through, and as Unknown it gets the role of
  // the control itself.
  if (box.querySelectorAll('input[type="checkbox"]').length > 1) return 'MultiValueSelect';
  // Location marks its options as truncated, which fits a combobox whose choices the schema does
  // not give.
  return has(COMBOBOX) ? 'Location' : 'Unknown';
}
