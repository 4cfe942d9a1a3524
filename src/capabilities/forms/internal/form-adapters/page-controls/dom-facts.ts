import { attributeSelector, formatIdSelector } from '../css-text.ts';
import type { PageDocument, PageElement } from '../page-document.ts';
import {
  type ControlRole,
  type ControlSignals,
  type ControlState,
  clean,
  OPTIONS_CAP,
  PLACEHOLDER_OPTION,
} from './control.ts';
import type { ListedNode } from './dom-nodes.ts';

/** A control of the markup. */
export interface DomControlFact {
  element: PageElement;
  /** Its place among the others. */
  domOrder: number;
  /** Where the engine's own list of the page's controls is the same as that of the markup. */
  backendId?: number;
  /** The same of its label. */
  labelId?: number;
  role: ControlRole;
  /** What the accessible name should be. It only serves to find the same control in the accessibility tree. */
  name: string;
  signals: ControlSignals;
  state: ControlState;
  formIndex?: number;
  groupKey?: string;
  options?: string[];
  optionsTruncated?: true;
  cssHint?: string;
}

const CONTROL_TAGS = ['input', 'select', 'textarea'];
const CONTROL_ROLES = [
  'combobox',
  'listbox',
  'textbox',
  'searchbox',
  'checkbox',
  'radio',
  'switch',
  'slider',
  'spinbutton',
  'tab',
];
const SKIPPED_INPUT_TYPES = ['hidden', 'submit', 'image', 'reset', 'button'];
const INPUT_ROLES: Record<string, ControlRole> = {
  search: 'searchbox',
  checkbox: 'checkbox',
  radio: 'radio',
  file: 'file',
  number: 'spinbutton',
  range: 'slider',
};

/** A field that takes an answer. */
const FIELDS = 'input:not([type=hidden]), select, textarea';
/** What a label may wrap that is no part of its text. */
const WIDGETS =
  'input, select, textarea, button, [aria-haspopup], [aria-expanded], [role=combobox], [role=listbox], [role=option], [role=button]';
const FIELD_BOXES = '.form-group, .field, .field-wrapper, .form-field, .input-wrapper';
const HEADED_BOXES = '.ashby-application-form-field-entry, [class*="fieldEntry"]';
const HEADINGS = 'h1, h2, h3, h4, h5, h6, [role=heading], .ashby-application-form-question-title';

/** What is beside one of these is not about its control alone. */
const ROWS = 'tr, li, form, fieldset, section, body';
/** What a text beside it may belong to. A label that names no control is a text like any other. */
const ANSWERED = 'input, select, textarea, [contenteditable], [role=combobox], label[for]';

/** What an editor brings along, such as a list of text sizes or a field for a link, takes no answer. */
const IN_EDITOR_TOOLS = '[role=toolbar] *, .ql-toolbar *, .ql-tooltip *';

const MAX_TEXT_AROUND = 80;

const HIDING_STYLE = /display:\s*none|visibility:\s*hidden/i;
const HIDING_RULE = /display\s*:\s*none|visibility\s*:\s*hidden/i;

/** Whether an element is a control or a label. Both readers of a page's markup ask it, so that their lists agree. */
export function isListedElement(localName: string, attribute: (name: string) => string | null): boolean {
  if (localName === 'label' || CONTROL_TAGS.includes(localName)) return true;
  // One that the keyboard skips belongs to an input beside it.
  const isDropdown = localName === 'button' && attribute('aria-haspopup') === 'listbox';
  if (isDropdown && attribute('tabindex') !== '-1') return true;
  return /^(true)?$/.test(attribute('contenteditable') ?? 'no') || CONTROL_ROLES.includes(attribute('role') ?? '');
}

/** In the order of the markup. `nodes`: the same controls and labels as the engine lists them. */
export function extractDomFacts(page: PageDocument, nodes: readonly ListedNode[] = []): DomControlFact[] {
  const listed = [
    ...page.querySelectorAll('label, input, select, textarea, [contenteditable], [role], [aria-haspopup]'),
  ].filter(
    (element) =>
      isListedElement(element.localName, (name) => element.getAttribute(name)) &&
      !element.closest('template, noscript, iframe'), // what stands in these is no part of the page
  );
  const isSame = listed.length === nodes.length && listed.every((element, at) => isNodeOf(element, nodes[at]!));
  const reader = new FactReader(page, new Map(isSame ? listed.map((it, at) => [it, nodes[at]!.backendId]) : []));
  return listed
    .filter(({ localName }) => localName !== 'label')
    .filter((element) => !(element.localName === 'input' && SKIPPED_INPUT_TYPES.includes(typeOf(element))))
    .map((element, domOrder) => ({ element, domOrder, ...reader.read(element) }));
}

