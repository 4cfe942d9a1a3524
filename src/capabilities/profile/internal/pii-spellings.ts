import { isInAddress, isInMailbox } from '../../../shared/in-address.ts';
import { withPartedLetters } from '../../../shared/plain-characters.ts';
import { spellingsOf } from '../../../shared/private-values.ts';
import { isBesideDayOrYear, isMonth, writtenDates } from '../../../shared/written-dates.ts';
import { writtenStreets } from '../../../shared/written-streets.ts';
import type { PiiEntry } from './pii-entries.ts';
import { hasSameLetters, plainLetters } from './pii-value-search.ts';

/** An entry with its value in one spelling: its own, one without special letters, or one with more of them. */
export interface Spelling extends PiiEntry {
  letters: 'own' | 'replaced' | 'added';
}

/** Says whether what the search found at a place of a text stands for the value. */
export type Check = (text: string, start: number) => boolean;

const UMLAUT_OF: Record<string, string> = { ae: 'ä', oe: 'ö', ue: 'ü' };

/** Such as "OX1 2JD", which forms also write without the space. */
const POSTAL_CODE = /^(?=.*\d)[a-z\d]{2,4} [a-z\d]{2,4}$/i;

/** Up to this length many names are ordinary words without their accents, but seldom with a capital: "Groß", "Schön". */
const SHORT = 5;
/** The names "Thế", "Pará" and "Schön" are ones that often have a capital, too. */
const ORDINARY = new Set(['the', 'para', 'schon']);

/**
 * The value as it is, and with one letter for two or two for one: "Zuerich" for "Zürich", "Müller" for "Mueller". Dates,
 * streets and postal codes have forms of their own.
 */
export function waysToWrite(entry: PiiEntry): Spelling[] {
  const { original } = entry;
  const own: Spelling = { ...entry, letters: 'own' };
  const replaced = new Set([
    ...withPartedLetters(original),
    ...(entry.piiType === 'ADDRESS' ? [...writtenPostalCodes(original), ...writtenStreets(original)] : []),
    ...writtenDates(original),
  ]);
  const added = [original.replace(/[aou]e/gi, (it) => UMLAUT_OF[it.toLowerCase()]!), original.replace(/ss/gi, 'ß')];
  const others: Spelling[] = [
    ...Array.from(replaced, (it) => ({ ...entry, original: it, letters: 'replaced' as const })),
    ...added.map((it) => ({ ...entry, original: it, letters: 'added' as const })),
  ];
  // "Ä" is no spelling of the state "AE".
  return [own, ...others.filter((it) => it.original !== original && it.original.length > 1)];
}

/** Some codes of digits are also written in two groups: "560 001", "01310-100". "2013-01" is a month and "100 000" an amount. */
function writtenPostalCodes(value: string): string[] {
  const code = value.replace(/[ -]/, '');
  if (!/^\d{5,9}$/.test(code)) return POSTAL_CODE.test(value) ? [code] : [];
  if (code.length >= 8) return [code, ...['-', ' '].map((sign) => code.slice(0, 5) + sign + code.slice(5))];
  return code.length === 6 && !code.endsWith('000') ? [code, `${code.slice(0, 3)} ${code.slice(3)}`] : [code];
}

/** By their place in the list. */
export function checksOf(spellings: readonly Spelling[]): Map<number, Check> {
  const alike = Map.groupBy(spellings, (it) => plainLetters(it.original));
  return new Map(
    spellings.map((it, index) => {
      const check = checkOf(it, alike.get(plainLetters(it.original))!);
      return [index, isMonth(it.original) ? outsideDates(check, it.original.length) : check];
    }),
  );
}

/** For names such as "Jan" and "May". */
function outsideDates(check: Check, length: number): Check {
  return (text, start) => check(text, start) && !isBesideDayOrYear(text, start, start + length);
}

function checkOf({ original, letters }: Spelling, alike: readonly Spelling[]): Check {
  const exact = spellingsOf(original);
  const isOrdinary = ORDINARY.has(plainLetters(original));
  if (exact) {
    const isName = original.length > 2; // and no state, as "IN" is
    return (text, start) => {
      if (exact.some((it) => text.startsWith(it, start))) return true;
      if (!isName || hasSameLetters(original, text, start)) return isName && isInMailbox(text, start);
      return !isOrdinary && /\p{Lu}/u.test(text[start]!) && !isInAddress(text, start);
    };
  }

  const others = alike.filter((it) => it.letters === 'own' && !hasSameLetters(original, it.original, 0));
  const isShort = original.length <= SHORT;
  return (text, start) => {
    const isSame = hasSameLetters(original, text, start);
    if (isSame && letters === 'own') return true;
    if (!isSame && letters === 'added') return false; // or "Michael" would also be "Michal"
    if (isInAddress(text, start)) return false; // the value comes back with its own letters, and would lead elsewhere
    if (isShort && (isOrdinary || !/[\p{Lu}\d]/u.test(text[start]!))) return false;
    return !others.some((it) => hasSameLetters(it.original, text, start));
  };
}
