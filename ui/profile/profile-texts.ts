import type { ProfileField } from '../../src/shared/sdk/index.ts';

/** A value as one line of text. */
export function formatFieldValue(value: unknown): string {
  if (value === null || value === undefined) return '';
  if (typeof value !== 'object') return String(value);
  const { countryCode, number, city, state, postalCode, country } = value as Record<string, unknown>;
  if ('number' in value) return [countryCode, number].filter(Boolean).join(' ');
  if ('city' in value) return [city, state, postalCode, country].filter(Boolean).join(', ');
  return String(value);
}

/** What the head of the page says about the person. A field is found by its label in any case. */
export function profileSummary(fields: ProfileField[]) {
  const storedValue = (name: string) => fields.find(({ label }) => label.toLowerCase() === name)?.value;
  const textOf = (name: string) => {
    const value = storedValue(name);
    return typeof value === 'string' ? value.trim() : '';
  };
  const partsOf = (name: string, ...parts: string[]) => {
    const value = Object(storedValue(name)) as Record<string, unknown>;
    return parts.map((part) => value[part]).filter(Boolean);
  };
  return {
    name: [textOf('first name'), textOf('last name')].filter(Boolean).join(' ') || 'Your profile',
    email: textOf('email'),
    place: partsOf('address', 'city', 'state').join(', '),
    phone: partsOf('phone', 'countryCode', 'number').join(' '),
  };
}

/** Of the first and the last name, or null without either. */
export function profileInitials(fields: ProfileField[]): string | null {
  const initial = (part: string) => {
    const field = fields.find(({ piiType, label }) => piiType === 'name' && label.toLowerCase().includes(part));
    return typeof field?.value === 'string' ? field.value.trim().charAt(0).toUpperCase() : '';
  };
  return initial('first') + initial('last') || null;
}

/** By the id of the field: what the AI sees in place of its value. */
export function placeholderTokens(fields: ProfileField[]): Map<string, string> {
  const counts = new Map<string, number>();
  const tokens = new Map<string, string>();
  for (const field of fields) {
    const kind = field.piiType ?? 'none';
    const earlier = counts.get(kind) ?? 0;
    counts.set(kind, earlier + 1);
    const token = placeholderTokenFor(field, earlier);
    if (token) tokens.set(field.id, token);
  }
  return tokens;
}

/** The names of one kind: the first whose word is in the label, else a numbered one. */
const TOKENS: Partial<Record<string, { words: [word: string, name: string][]; numbered: string }>> = {
  name: {
    words: [
      ['first', 'NAME_FIRST'],
      ['last', 'NAME_LAST'],
      ['preferred', 'NAME_PREF'],
      ['middle', 'NAME_MIDDLE'],
    ],
    numbered: 'NAME',
  },
  email: { words: [], numbered: 'EMAIL' },
  phone: { words: [], numbered: 'PHONE' },
  location: { words: [], numbered: 'ADDRESS' },
  url: {
    words: [
      ['linkedin', 'URL_LINKEDIN'],
      ['github', 'URL_GITHUB'],
      ['portfolio', 'URL_PORTFOLIO'],
    ],
    numbered: 'URL',
  },
  demographic: {
    words: [
      ['gender', 'GENDER'],
      ['race', 'RACE'],
      ['ethnicity', 'RACE'],
      ['veteran', 'VETERAN'],
      ['disability', 'DISABILITY'],
      ['lgbt', 'LGBTQIA'],
    ],
    numbered: 'DEMO',
  },
  work_auth: {
    words: [
      ['visa', 'VISA_1'],
      ['clearance', 'CLEARANCE_1'],
      ['citizen', 'CITIZENSHIP_1'],
    ],
    numbered: 'WORK_AUTH',
  },
  sensitive: { words: [], numbered: 'SENSITIVE' },
};

/** `earlier` counts the fields of the same kind before this one. */
export function placeholderTokenFor({ piiType, fieldType, label }: ProfileField, earlier: number): string | null {
  const tokens = TOKENS[piiType ?? ''];
  if (!tokens || (piiType === 'work_auth' && fieldType === 'boolean')) return null;
  const name = tokens.words.find(([word]) => label.toLowerCase().includes(word))?.[1];
  return `[${name ?? `${tokens.numbered}_${earlier + 1}`}]`;
}