function isNodeOf(element: PageElement, { localName, idAttr, nameAttr }: ListedNode): boolean {
  return (
    element.localName === localName &&
    (element.getAttribute('id') ?? '') === idAttr &&
    (element.getAttribute('name') ?? '') === nameAttr
  );
}

/** What it looks up for every control is read from the page once. */
class FactReader {
  readonly #forms: PageElement[];
  readonly #labels: Map<string | null, PageElement[]>;
  readonly #byId: Map<string | null, PageElement[]>;
  readonly #hidingClasses: Set<string>;
  readonly #backendIds: ReadonlyMap<PageElement | null | undefined, number>;

  constructor(page: PageDocument, backendIds: ReadonlyMap<PageElement | null | undefined, number>) {
    this.#backendIds = backendIds;
    this.#forms = [...page.querySelectorAll('form')];
    this.#labels = Map.groupBy(page.querySelectorAll('label[for]'), (label) => label.getAttribute('for'));
    this.#byId = Map.groupBy(page.querySelectorAll('[id]'), (element) => element.getAttribute('id'));
    this.#hidingClasses = hidingClassesOf([...page.querySelectorAll('style')].map((it) => it.textContent).join('\n'));
  }

  read(element: PageElement): Omit<DomControlFact, 'element' | 'domOrder'> {
    const role = roleOf(element);
    const signals = this.#signalsOf(element);
    const { ariaLabel, labelFor, wrappingLabel, placeholder, nameAttr, idAttr } = signals;
    const form = element.closest('form');
    const options = element.localName === 'select' ? optionsOf(element) : [];
    const cssHint = cssHintOf(element.localName, { idAttr, nameAttr, ariaLabel });
    const backendId = this.#backendIds.get(element);
    const labelId = this.#backendIds.get(this.#labelFor(element) ?? element.closest('label'));
    return {
      ...(backendId !== undefined && { backendId }),
      ...(labelId !== undefined && { labelId }),
      role,
      name: ariaLabel || this.#labelledBy(element) || labelFor || wrappingLabel || placeholder || '',
      signals,
      state: stateOf(element),
      ...(form && { formIndex: this.#forms.indexOf(form) }),
      ...(nameAttr && /^(radio|checkbox)$/.test(role) && { groupKey: nameAttr }),
      ...(options.length > 0 && { options: [...new Set(options.slice(0, OPTIONS_CAP))] }),
      ...(options.length > OPTIONS_CAP && { optionsTruncated: true }),
      ...(cssHint && { cssHint }),
    };
  }

  #signalsOf(element: PageElement): ControlSignals {
    const attribute = (name: string) => element.getAttribute(name);
    const label = this.#labelFor(element);
    const wrapping = element.closest('label');
    const legendPath = this.#legendsAround(element);
    const textBeside = this.#textBeside(element);
    const maxLength = /^\d+$/.test(attribute('maxlength') ?? '') ? Number(attribute('maxlength')) : undefined;
    const isMultiple = element.hasAttribute('multiple') || attribute('aria-multiselectable') === 'true';
    const signals: ControlSignals = {
      tag: element.localName,
      ...(element.localName === 'input' && { inputType: typeOf(element) }),
      nameAttr: clean(attribute('name')),
      idAttr: attribute('id') ?? '',
      dataQa: attribute('data-qa') ?? '',
      autocomplete: attribute('autocomplete') ?? '',
      placeholder: clean(attribute('placeholder')),
      ariaLabel: clean(attribute('aria-label')),
      labelFor: (label && this.#displayText(label)) || (isToggle(element) && textBeside ? '' : siblingLabelOf(element)),
      wrappingLabel: wrapping ? this.#displayText(wrapping) : '',
      contextualLabel: this.#headingOf(element) || (typeOf(element) === 'file' ? textAround(element) : ''),
      textBeside,
      ...(Number.isSafeInteger(maxLength) && { maxLength }),
      ...(isMultiple && { multiple: true }),
      ...(legendPath.length > 0 && { legendPath }),
    };
    return Object.fromEntries(Object.entries(signals).filter(([, value]) => value !== ''));
  }

  /** Pages give one id to several controls, each with a label of its own. */
  #labelFor(element: PageElement): PageElement | undefined {
    const id = element.getAttribute('id') || null;
    return this.#labels.get(id)?.[this.#byId.get(id)?.indexOf(element) ?? 0];
  }

  #labelledBy(element: PageElement): string {
    const ids = clean(element.getAttribute('aria-labelledby')).split(' ');
    return clean(ids.map((id) => this.#textOf(this.#byId.get(id)?.[0])).join(' '));
  }

  #legendsAround(element: PageElement): string[] {
    const legends: string[] = [];
    for (let set = element.closest('fieldset'); set; set = set.parentElement?.closest('fieldset') ?? null) {
      legends.unshift(clean(set.querySelector('legend')?.textContent));
    }
    return legends.filter(Boolean);
  }

  /** Of a control that is alone in a box with one heading. */
  #headingOf(element: PageElement): string {
    const box = element.closest(HEADED_BOXES);
    const fields = box?.querySelectorAll(`${FIELDS}, [role=combobox]`) ?? [];
    const headings = box?.querySelectorAll(HEADINGS) ?? [];
    return fields.length === 1 && fields[0] === element && headings.length === 1 ? this.#textOf(headings[0]) : '';
  }

