import { distinctTokens, piiToken } from '../../../shared/pii-token.ts';
import type { ProfileField } from '../../../shared/sdk/index.ts';
import { streetAlone } from '../../../shared/written-streets.ts';
import { addressSuffixes } from './address-suffixes.ts';
import { dialled, phoneParts } from './dialled.ts';

const PII_TYPE_BY_CATEGORY = {
  name: 'PERSON',
  email: 'EMAIL',
  phone: 'PHONE',
  location: 'ADDRESS',
  school: 'SCHOOL',
  employer: 'EMPLOYER',
  url: 'URL',
  demographic: 'DEMOGRAPHIC',
  work_auth: 'WORK_AUTH',
  sensitive: 'SENSITIVE',
} as const satisfies Record<NonNullable<ProfileField['piiType']>, string>;

const ADDRESS_PARTS = { city: 'City', state: 'State', country: 'Country', postalCode: 'Postal Code' };

/** The host and path of a link, without a slash at the end. A host alone is often the site of many. */
const LINK = /^(?:https?:\/\/)?(?:www\.)?([^\s/?#]+\.[^\s/?#]+\/\S*[^\s/])\/*$/i;

export interface PiiEntry {
  /** The field's label, with the part of the field where it has several. */
  label: string;
  /** The value to hide: never empty, without white space around it. */
  original: string;
  /** What comes back in its place, where that is not the value itself. */
  restored?: string;
  replacement: string;
  /**
   * The number of a phone without its country code. It is found only as it is: longer spellings belong to the entry with the
   * code.
   */
  isWithoutCode?: boolean;
  piiType: (typeof PII_TYPE_BY_CATEGORY)[keyof typeof PII_TYPE_BY_CATEGORY];
}

/** Of jobs and schools, by the ids of their fields and their own. Without a number, an entry's place counts. */
export type EntryNumbers = ReadonlyMap<string, ReadonlyMap<string, number>>;

type Part = Omit<PiiEntry, 'piiType'>;

/** What has to be hidden of a profile. Placeholders are stored, so their forms can never change. */
export function extractPiiFromFields(fields: readonly ProfileField[], numbers: EntryNumbers = new Map()): PiiEntry[] {
  const entries: PiiEntry[] = [];
  const suffixes = addressSuffixes(fields);
  const texts: PiiEntry[] = [];
  for (const field of fields) {
    const piiType = field.piiType && PII_TYPE_BY_CATEGORY[field.piiType];
    if (!piiType) continue;
    const parts = partsOf(field, numbers.get(field.id), suffixes.get(field));
    if (piiType === 'URL') parts.push(...parts.flatMap(otherLinks));
    if (piiType === 'ADDRESS') parts.push(...parts.flatMap(streets));
    for (const part of parts) {
      if (part.original === '') continue;
      const entry = { ...part, piiType };
      entries.push(entry);
      if (typeof field.value === 'string') texts.push(entry);
    }
  }
  entries.push(...fullNames(texts));
  const numbered = withDistinctLabels(entries);
  const tokens = distinctTokens(numbered.map((it) => [it.label, it.replacement]));
  return numbered.map((entry, index) => ({ ...entry, replacement: tokens[index]! }));
}

/** Two fields may have the same label. The second one gets the number that it also has for forms. */
function withDistinctLabels(entries: readonly PiiEntry[]): PiiEntry[] {
  const labels = new Set<string>();
  return entries.map((entry) => {
    let { label, replacement } = entry;
    for (let count = 2; labels.has(label); count++) {
      label = `${entry.label} ${count}`;
      replacement = entry.replacement.replace(/__$/, `_${count}__`);
    }
    labels.add(label);
    return { ...entry, label, replacement };
  });
}

/**
 * Made of the user's first and last name, unless the profile has it. Of several first names or surnames many people use
 * only one.
 */
function fullNames(texts: readonly PiiEntry[]): PiiEntry[] {
  const label = 'Full Name';
  const replacement = piiToken(label);
  const first = nameIn(texts, 'first');
  const last = nameIn(texts, 'last');
  if (!first || !last || texts.some((it) => it.replacement === replacement)) return [];
  const names = withEachName(first).flatMap((it) => withEachName(last).map((surname) => `${it} ${surname}`));
  return names.map((original) => ({ label, original, replacement, piiType: 'PERSON' }));
}

/** Without words such as "de". */
function withEachName(names: string): string[] {
  return [...new Set([names, ...names.split(/\s+/).filter((it) => /^\p{Lu}.*\p{Ll}/u.test(it))])];
}

/** A profile can also hold names of others, such as "Emergency Contact First Name". */
function nameIn(texts: readonly PiiEntry[], which: 'first' | 'last'): string | undefined {
  const labelled = texts.map(({ label, original }) => ({ label: label.toLowerCase(), original }));
  const own = labelled.find(({ label }) => label === `${which} name`);
  return (own ?? labelled.find(({ label }) => label.includes(which) && label.includes('name')))?.original;
}

/** The link as texts also write it. Each is whole, so that it can be opened as the user's own. */
function otherLinks({ label, original }: Part): Part[] {
  const link = LINK.exec(original)?.[1];
  if (!link) return [];
  const written = ['', 'https://', 'https://www.'].map((start) => start + link).filter((it) => it !== original);
  return written.map((it) => ({
    label: `${label} / As Written`,
    original: it,
    replacement: piiToken(`${label} As Written`),
  }));
}

/** With a placeholder of its own: the rest of the address, which may stand below it, would come back twice. */
function streets({ label, original }: Part): Part[] {
  const street = streetAlone(original);
  return street ? [{ label: `${label} / Street`, original: street, replacement: piiToken(`${label} Street`) }] : [];
}

function partsOf(
  { label, fieldType, value }: ProfileField,
  numbers: ReadonlyMap<string, number> | undefined,
  suffix = '',
): Part[] {
  switch (fieldType) {
    case 'text':
    case 'select':
    case 'boolean':
    case 'date':
      return [{ label, original: trimmed(value), replacement: piiToken(label) }];
    case 'phone': {
      const [code, number] = phoneParts(member(value, 'countryCode'), member(value, 'number'));
      if (!number) return [];
      return [
        { label, original: code + number, restored: dialled(code, number), replacement: piiToken(label) },
        {
          label: `${label} / Number`,
          original: number,
          replacement: piiToken(`${label} Number`),
          ...(code && { isWithoutCode: true }),
        },
      ];
    }
    case 'address':
      return Object.entries(ADDRESS_PARTS).map(([key, name]) => ({
        label: `${label} / ${name}${suffix}`,
        original: member(value, key),
        replacement: piiToken(name + suffix),
      }));
    case 'education':
      return numbered(label, value, 'school', numbers);
    case 'experience':
      return numbered(label, value, 'company', numbers);
    default:
      return [];
  }
}

function numbered(
  label: string,
  records: unknown,
  key: 'school' | 'company',
  numbers: ReadonlyMap<string, number> | undefined,
): Part[] {
  if (!Array.isArray(records)) return [];
  const name = key === 'school' ? 'School' : 'Employer';
  return records.map((record, index) => {
    const number = numbers?.get(member(record, 'id')) ?? index + 1;
    return { label: `${label} / ${number}`, original: member(record, key), replacement: piiToken(`${name} ${number}`) };
  });
}

/** Empty unless the value is a record that holds a text there. */
export function member(value: unknown, key: string): string {
  return typeof value === 'object' && value !== null ? trimmed((value as Record<string, unknown>)[key]) : '';
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}
