import { PII_PREFIX, PII_TOKENS } from '../../../../shared/pii-token.ts';
import type { PiiRedactor } from './pii-content-redactor.ts';

const WORDS = /[\p{L}\p{N}_]+/gu;

/**
 * The words in which the model has written placeholders against a letter. A redactor looks for whole words, so a tool
 * that repeats what it was given would tell the model the value. Only these words are hidden: after "Toms" in the name of
 * a file, "Tomorrow" is still the ordinary word.
 */
export class GluedValues {
  /** By what stands in a text. */
  readonly #known = new Map<string, { shown: string; value: string }>();
  #pattern: RegExp | null = null;

  /** Takes a text of the model before its values are put back. */
  note(text: string, pii: PiiRedactor): void {
    if (!text.includes(PII_PREFIX)) return;
    for (const shown of new Set(text.match(WORDS))) {
      if (!shown.includes(PII_PREFIX) || shown.match(PII_TOKENS)?.[0] === shown) continue;
      const value = pii.restore(shown);
      if (value === shown || this.#known.has(value)) continue;
      const redacted = pii.redact(value);
      // A redactor finds a value beside a "_", as in the name of a file. It may know it by another placeholder.
      if (withoutTokens(redacted) === withoutTokens(shown)) continue;
      this.#known.set(value, { shown, value });
      this.#known.set(redacted, { shown, value }); // as who redacted it before has left it
      this.#pattern = patternOf([...this.#known.keys()]);
    }
  }

  hide(text: string, pii: PiiRedactor): string {
    if (!this.#pattern || text.search(this.#pattern) < 0) return text;
    this.#forgetChanged(pii);
    return this.#pattern ? text.replace(this.#pattern, (found) => this.#known.get(found)!.shown) : text;
  }

  /** A placeholder whose value the user has changed since would come back as another word. */
  #forgetChanged(pii: PiiRedactor): void {
    const { size } = this.#known;
    for (const [found, { shown, value }] of this.#known) if (pii.restore(shown) !== value) this.#known.delete(found);
    if (this.#known.size < size) this.#pattern = this.#known.size > 0 ? patternOf([...this.#known.keys()]) : null;
  }
}

function withoutTokens(text: string): string {
  return text.replace(PII_TOKENS, '');
}

/** The longest word first. Sites offer it also with a number behind it, as another user name. */
function patternOf(values: string[]): RegExp {
  const any = values
    .toSorted((a, b) => b.length - a.length)
    .map((value) => RegExp.escape(value))
    .join('|');
  return new RegExp(`(?<!\\p{L})(?:${any})(?!\\p{L})`, 'gu');
}
