import { WORD_NAMES } from './word-names.ts';

/** Answers that anybody may give, also as the program writes them. */
const PLAIN_ANSWERS = ['yes', 'no', 'true', 'false', 'other'];

/** Of a phone, card or account number, which is hidden in any spelling. */
export const MIN_NUMBER_DIGITS = 7;
/** Of the longest account numbers. */
const MAX_NUMBER_LENGTH = 34;

/** In which texts name a month, besides that of the user's system. */
const LANGUAGES = ['en', 'de', 'fr', 'es', 'pt', 'it', 'nl', 'pl'];

/** Whether a value of the profile tells nothing about whose it is, so that every text may show it. */
export function identifiesNobody(value: string): boolean {
  const answer = value.trim().toLowerCase();
  return PLAIN_ANSWERS.includes(answer) || /^\p{Script=Latin}$/u.test(answer); // "a" is a word, and so is "é"
}

/** Most texts have a postal code such as "2000" or an age such as "34" for a price, a year or a count. */
export function isShortNumber(value: string): boolean {
  return /^\d{1,4}$/.test(value.trim());
}

/**
 * Where "IN" and "US" are places, "in" and "us" are words. So a value of two letters stands only for itself in capitals,
 * and a name such as "Li" or "Will" also for itself as written. Null where every spelling counts.
 */
export function spellingsOf(value: string): string[] | null {
  if (!/^\p{L}{2}$/u.test(value) && !WORD_NAMES.has(value)) return null;
  const capitals = value.toUpperCase();
  return /^\p{Lu}/u.test(value) && value !== capitals ? [capitals, value] : [capitals];
}

/** How texts write a date that the profile has as "1990-05-12" or "12.05.1990". None for any other value. */
export function writtenDates(value: string): string[] {
  const iso = isoDate(value);
  const date = new Date(iso ?? Number.NaN);
  if (!iso || Number.isNaN(date.getTime())) return [];
  const [year, month, day] = iso.split('-');
  const dates = ['', 'Z', '.000Z'].map((end) => `${iso}T00:00:00${end}`); // as programs write a day
  const withAndWithoutZeros = [
    { d: day, m: month, style: '2-digit' },
    { d: Number(day), m: Number(month), style: 'numeric' },
  ] as const;
  for (const { d, m, style } of withAndWithoutZeros) {
    for (const sign of ['/', '.', '-']) {
      dates.push([d, m, year].join(sign), [m, d, year].join(sign), [year, m, d].join(sign));
    }
    for (const length of ['long', 'short'] as const) {
      const name = date.toLocaleDateString('en', { month: length, timeZone: 'UTC' });
      dates.push(`${d} ${name} ${year}`, `${d} ${name}, ${year}`, `${d}-${name}-${year}`, `${name} ${d} ${year}`);
      const format = { day: style, month: length, year: 'numeric', timeZone: 'UTC' } as const;
      dates.push(...[undefined, ...LANGUAGES].map((language) => date.toLocaleDateString(language, format)));
    }
  }
  return [...new Set(dates)];
}

/** Undefined also where nobody can tell the day from the month. */
function isoDate(value: string): string | undefined {
  if (/^\d{4}-\d\d-\d\d$/.test(value)) return value;
  const [, first = '', sign, second = '', year] = /^(\d\d?)([./-])(\d\d?)\2(\d{4})$/.exec(value) ?? [];
  const isDayFirst = sign === '.' || Number(first) > 12;
  if (!year || (!isDayFirst && Number(second) <= 12)) return undefined;
  const [day, month] = isDayFirst ? [first, second] : [second, first];
  return [year, month.padStart(2, '0'), day.padStart(2, '0')].join('-');
}

/** Pages write a phone, card or account number in groups of their own. Null for any other value. */
export function numberPattern(value: string): RegExp | null {
  const characters = value.replace(/[^\p{L}\p{N}]/gu, '');
  const isNumber = digitsOf(characters).length >= MIN_NUMBER_DIGITS && /^[a-z0-9]+$/i.test(characters);
  if (!isNumber || characters.length > MAX_NUMBER_LENGTH) return null;
  const grouped = [...characters].join('[^a-z0-9]{0,3}');
  return new RegExp(`(?:\\+|\\((?=\\d+\\)))?(?<![a-z0-9])${grouped}(?![a-z0-9])`, 'gi');
}

export function digitsOf(text: string): string {
  return text.match(/\d+/g)?.join('') ?? '';
}
