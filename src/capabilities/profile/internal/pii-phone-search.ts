import type { Span } from './pii-draft.ts';

export const MIN_PHONE_DIGITS = 7;

const PUNCTUATION = /[\s().-]/;

/** Finds where phone numbers may stand, in any spelling. */
export class PhoneSearch {
  /** The last seven digits, which all spellings of a number have in common. */
  readonly #endings = new Set<number>();

  constructor(phones: readonly string[]) {
    for (const digits of phones.map(digitsOf)) {
      if (digits.length >= MIN_PHONE_DIGITS) this.#endings.add(Number(digits.slice(-MIN_PHONE_DIGITS)));
    }
  }

  /**
   * The stretches of digits and phone punctuation that hold such an ending, each from its first digit, or the "+" before
   * it, to its last.
   */
  find(text: string): Span[] {
    const found: Span[] = [];
    if (this.#endings.size === 0) return found;
    const digits = /\d/g;
    while (digits.test(text)) {
      const first = digits.lastIndex - 1;
      let end = first;
      let ending = 0;
      let isFound = false;
      for (let at = first; at < text.length; at++) {
        const digit = text.charCodeAt(at) - 48;
        if (digit >= 0 && digit <= 9) {
          end = at + 1;
          ending = (ending * 10 + digit) % 10 ** MIN_PHONE_DIGITS;
          isFound ||= this.#endings.has(ending);
        } else if (!PUNCTUATION.test(text[at]!)) {
          break;
        }
      }
      if (isFound) found.push({ start: text[first - 1] === '+' ? first - 1 : first, end });
      digits.lastIndex = end;
    }
    return found;
  }
}

export function digitsOf(text: string): string {
  return text.replace(/\D+/g, '');
}
