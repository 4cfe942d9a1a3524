/*
 * Recognises Lever's application form and turns its markup into a plain list of questions. Each
 * question block is known by its first control that is not hidden: the name of that control
 * decides whether it counts as a standard question or a card. Survey questions come from JSON
 * templates in hidden inputs instead, and follow the cards of the page. The scan uses the same
 * selector, group and text helpers, so a question read here can be found again in the same
 * document by its name. No state is kept between calls.
 */
import { FORM_VENDORS } from '../../../../../platform/config/index.ts';
import { attributeSelector } from '../css-text.ts';
import type { PageReader } from '../form-adapter.ts';
import { clean } from '../page-controls/control.ts';
import type { PageDocument, PageElement } from '../page-document.ts';
import { asRecord, textOf, vendorUrl } from '../page-state.ts';

/**
 * Anchored at both ends, so a path segment must be a UUID and nothing more; upper and lower case
 * both match.
 */
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
const NAME_INPUT = '[data-qa="name-input"]';
export const SURVEY_LOCATION_SELECTOR = 'select.candidate-location[data-qa="candidate-location-select"]';

/** It has no name of its own: it only shows the field for other pronouns. */
const CUSTOM_PRONOUNS = 'customPronounsOption';

/**
 * The keys are matched against the whole name of a control. The values feed the `StandardKind`
 * type, so a new entry here also widens that type.
 */
const NAMED_KINDS = {
  resume: 'resume',
  name: 'name',
  email: 'email',
  phone: 'phone',
  location: 'location',
  org: 'org',
  comments: 'comments',
  pronouns: 'pronouns',
  opportunityLocationId: 'opportunity-location',
} as const;
/**
 * The opening bracket belongs to the prefix: `urls[LinkedIn]` is a `url`, while a control named
 * just `urls` is no standard question.
 */
const PREFIXED_KINDS = { 'urls[': 'url', 'consent[': 'consent', 'eeo[': 'eeo' } as const;

type StandardKind =
  | (typeof NAMED_KINDS)[keyof typeof NAMED_KINDS]
  | (typeof PREFIXED_KINDS)[keyof typeof PREFIXED_KINDS]
  | 'survey-location';

/**
 * Both the class names of card labels and the `type` in survey templates are looked up here, and
 * what is missing becomes `unknown`. The scan maps each type to a role in a `Record`, so a type
 * added here does not compile until it has a role there.
 */
const CARD_FIELD_TYPES = [
  'text',
  'textarea',
  'dropdown',
  'multiple-choice',
  'multiple-select',
  'file',
  'date',
  'university',
] as const;

type CardFieldType = (typeof CARD_FIELD_TYPES)[number] | 'unknown';

/**
 * `name` is the name attribute of the control, except for the location select of surveys, which
 * has the fixed name `candidate-location`. `options` is empty for a control that offers no choice.
 */
export interface LeverStandardField {
  kind: StandardKind;
  name: string;
  label: string;
  required: boolean;
  options: string[];
}

/** A question of the company's own, or of a survey. */
export interface LeverCardField {
  name: string;
  type: CardFieldType;
  text: string;
  required: boolean;
  options: string[];
}

export interface LeverSchema {
  standard: LeverStandardField[];
  /** Those of surveys last. */
  cards: LeverCardField[];
}

/**
 * Takes `/acme/<uuid>` and `/acme/<uuid>/apply`, with or without a slash at the end, since empty
 * segments are dropped. A further segment, or another word than `apply`, gives undefined. The
 * query plays no part, because only the pathname is split.
 */
function leverPosting(address: string): { org: string; postingId: string } | undefined {
  const path = vendorUrl(address, FORM_VENDORS.lever.host)?.pathname ?? '';
  const [org = '', postingId = '', ...rest] = path.split('/').filter(Boolean);
  return UUID.test(postingId) && ['', 'apply'].includes(rest.join('/')) ? { org, postingId } : undefined;
}

