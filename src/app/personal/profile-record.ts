import { addressSuffixes, dialled, phoneParts, profileRepo } from '../../capabilities/profile/index.ts';
import type { Connection } from '../../platform/db/index.ts';
import type { ProfileField } from '../../shared/sdk/index.ts';

/** The user's profile as forms ask for it: of each name, a text, which is empty where the user gave none. */
export function profileRecord(zivra: Connection): Record<string, string> {
  const texts = new Map<string, string>();
  const fields = profileRepo.getProfile(zivra)?.fields ?? [];
  const suffixes = addressSuffixes(fields);
  for (const [name, text] of fields.flatMap((it) => textsOf(it, suffixes.get(it)))) {
    let free = name; // two fields may have the same label
    for (let count = 2; text && texts.get(free); count++) free = `${name} ${count}`;
    texts.set(free, texts.get(free) || text);
  }
  // A switch that nobody has touched yet is no answer, and with a visa it would be a wrong one.
  const needsAnswer = ['', 'OPT', 'CPT', 'H-1B', 'Other'].includes(texts.get('Work Authorization') ?? '');
  if (needsAnswer && texts.get('Requires Sponsorship') === 'No') texts.set('Requires Sponsorship', '');
  return Object.fromEntries(texts);
}

function textsOf({ label, fieldType, value }: ProfileField, suffix = ''): [name: string, text: string][] {
  switch (fieldType) {
    case 'boolean':
      return [[label, { true: 'Yes', false: 'No' }[String(value)] ?? '']];
    case 'phone': {
      const [code, number] = phoneParts(partOf(value, 'countryCode'), partOf(value, 'number'));
      return [
        [label, number && dialled(code, number)],
        [`${label} Number`, number],
      ];
    }
    case 'address': {
      const parts = ['city', 'state', 'postalCode', 'country'].map((part) => partOf(value, part));
      const [city, state, postalCode, country] = parts as [string, string, string, string];
      return [
        [`City${suffix}`, city],
        [`State${suffix}`, state],
        [`Country${suffix}`, country],
        [`Postal Code${suffix}`, postalCode],
        [label, joined(', ', city, state, postalCode, country)],
      ];
    }
    case 'education':
      return [
        [`${label} School`, partOf(first(value), 'school')],
        [`${label} Degree`, partOf(first(value), 'degree')],
        [`${label} Graduation Year`, /(?:19|20)\d\d/.exec(partOf(first(value), 'endDate'))?.[0] ?? ''],
      ];
    case 'experience':
      return [
        [`${label} Company`, partOf(first(value), 'company')],
        [`${label} Title`, partOf(first(value), 'title')],
        [`${label} Start Date`, partOf(first(value), 'startDate')],
      ];
    default:
      return [[label, typeof value === 'string' ? value.trim() : '']];
  }
}

function first(value: unknown): unknown {
  return Array.isArray(value) ? value[0] : undefined;
}

/** Empty unless the value is a record that holds a text there. */
function partOf(value: unknown, key: string): string {
  const part = Object(value)[key];
  return typeof part === 'string' ? part.trim() : '';
}

function joined(separator: string, ...parts: string[]): string {
  return parts.filter(Boolean).join(separator);
}
