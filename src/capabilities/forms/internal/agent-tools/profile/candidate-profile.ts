import { streetAlone } from '../../../../../shared/written-streets.ts';
import { synthesizeFullName } from './full-name.ts';
import { synthesizeWorkAuthorization } from './work-authorization.ts';

/** Of each attribute, such as "First Name" or `firstName`, the user's answer: a text, a number, a boolean or a list. */
export type ProfileRecord = Record<string, unknown>;

/** A text that must not reach the model, without white space around it. */
export interface HiddenEntry {
  attribute: string;
  value: string;
}

/**
 * What the model may read. Nothing here identifies a person, and no answer about gender, race, age, service or health is
 * here: the profile page promises that those are never sent. Forms get them by the names of their attributes.
 */
const VISIBLE_ATTRIBUTES = [
  'Work Authorization',
  'Requires Sponsorship',
  'Authorized to Work',
  'Earliest Start Date',
  'Where I Heard About This Role',
  'Education',
  'Education School',
  'Education Degree',
  'Education Graduation Year',
  'Experience',
  'Experience Company',
  'Experience Title',
  'Experience Start Date',
  'Years of People Management Experience',
  'Team I Manage Description',
  'AI/ML Experience',
  'AI Customer Tools Experience',
  'Pronouns',
];
const VISIBLE_KEYS = new Set(VISIBLE_ATTRIBUTES.map(foldAttribute));

/** The applicant as the fill tools know them, and the one judge of what the model may learn. */
export class CandidateProfile {
  readonly #record: ProfileRecord;

  constructor(record: Readonly<ProfileRecord>) {
    this.#record = { ...record };
    synthesizeWorkAuthorization(this.#record);
    synthesizeFullName(this.#record);
  }

  /** Of what the profile holds: never a value. */
  attributeNames(): string[] {
    return Object.keys(this.#record).filter((name) => (this.#record[name] ?? '') !== '');
  }

  visibleValues(): Record<string, string> {
    return visibleValues(this.#record);
  }

  /** Everything that the model may not read. */
  hiddenEntries(): HiddenEntry[] {
    return Object.entries(this.#record).flatMap(([attribute, value]) =>
      isValueVisible(attribute) ? [] : entriesOf(attribute, value),
    );
  }

  /** With the answers that follow from others. Never for the model. */
  enriched(): Readonly<ProfileRecord> {
    return this.#record;
  }
}

export function isValueVisible(attribute: string): boolean {
  return VISIBLE_KEYS.has(foldAttribute(attribute));
}

export function visibleValues(record: Readonly<ProfileRecord>): Record<string, string> {
  const shown = Object.entries(record).map(([attribute, value]) => [attribute, displayText(value)] as const);
  return Object.fromEntries(shown.filter(([attribute, text]) => text !== '' && isValueVisible(attribute)));
}

/** The value of the attribute that the model named, in any spelling. What names none is the answer itself. */
export function resolveProfileValue(token: string, record: Readonly<ProfileRecord>): string {
  if (token === '' || token === '-') return '';
  const key = Object.hasOwn(record, token) ? token : findKey(token, record);
  return key === undefined ? token : displayText(record[key]);
}

export function hasAttribute(attribute: string, record: Readonly<ProfileRecord>): boolean {
  return Object.hasOwn(record, attribute) || findKey(attribute, record) !== undefined;
}

function findKey(token: string, record: Readonly<ProfileRecord>): string | undefined {
  const wanted = foldAttribute(token);
  return wanted === '' ? undefined : Object.keys(record).find((key) => foldAttribute(key) === wanted);
}

function foldAttribute(attribute: string): string {
  return attribute.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
}

function displayText(value: unknown): string {
  return Array.isArray(value) ? value.map(textOf).filter(Boolean).join(', ') : textOf(value);
}

/** Pages show the elements of a list one by one. */
function entriesOf(attribute: string, value: unknown): HiddenEntry[] {
  const texts = (Array.isArray(value) ? value : [value]).map((it) => textOf(it).trim());
  const street = /address|street/i.test(attribute) && streetAlone(texts[0] ?? '');
  const entries = texts.filter(Boolean).map((text) => ({ attribute, value: text }));
  return street ? [...entries, { attribute: `${attribute} Street`, value: street }] : entries;
}

/** Empty for a record, whose text form must not land in a form. */
function textOf(value: unknown): string {
  return ['string', 'number', 'boolean'].includes(typeof value) ? String(value) : '';
}