/** Companies also show the form on sites of their own. */
export async function detectLever(page: PageReader): Promise<boolean> {
  // At the address of a posting, any form around the name input will do. Elsewhere the form must
  // also have the id `application-form`, so that a name input in some other form does not count.
  const form = leverPosting(page.url) ? 'form' : 'form#application-form';
  // A page without a document counts as not detected. So does the description of a posting, which
  // has the right address but no name input inside a form.
  return Boolean((await page.dom())?.querySelector(`${form} ${NAME_INPUT}`));
}

/**
 * The id wins over the form around the name input. The result is undefined without a name input
 * and null when that input stands outside a form, so callers test for both.
 */
export function findFormRoot(dom: PageDocument): PageElement | null | undefined {
  return dom.querySelector('form#application-form') ?? dom.querySelector(NAME_INPUT)?.closest('form');
}

/** Some controls have a hidden one of the same name beside them. */
export function controlSelector(name: string): string {
  // `querySelector` returns the first match in the document. With a hidden `consent[store]` ahead
  // of the checkbox of that name, it would return the hidden input if this part were left out.
  return `${attributeSelector('name', name)}:not([type='hidden'])`;
}

/** The page holds the whole form, also the surveys that it hides until the applicant has told where they live. */
export function parseLeverForm(dom: PageDocument): LeverSchema {
  const schema: LeverSchema = { standard: [], cards: [] };
  for (const block of dom.querySelectorAll('li.application-question, div.application-question')) {
    // The first control stands for the whole block, so a group of radio buttons is known by the
    // name of its first member.
    const control = block.querySelector('input:not([type="hidden"]), select, textarea');
    const isSurveyLocation = control?.matches(SURVEY_LOCATION_SELECTOR);
    // The fixed name keeps this select from being dropped by the next line when it has no name of
    // its own.
    const name = isSurveyLocation ? 'candidate-location' : control?.getAttribute('name');
    if (!control || !name) continue;
    // A custom question never falls through to the standard kinds. If its name is not of the form
    // `cards[a][field0]`, it stays out of the schema, and the scan may still pick it up among the
    // remaining controls.
    if (block.classList.contains('custom-question')) {
      if (/^cards\[[^\]]+\]\[field\d+\]$/.test(name)) schema.cards.push(cardField(block, control, name));
      continue;
    }
    const kind = isSurveyLocation ? 'survey-location' : standardKind(name);
    // A name of no known kind is left out here on purpose of the flow: the scan compares the names
    // in this schema with the controls of the form and handles the rest itself.
    if (kind) schema.standard.push(standardField(block, control, name, kind));
  }
  schema.cards.push(...[...dom.querySelectorAll('input[type="hidden"]')].flatMap(surveyFields));
  return schema;
}

function standardKind(name: string): StandardKind | undefined {
  // `hasOwn` keeps a control named `constructor` or `toString` from matching what every object
  // inherits.
  if (Object.hasOwn(NAMED_KINDS, name)) return NAMED_KINDS[name as keyof typeof NAMED_KINDS];
  return Object.entries(PREFIXED_KINDS).find(([prefix]) => name.startsWith(prefix))?.[1];
}

/**
 * A link without label text falls back to what stands in the brackets, so `urls[GitHub]` gets the
 * label `GitHub`. Pronouns are reported as optional whatever the markup says. A consent has no
 * options, because the scan treats it as one checkbox and not as a group.
 */
function standardField(block: PageElement, control: PageElement, name: string, kind: StandardKind): LeverStandardField {
  return {
    ...{ kind, name },
    label: (kind === 'consent' ? consentLabel(control) : labelText(block)) || (/^urls\[(.*)\]$/.exec(name)?.[1] ?? ''),
    required: kind !== 'pronouns' && isRequired(block, control),
    options: kind === 'consent' ? [] : optionsOf(block, control, name),
  };
}

function cardField(block: PageElement, control: PageElement, name: string): LeverCardField {
  return {
    name,
    type: cardFieldType(block),
    text: labelText(block),
    required: isRequired(block, control),
    options: optionsOf(block, control, name),
  };
}

