import { digitsOf, MIN_NUMBER_DIGITS } from '../../../shared/private-values.ts';
import type { Span } from './pii-draft.ts';
import type { PiiEntry } from './pii-entries.ts';

const PUNCTUATION = /[\s().-]/;
const RARE_PUNCTUATION = /[/·\u2010-\u2015\u2212]/;

/** Digits, and the punctuation between them. */
export interface Stretch extends Span {
  hasRare: boolean;
}

interface PhoneMatch extends Span {
  entry: PiiEntry;
}

interface Phone {
  /** Without zeros at the start: a number has one only where the code of its country is left out. */
  digits: string;
  entry: PiiEntry;
}

/** Finds where phone numbers may stand, in any spelling. */
export class PhoneSearch {
  /** By their last seven digits, which all spellings of a number have in common. */
  readonly #phones = new Map<number, Phone[]>();

  /** Where several fit, the first one counts. */
  constructor(entries: readonly PiiEntry[]) {
    for (const entry of entries) {
      const digits = digitsOf((entry.restored ?? entry.original).replace('(0)', ''));
      if (digits.length < MIN_NUMBER_DIGITS) continue;
      const phone = { digits: digits.replace(/^0+(?=\d{7})/, ''), entry };
      const ending = endingOf(digits);
      const others = this.#phones.get(ending);
      if (others) others.push(phone);
      else this.#phones.set(ending, [phone]);
    }
  }

  /**
   * The stretches of digits and punctuation that hold such an ending, each from its first digit, or the "+" before it, to
   * its last, and all these endings.
   */
  find(text: string): { stretches: Stretch[]; endings: Set<number> } {
    const stretches: Stretch[] = [];
    const endings = new Set<number>();
    if (this.#phones.size === 0) return { stretches, endings };
    const digits = /\d/g;
    while (digits.test(text)) {
      const first = digits.lastIndex - 1;
      let end = first;
      let ending = 0;
      let isFound = false;
      let hasRare = false;
      let isRare = false;
      for (let at = first; at < text.length; at++) {
        const digit = text.charCodeAt(at) - 48;
        if (digit >= 0 && digit <= 9) {
          end = at + 1;
          ending = (ending * 10 + digit) % 10 ** MIN_NUMBER_DIGITS;
          if (this.#phones.has(ending)) {
            isFound = true;
            endings.add(ending);
          }
          hasRare = isRare;
        } else if (!PUNCTUATION.test(text[at]!)) {
          if (!RARE_PUNCTUATION.test(text[at]!)) break;
          isRare = true;
        }
      }
      if (isFound) stretches.push({ start: text[first - 1] === '+' ? first - 1 : first, end, hasRare });
      digits.lastIndex = end;
    }
    return { stretches, endings };
  }

  /** The same without rare punctuation, at which they are parted. */
  withoutRare(text: string, stretches: readonly Stretch[]): Span[] {
    return stretches.flatMap((stretch) => {
      if (!stretch.hasRare) return stretch;
      const parts = text.slice(stretch.start, stretch.end).split(RARE_PUNCTUATION);
      let end = stretch.start - 1;
      return parts.map((part) => {
        const start = end + 1;
        end = start + part.length;
        return { start, end };
      });
    });
  }

  /**
   * The phones in a part of a text that has other numbers, too. Each is made of whole groups of digits. Digits at a "_" are
   * part of a name or a key.
   */
  amongNumbers(text: string, { start, end }: Span): PhoneMatch[] {
    const found: PhoneMatch[] = [];
    const stretch = text.slice(start, end);
    const groups = Array.from(stretch.matchAll(/\d+/g), ({ 0: digits, index }) => ({ digits, start: index }));
    let free = 0;
    for (const [last, group] of groups.entries()) {
      let digits = '';
      let phone: { start: number; entry: PiiEntry } | undefined;
      for (let first = last; first >= free; first--) {
        const known = digits.length;
        digits = groups[first]!.digits + digits;
        if (digits.length < MIN_NUMBER_DIGITS) continue;
        const entry = this.#match(digits, known, stretch[groups[first]!.start - 1] === '+');
        if (!entry) break;
        phone = { start: groups[first]!.start, entry };
      }
      if (!phone) continue;
      // With the code of its country, as in "+353 (0)" or "00353", or with the "(0)" in its place.
      const before = stretch.slice(0, phone.start);
      const isRussian = phone.entry.restored?.startsWith('+7 ') && /^8\D{0,2}$/.test(before); // dialled so within the country
      const isWhole = free === 0 && (isRussian || /^(?:0\) ?|(?:\+|00[1-9])\D*(?:\d\D*){0,4})$/.test(before));
      const from = start + (isWhole ? 0 : phone.start);
      const to = start + group.start + group.digits.length;
      if (text[from - 1] !== '_' && text[to] !== '_') found.push({ start: from, end: to, entry: phone.entry });
      free = last + 1;
    }
    return found;
  }

  /** The phone that ends with these digits, or with which they end. The first group must still belong to it. */
  #match(digits: string, known: number, hasPlus: boolean): PiiEntry | undefined {
    // A zero that begins a longer group may stand in place of the country's code.
    const national = digits.length > known + 1 && digits.startsWith('0') ? digits.slice(1) : digits;
    return this.#phones.get(endingOf(digits))?.find((phone) => {
      if (known >= phone.digits.length) return false;
      const isDialled = known === 0 || isDialling(digits.slice(0, -phone.digits.length), hasPlus);
      return (digits.endsWith(phone.digits) && isDialled) || phone.digits.endsWith(national);
    })?.entry;
  }
}

/** Whether the digits before a phone only dial it. Others, such as those of a postal code, are a number of their own. */
export function isDialling(digits: string, hasPlus: boolean): boolean {
  return hasPlus ? digits.length <= 4 : /^0*$|^00\d{1,3}$/.test(digits);
}

export function endingOf(digits: string): number {
  return Number(digits.slice(-MIN_NUMBER_DIGITS));
}
