import type { PiiEntry } from './pii-entries.ts';
import { digitsOf, MIN_PHONE_DIGITS } from './pii-phone-search.ts';

/** Whatever already stands for a private value. The shortest run, since a value may stand between two of them. */
const PLACEHOLDER = /__PII_\w+?__/g;

export interface Span {
  start: number;
  /** The place after its last character. */
  end: number;
}

/** A text whose private values are replaced, one entry after the other. None touches what an earlier one replaced. */
export class PiiDraft {
  readonly #text: string;
  /** 1 where a placeholder stands, an old or a new one. */
  readonly #isTaken: Uint8Array;
  readonly #replaced: (Span & { token: string })[] = [];

  constructor(text: string) {
    this.#text = text;
    this.#isTaken = new Uint8Array(text.length);
    for (const { 0: run, index } of text.matchAll(PLACEHOLDER)) this.#isTaken.fill(1, index, index + run.length);
  }

  /** Replaces the value where it is a whole word; `starts` are all its places, in order. Says whether it did. */
  replaceAtWordBoundaries(starts: readonly number[], { original, replacement }: PiiEntry): boolean {
    let end = 0;
    const words = starts.filter((start) => {
      if (start < end || this.#isWordPart(start - 1) || this.#isWordPart(start + original.length)) return false;
      if (!this.#isFree(start, start + original.length)) return false;
      end = start + original.length;
      return true;
    });
    for (const start of words) this.#replace({ start, end: start + original.length }, replacement);
    return words.length > 0;
  }

  /** Replaces a phone number in any spelling, also where only one of the two has the country code. */
  replacePhoneVariants(stretches: readonly Span[], { original, replacement }: PiiEntry): boolean {
    const wanted = digitsOf(original);
    if (wanted.length < MIN_PHONE_DIGITS) return false;
    const phones = stretches
      .flatMap((it) => this.#freeRuns(it))
      .filter(({ start, end }) => {
        if (this.#isUnderscore(start - 1) || this.#isUnderscore(end)) return false;
        const digits = digitsOf(this.#text.slice(start, end));
        return digits.length >= MIN_PHONE_DIGITS && (digits.endsWith(wanted) || wanted.endsWith(digits));
      });
    for (const phone of phones) this.#replace(phone, replacement);
    return phones.length > 0;
  }

  toString(): string {
    let result = '';
    let copied = 0;
    for (const { start, end, token } of this.#replaced.sort((a, b) => a.start - b.start)) {
      result += this.#text.slice(copied, start) + token;
      copied = end;
    }
    return result + this.#text.slice(copied);
  }

  #replace({ start, end }: Span, token: string): void {
    this.#isTaken.fill(1, start, end);
    this.#replaced.push({ start, end, token });
  }

  /** The pieces of a stretch between placeholders, without the punctuation around them. */
  #freeRuns({ start, end }: Span): Span[] {
    const runs: Span[] = [];
    let run: Span | undefined;
    for (let at = start; at < end; at++) {
      if (this.#isTaken[at]) {
        run = undefined;
      } else if (/[+\d]/.test(this.#text[at]!)) {
        if (!run) {
          run = { start: at, end: at };
          runs.push(run);
        }
        run.end = at + 1;
      }
    }
    return runs;
  }

  /** Looks from the end, where a longer value that was replaced before would reach in. */
  #isFree(start: number, end: number): boolean {
    for (let at = end - 1; at >= start; at--) {
      if (this.#isTaken[at]) return false;
    }
    return true;
  }

  #isWordPart(at: number): boolean {
    return !this.#isTaken[at] && isLetterOrDigit(this.#text.charCodeAt(at));
  }

  #isUnderscore(at: number): boolean {
    return this.#isTaken[at] === 1 || this.#text[at] === '_';
  }
}

/** Of ASCII alone. */
function isLetterOrDigit(unit: number): boolean {
  return (unit >= 0x30 && unit <= 0x39) || (unit >= 0x41 && unit <= 0x5a) || (unit >= 0x61 && unit <= 0x7a);
}