/**
 * Takes the first class of the label that is not about layout: `application-label full-width
 * textarea` gives `textarea`. Only that first one is looked up, so another class ahead of the type
 * gives `unknown`, as does a block without a label.
 */
function cardFieldType(block: PageElement): CardFieldType {
  const classes = [...(block.querySelector('.application-label')?.classList ?? [])];
  const type = classes.find((it) => it !== 'application-label' && it !== 'full-width');
  return CARD_FIELD_TYPES.find((it) => it === type) ?? 'unknown';
}

export function labelText(block: PageElement): string {
  return withoutMark(block.querySelector('.application-label')?.textContent);
}

/** The mark of what is required. */
function withoutMark(text: string | undefined): string {
  return clean(text?.replaceAll('✱', ''));
}

/** Without the link to the policy behind it. */
function consentLabel(control: PageElement): string {
  const label = control.closest('label');
  const linked = [...(label?.querySelectorAll('a') ?? [])].map((it) => it.textContent);
  return withoutMark(linked.reduce((text, link) => text?.replace(link, ''), label?.textContent));
}

function isRequired(block: PageElement, control: PageElement): boolean {
  // Either sign is enough: the attribute on the first control, or an element with the class
  // `required` anywhere in the block.
  return control.hasAttribute('required') || block.querySelector('.required') !== null;
}

/** As people read them. */
function optionsOf(block: PageElement, control: PageElement, name: string): string[] {
  // For a text field no checkbox or radio button has the name, so the list comes out empty.
  if (control.localName !== 'select') return groupMembers(block, name).map(optionText);
  // An option with an empty or absent value is taken for a placeholder and left out.
  const options = [...control.querySelectorAll('option')].filter((option) => option.getAttribute('value'));
  return options.map((option) => clean(option.textContent));
}

/** The checkboxes or radio buttons of a question. */
export function groupMembers(root: Pick<PageElement, 'querySelectorAll'>, name: string): PageElement[] {
  const members = [...root.querySelectorAll('input[type="checkbox"], input[type="radio"]')];
  // The box for custom pronouns has no name to compare, so it joins the group `pronouns` by its
  // id.
  return members.filter((it) => it.getAttribute('name') === name || (name === 'pronouns' && it.id === CUSTOM_PRONOUNS));
}

/**
 * The text of the answer element comes before that of the whole label, and the value is the last
 * resort. The scan matches options to their elements by this text, so both sides have to go
 * through this function.
 */
export function optionText(member: PageElement): string {
  const label = member.closest('label');
  const text = clean((label?.querySelector('.application-answer-alternative') ?? label)?.textContent);
  return text || (member.id === CUSTOM_PRONOUNS ? 'Custom' : (member.getAttribute('value') ?? ''));
}

/** Of the template that a survey keeps in a hidden input. */
function surveyFields(input: PageElement): LeverCardField[] {
  const survey = /^surveysResponses\[([^\]]+)\]\[baseTemplate\]$/.exec(input.getAttribute('name') ?? '')?.[1];
  // The caller passes every hidden input of the page, and an empty array makes the others vanish
  // in its `flatMap`.
  if (!survey) return [];
  const { fields } = asRecord(JSON.parse(input.getAttribute('value') ?? '')) ?? {};
  // `at` is the position in the template and becomes part of the control's name: the first
  // question is `[responses][field0]`. Filtering the list before this step would shift the
  // numbers, so an entry that is no object still yields a field.
  return (Array.isArray(fields) ? fields : []).map((value: unknown, at): LeverCardField => {
    const { type, text, required, options } = asRecord(value) ?? {};
    // Only a literal `true` makes a question required, and options without text are dropped.
    return {
      name: `surveysResponses[${survey}][responses][field${at}]`,
      type: CARD_FIELD_TYPES.find((it) => it === type) ?? 'unknown',
      text: textOf(text),
      required: required === true,
      options: (Array.isArray(options) ? options : []).flatMap((it) => textOf(asRecord(it)?.text) || []),
    };
  });
}
