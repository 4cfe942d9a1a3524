import { PII_TOKENS } from '../../../shared/pii-token.ts';
import { digitsOf, MIN_NUMBER_DIGITS } from '../../../shared/private-values.ts';
import type { PiiEntry } from './pii-entries.ts';
import { isDialling, type PhoneSearch, type Stretch } from './pii-phone-search.ts';

/** Scripts without capitals, such as Japanese, put no space between words, so their letters may stand before a value. */
const BEFORE_IN_WORD = /[\p{Lu}\p{Ll}\d]/u;
/** Other letters may be the ending of a name, as in Russian. */
const AFTER_IN_WORD = /[a-z\d]/i;

export interface Span {
  start: number;
  /** The place after its last character. */
  end: number;
}

interface Replaced extends Span {
  /** The placeholder that stands for it. */
  token: string;
}

/** A text whose private values are replaced, one entry after the other. Nothing is found in or across placeholders. */
export class PiiDraft {
  readonly #text: string;
  /** In the order of the text. */
  #replaced: Replaced[];

  constructor(text: string) {
    this.#text = text;
    this.#replaced = Array.from(text.matchAll(PII_TOKENS), ({ 0: token, index }) => {
      return { start: index, end: index + token.length, token };
    });
  }

  /** Replaces the value where it is a whole word; `places` are all that it has, in order. Says whether it did. */
  replaceAtWordBoundaries(places: readonly Span[], { replacement }: PiiEntry): boolean {
    let next = 0;
    return this.#replace((piece, words) => {
      let free = piece.start;
      for (; next < places.length && places[next]!.start < piece.end; next++) {
        const { start, end } = places[next]!;
        if (start < free || end > piece.end) continue;
        if (start > piece.start && BEFORE_IN_WORD.test(this.#text[start - 1]!)) continue;
        if (end < piece.end && AFTER_IN_WORD.test(this.#text[end]!)) continue;
        words.push({ start, end, token: replacement });
        free = end;
      }
    });
  }

  /**
   * Replaces a phone number in any spelling, also where only one of the two has the country code. It leaves alone what is
   * only the end of a whole one, such as "(415) 555-0132" in the profile: that is replaced later, or "(415" would stay.
   */
  replacePhoneVariants(
    stretches: readonly Span[],
    { original, replacement, isWithoutCode }: PiiEntry,
    whole: ReadonlyMap<number, number>,
  ): boolean {
    const wanted = digitsOf(original);
    if (wanted.length < MIN_NUMBER_DIGITS) return false;
    let next = 0;
    return this.#replace((piece, phones) => {
      for (; next < stretches.length && stretches[next]!.start < piece.end; next++) {
        const stretch = stretches[next]!;
        const run = this.#phoneRun(Math.max(stretch.start, piece.start), Math.min(stretch.end, piece.end));
        const digits = digitsOf(this.#text.slice(run.start, run.end));
        const isDialled =
          digits.endsWith(wanted) && isDialling(digits.slice(0, -wanted.length), this.#text[run.start] === '+');
        const isSame = digits === wanted || (!isWithoutCode && (isDialled || wanted.endsWith(digits)));
        const isPhone = digits.length >= MIN_NUMBER_DIGITS && isSame;
        const wholeStart = whole.get(run.end) ?? run.start;
        const isEnd = wholeStart >= piece.start && wholeStart < run.start;
        if (isPhone && !isEnd && !this.#touchesUnderscore(run, piece)) {
          phones.push({ ...this.#withBracket(run, piece), token: replacement });
        }
        if (stretch.end > piece.end) break; // it goes on after the placeholder
      }
    });
  }

  /** Replaces the phones that are left: with other numbers beside them, or with rare punctuation. Gives their entries. */
  replaceOtherPhones(stretches: readonly Stretch[], search: PhoneSearch): Set<PiiEntry> {
    const changed = new Set<PiiEntry>();
    const open = this.#notReplaced(stretches);
    if (open.length === 0) return changed;
    let next = 0;
    this.#replace((piece, phones) => {
      for (; next < open.length && open[next]!.start < piece.end; next++) {
        const stretch = open[next]!;
        const part = { start: Math.max(stretch.start, piece.start), end: Math.min(stretch.end, piece.end) };
        for (const { start, end, entry } of search.amongNumbers(this.#text, part)) {
          phones.push({ ...this.#withBracket({ start, end }, piece), token: entry.replacement });
          changed.add(entry);
        }
        if (stretch.end > piece.end) break; // it goes on after the placeholder
      }
    });
    return changed;
  }

  toString(): string {
    let result = '';
    let copied = 0;
    for (const { start, end, token } of this.#replaced) {
      result += this.#text.slice(copied, start) + token;
      copied = end;
    }
    return result + this.#text.slice(copied);
  }

  /** `find` adds what is to be replaced in a piece between placeholders, in order. */
  #replace(find: (piece: Span, found: Replaced[]) => void): boolean {
    const all: Replaced[] = [];
    let start = 0;
    for (const replaced of this.#replaced) {
      if (start < replaced.start) find({ start, end: replaced.start }, all);
      all.push(replaced);
      start = replaced.end;
    }
    if (start < this.#text.length) find({ start, end: this.#text.length }, all);
    const isChanged = all.length > this.#replaced.length;
    this.#replaced = all;
    return isChanged;
  }

  /** Those of which something is left. */
  #notReplaced(stretches: readonly Stretch[]): Stretch[] {
    let next = 0;
    return stretches.filter(({ start, end }) => {
      while (next < this.#replaced.length && this.#replaced[next]!.end < end) next++;
      return next === this.#replaced.length || this.#replaced[next]!.start > start;
    });
  }

  /** Without the punctuation around it. */
  #phoneRun(start: number, end: number): Span {
    while (start < end && !/[+\d]/.test(this.#text[start]!)) start++;
    while (start < end && !/\d/.test(this.#text[end - 1]!)) end--;
    return { start, end };
  }

  /** With the "(" before it that is closed in it, as in "(415) 555-0132". */
  #withBracket({ start, end }: Span, piece: Span): Span {
    const isClosed = /^[^()]*\)/.test(this.#text.slice(start, end));
    return { start: isClosed && start > piece.start && this.#text[start - 1] === '(' ? start - 1 : start, end };
  }

  /** Digits at a "_" are part of a name or a key. A placeholder ends with one. */
  #touchesUnderscore({ start, end }: Span, piece: Span): boolean {
    const before = start === piece.start ? start > 0 : this.#text[start - 1] === '_';
    const after = end === piece.end ? end < this.#text.length : this.#text[end] === '_';
    return before || after;
  }
}
