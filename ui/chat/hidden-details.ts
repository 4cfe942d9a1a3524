import { PII_TOKENS, piiToken } from '../../src/shared/pii-token.ts';

/** What stands for a private value in every text that the AI may see. Older ones have an empty name in some. */
export const PII_PLACEHOLDER_PATTERN = new RegExp(`${PII_TOKENS.source}|${piiToken('')}`, 'g');

/** The beginning of a placeholder, at the end of a text that is no whole one. */
const CUT_PLACEHOLDER = /(?!__PII_\w+__$)__P(?:I(?:I(?:_\w*)?)?)?$/;

/** The mark of a value that was hidden for good; it says nothing about the kind of the value. */
const REDACTED = '__PII_REDACTED__';

const ADDRESS_PARTS = ['ADDRESS', 'STREET', 'CITY', 'STATE', 'ZIP', 'POSTAL_CODE', 'COUNTRY', 'LOCATION'];
const NAMES = ['NAME', 'FULL_NAME', 'FIRST_NAME', 'LAST_NAME', 'MIDDLE_NAME'];

/** What can be shown of a text that still grows. */
export function withoutCutPlaceholder(text: string): string {
  return text.replace(CUT_PLACEHOLDER, '');
}

/** How many different private values the texts hide. */
export function countHiddenDetails(texts: string[]): number {
  return placeholders(texts).size;
}

/** The hidden values by what they are, in the order in which the texts name them first. */
export function hiddenDetailCounts(texts: string[]): { label: string; count: number }[] {
  const counts = new Map<string, number>();
  for (const token of placeholders(texts)) {
    const label = token !== REDACTED && labelOf(token);
    if (!label) continue;
    counts.set(label, (counts.get(label) ?? 0) + 1);
  }
  return Array.from(counts, ([label, count]) => ({ label, count }));
}

function placeholders(texts: string[]): Set<string> {
  return new Set(texts.flatMap((text) => text.match(PII_PLACEHOLDER_PATTERN) ?? []));
}

function labelOf(token: string): string {
  const kind = token.slice('__PII_'.length, -'__'.length).replace(/_[0-9a-f]+$/, '');
  const hasPart = (part: string) => `_${kind}_`.includes(`_${part}_`);
  if (hasPart('EMAIL')) return 'Email';
  if (hasPart('PHONE')) return 'Phone';
  if (ADDRESS_PARTS.some(hasPart)) return 'Address';
  if (NAMES.includes(kind)) return 'Name';
  const words = kind.toLowerCase().replaceAll('_', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1);
}
