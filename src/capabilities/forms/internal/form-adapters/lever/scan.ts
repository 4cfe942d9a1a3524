/*
 * Combines the questions parsed from the form with the live controls, and gives each a field to
 * show and a target to act on. `scanLever` first lets an `EntryReader` build the entries of the
 * known questions, then sweeps the form for controls that none of them covers. A question that is
 * not shown yet gets a field without a target, so it needs another scan once it appears. The
 * reader counts nameless controls as it goes, so one instance must serve the whole scan.
 */
import { normalizeName } from '../../../../../shared/normalize-name.ts';
import { excludedElements, formControls } from '../coverage.ts';
import { formatIdSelector } from '../css-text.ts';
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
import { type Entry, groupEntry, noForm, vendorResult } from '../vendor-scan.ts';
import {
  controlSelector,
  findFormRoot,
  groupMembers,
  type LeverCardField,
  type LeverStandardField,
  labelText,
  optionText,
  parseLeverForm,
  SURVEY_LOCATION_SELECTOR,
} from './apply-page.ts';
import exclusions from './exclusions.json' with { type: 'json' };

/**
 * A type without a role does not compile. The role for `unknown` is used only when the control is
 * not found; otherwise the control itself decides.
 */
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

/** The questions that every posting has first, then those of the company, then what else the page asks. */
export function scanLever({ controls, dom }: { controls: readonly Control[]; dom: PageDocument }): AdapterScanResult {
  const formRoot = findFormRoot(dom);
  if (!formRoot) return noForm('lever');
  const { standard, cards } = parseLeverForm(dom);
  const reader = new EntryReader(dom, controls);
  const defined = [
    ...standard.map((field) => reader.standard(field)),
    ...reader.customPronouns(),
    ...cards.map((field) => reader.card(field)),
  ];
  const names = new Set([...standard, ...cards].map(({ name }) => name));
  // The schema knows this select by a made-up name that its element does not have, so the check of
  // names below would miss it and report it twice.
  const excluded = excludedElements(formRoot, [...exclusions, SURVEY_LOCATION_SELECTOR]);
  const rest = formControls(formRoot).filter((element) => {
    const name = element.getAttribute('name') ?? '';
    // Only the first member of a group passes: of the radio buttons Day and Night named `shift`,
    // Day stands for both. A text field or a nameless control has no members, and the default
    // makes it its own first.
    const [first = element] = groupMembers(dom, name);
    return !excluded.has(element) && !names.has(name || element.id) && (first === element || name === '');
  });
  const rendered = rest.map((element) => reader.rendered(element));
  return vendorResult({ vendor: 'lever', formRoot, exclusions, defined, rendered });
}

class EntryReader {
  readonly #dom: PageDocument;
  readonly #idOf: (element: PageElement) => { backendId?: number };
  /**
   * Numbers the controls that have neither a name nor an id: `sweep-1`, `sweep-2` and so on.
   */
  #nameless = 0;

  constructor(dom: PageDocument, controls: readonly Control[]) {
    this.#dom = dom;
    this.#idOf = backendIds(controls);
  }