  /** Many forms tie no label to a control: the text just stands before it, or behind a box to tick. */
  #textBeside(element: PageElement): string {
    const isBehind = isToggle(element);
    const rows = isBehind ? `${ROWS}, p, div` : ROWS;
    const answered = othersFor(element, ANSWERED);
    for (let it = element; it.parentElement && !it.matches(rows); it = it.parentElement) {
      const nodes = [...it.parentElement.childNodes];
      const at = nodes.indexOf(it);
      for (const node of isBehind ? nodes.slice(at + 1) : nodes.slice(0, at).reverse()) {
        const isElement = node.nodeType === 1;
        if (isElement && (node.matches(answered) || node.querySelector(answered))) return '';
        const text = isElement ? this.#textOf(node) : clean(node.textContent);
        if (/\p{L}/u.test(text)) return text.length <= MAX_TEXT_AROUND ? text : '';
      }
    }
    return '';
  }

  #textOf(element: PageElement | undefined): string {
    return element ? this.#displayText(element) : '';
  }

  /** What people read there, without the widgets in it. */
  #displayText(element: PageElement): string {
    const texts: string[] = [];
    const waiting = [...element.childNodes].reverse();
    for (let node = waiting.pop(); node; node = waiting.pop()) {
      if (node.nodeType === 3) texts.push(node.textContent);
      else if (node.nodeType === 1 && !node.matches(WIDGETS) && !this.#isHidden(node)) {
        waiting.push(...[...node.childNodes].reverse());
      }
    }
    return clean(texts.join(' '));
  }

  #isHidden(element: PageElement): boolean {
    return isHiddenItself(element) || [...element.classList].some((name) => this.#hidingClasses.has(name));
  }
}

function typeOf(input: PageElement): string {
  return (input.getAttribute('type') || 'text').toLowerCase();
}

function roleOf(element: PageElement): ControlRole {
  // It looks like a text field, but keeps only what is chosen from its list.
  if (element.getAttribute('data-uxi-widget-type') === 'selectinput') return 'combobox';
  if (element.localName === 'input') return INPUT_ROLES[typeOf(element)] ?? 'text';
  if (element.localName === 'select') return element.hasAttribute('multiple') ? 'listbox' : 'select';
  if (element.localName === 'textarea') return 'textarea';
  if (element.hasAttribute('contenteditable')) return 'contenteditable';
  if (element.localName === 'button' && !element.hasAttribute('role')) return 'combobox';
  const role = element.getAttribute('role');
  return role === 'textbox' ? 'text' : (role as ControlRole);
}

/** Its label stands behind it. */
function isToggle(element: PageElement): boolean {
  return /^(?:checkbox|radio)$/.test(roleOf(element));
}