  standard({ kind, name, label, required, options }: LeverStandardField): Entry {
    const css = kind === 'survey-location' ? SURVEY_LOCATION_SELECTOR : controlSelector(name);
    // `roleOf` turns every checkbox into a group, so a consent is set apart before it. The element
    // exists, because the schema was read from this same document.
    const role = kind === 'consent' ? 'checkbox' : roleOf(this.#dom.querySelector(css)!);
    const shared = { id: name, label, role, ...(required && { required }) };
    if (isGroup(role)) return this.#group(shared, options);
    const entry = this.#single(shared, css, options);
    if (kind !== 'location') return entry;
    // People type it, and the page takes nothing but one of its own suggestions.
    const typeahead = { role: 'select', action: 'select', widget: 'typeahead', optionsTruncated: true } as const;
    // Only the target changes. The field still reads as text, while the action behind it selects a
    // suggestion.
    return { ...entry, target: { ...entry.target!, ...typeahead } };
  }

  /**
   * Returns a list so that a form without this field adds nothing when the result is spread.
   */
  customPronouns(): Entry[] {
    const element = this.#dom.querySelector('#customPronounsTextField');
    if (!element) return [];
    // The field is sent as `pronouns`, which is already the id of the checkbox group, so it needs
    // an id of its own.
    const shared = { id: 'lv:custom-pronouns', label: 'Custom pronouns', role: 'text' } as const;
    return [isHidden(element) ? hiddenEntry(shared) : this.#single(shared, '#customPronounsTextField')];
  }

  card({ name, type, text, required, options }: LeverCardField): Entry {
    const css = controlSelector(name);
    const element = this.#dom.querySelector(css);
    const role = element && type === 'unknown' ? roleOf(element) : ROLE_FOR_CARD_TYPE[type];
    const shared = { id: name, label: text, role, ...(required && { required }) };
    const entry = isGroup(role) ? this.#group(shared, options) : this.#single(shared, css, options);
    // The control of a survey may be hidden or absent. The entry is built first to have its label
    // and options, and then only its field is kept.
    if (!element || isHidden(element)) return hiddenEntry(entry.field);
    // A picker of its own stands beside the field, and only what is chosen there counts.
    const siblings = [...(element.parentElement?.children ?? [])];
    const isPicker =
      ['university', 'unknown'].includes(type) && siblings.some((it) => it.classList.contains('dropdown-container'));
    if (!isPicker) return entry;
    return { field: { ...entry.field, needsInput: true }, target: { ...entry.target!, needsInput: true } };
  }

  /** What neither the standard questions nor the cards explain. */
  rendered(element: PageElement): Entry {
    const name = element.getAttribute('name');
    const id = name || element.id;
    const members = name ? groupMembers(this.#dom, name) : [];
    // A lone radio button still counts as a group, whereas a lone checkbox stays a plain checkbox.
    if (name && (members.length > 1 || element.getAttribute('type') === 'radio')) {
      const block = element.closest('.application-question, fieldset');
      const shared = { id: name, label: block ? labelText(block) : '', role: roleOf(element) };
      return this.#group(shared, members.map(optionText), 'rendered');
    }
    const role = roleForRenderedControl(element);
    // The name is preferred, then the id; only a control with neither is found by its place in the
    // page.
    const css = name ? controlSelector(name) : id ? formatIdSelector(id) : placeSelector(element);
    const label = labelOf(this.#dom, element);
    // The counter moves only when there is no id. A bare `<input>` becomes `sweep-1` and, having
    // no label either, is marked as needing the user.
    const shared = { id: id || `sweep-${++this.#nameless}`, label, role, ...(!id && !label && { needsInput: true }) };
    const target = { ...shared, action: ACTION_FOR_ROLE[role], ...this.#idOf(element), css };
    return { field: shared, target: { ...target, provenance: 'rendered' } };
  }

  #single(shared: Omit<FormField, 'options'>, css: string, options: readonly string[] = []): Entry {
    const element = this.#dom.querySelector(css);
    const field = { ...shared, ...(options.length > 0 && { options }) };
    // The target repeats the field and adds how to reach it. If no element is found it still has
    // the selector, but no backend id.
    const target = { ...field, action: ACTION_FOR_ROLE[shared.role], ...(element && this.#idOf(element)), css };
    return { field, target: { ...target, provenance: 'schema' } };
  }

  /** Options with the same text stay apart by their number. */
  #group(
    shared: Omit<FormField, 'options'>,
    texts: readonly string[],
    provenance: FieldTarget['provenance'] = 'schema',
  ): Entry {
    // The members are looked up by `shared.id`, so for a group the id must be the name of its
    // controls. Both sides are normalized, so small differences in how a text is written need not
    // part an option from its element.
    const free = Map.groupBy(groupMembers(this.#dom, shared.id), (it) => normalizeName(optionText(it)));
    const seen = new Map<string, number>();
    const options = texts.map((text) => {
      const key = normalizeName(text);
      const occurrence = (seen.get(key) ?? 0) + 1;
      seen.set(key, occurrence);
      // `shift` uses each element once, in the order of the page. For Other, Yes, Other the first
      // `Other` takes the first button and the second, now `Other #2`, takes the third. A text
      // without a matching element keeps its option, but without a backend id.
      const element = free.get(key)?.shift();
      return { id: occurrence === 1 ? text : `${text} #${occurrence}`, text, ...(element && this.#idOf(element)) };
    });
    return groupEntry(shared, options, { provenance });
  }
}

function roleOf(element: PageElement): FieldRole {
  // A single control only says `radio` or `checkbox`; the question it belongs to is the group.
  const role = roleForRenderedControl(element);
  return role === 'radio' || role === 'checkbox' ? `${role}-group` : role;
}

function isGroup(role: FieldRole): boolean {
  return role === 'radio-group' || role === 'checkbox-group';
}

function hiddenEntry(field: FormField): Entry {
  // No target goes with it, so there is nothing to act on until a later scan finds the control
  // shown.
  return { field: { ...field, conditional: true } };
}

/** The page hides a section with all that is in it. */
function isHidden(element: PageElement): boolean {
  // The walk starts at the element itself and goes up to the root, since the mark often sits on a
  // section around it. Both ways of hiding count: the class `hidden` and an inline `display:
  // none`, with or without the space.
  for (let it: PageElement | null = element; it; it = it.parentElement) {
    if (it.classList.contains('hidden') || /display:\s*none/i.test(it.getAttribute('style') ?? '')) return true;
  }
  return false;
}