function stateOf(element: PageElement): ControlState {
  return {
    ...((element.hasAttribute('required') || element.getAttribute('aria-required') === 'true') && { required: true }),
    ...(element.hasAttribute('disabled') && { disabled: true }),
    ...(element.hasAttribute('readonly') && { readonly: true }),
    ...(isHiddenInPage(element) && { hidden: true }),
  };
}

function isHiddenInPage(element: PageElement): boolean {
  for (let it: PageElement | null = element; it; it = it.parentElement) if (isHiddenItself(it)) return true;
  return false;
}

function isHiddenItself(element: PageElement): boolean {
  return (
    element.hasAttribute('hidden') ||
    element.getAttribute('aria-hidden') === 'true' ||
    HIDING_STYLE.test(element.getAttribute('style') ?? '')
  );
}

function optionsOf(select: PageElement): string[] {
  const texts = [...select.querySelectorAll('option')].map((option) => clean(option.textContent));
  return texts.filter((text) => text !== '' && !PLACEHOLDER_OPTION.test(text));
}

function cssHintOf(tag: string, { idAttr, nameAttr, ariaLabel }: ControlSignals): string | undefined {
  if (idAttr) return formatIdSelector(idAttr);
  if (nameAttr) return tag + attributeSelector('name', nameAttr);
  return ariaLabel && tag + attributeSelector('aria-label', ariaLabel);
}

/** What stands beside a control in a box of its own, such as the button that opens it. */
function textAround(element: PageElement): string {
  for (let box = element.parentElement; box && box.querySelectorAll(FIELDS).length === 1; box = box.parentElement) {
    const text = clean(box.textContent);
    if (text) return text.length <= MAX_TEXT_AROUND ? text : '';
  }
  return '';
}

/** Of a label that names no control and stands before this one or its box, or alone with it in a box. */
function siblingLabelOf(element: PageElement): string {
  const fields = othersFor(element, FIELDS);
  const isAlone = (box: PageElement) => box.querySelectorAll(fields).length <= 1;
  for (let box: PageElement | null = element; box && !box.matches(ROWS) && isAlone(box); box = box.parentElement) {
    for (let it = box.previousElementSibling; it; it = it.previousElementSibling) {
      if (CONTROL_TAGS.includes(it.localName) || it.querySelector(fields)) break; // what stands before is that one's
      if (it.localName === 'label' && !it.hasAttribute('for')) return ownTextOf(it);
    }
  }
  const box = element.closest(FIELD_BOXES);
  const label = box?.querySelector('label');
  return box && label && !label.hasAttribute('for') && !label.contains(element) && isAlone(box) ? ownTextOf(label) : '';
}

/** What finds the controls to which a text around this one may belong. */
function othersFor(element: PageElement, css: string): string {
  return element.hasAttribute('contenteditable') ? `:is(${css}):not(${IN_EDITOR_TOOLS})` : css;
}

/** Without the marks behind it. */
function ownTextOf(label: PageElement): string {
  const texts = [...label.childNodes].filter(({ nodeType }) => nodeType === 3).map((it) => it.textContent);
  return clean(texts.join(' '))
    .replace(/\s*\(?(?:required|optional)\)?$/i, '')
    .replace(/[*✱·:]$/, '')
    .trim();
}

/** The classes that a plain rule of the page's own style sheets hides. Rules within other rules may not be in force. */
function hidingClassesOf(css: string): Set<string> {
  const classes = new Set<string>();
  let depth = 0;
  let selector = '';
  let body = '';
  for (const character of css) {
    if (character === '{') {
      depth++;
      if (depth === 1) body = '';
    } else if (character === '}') {
      depth = Math.max(0, depth - 1);
      if (depth > 0) continue;
      if (HIDING_RULE.test(body)) for (const name of hiddenBy(selector)) classes.add(name);
      selector = '';
      body = '';
    } else if (depth === 0) selector += character;
    else if (depth === 1) body += character;
  }
  return classes;
}

function hiddenBy(selector: string): string[] {
  return selector.split(',').flatMap((it) => {
    const compound =
      it
        .trim()
        .split(/[\s>+~]+/)
        .at(-1) ?? '';
    return /^(?:\.[\w-]+)+$/.test(compound) ? compound.slice(1).split('.') : [];
  });
}
