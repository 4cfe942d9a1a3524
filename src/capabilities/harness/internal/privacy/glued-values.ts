import { PII_PREFIX, PII_TOKENS } from '../../../../shared/pii-token.ts';
import type { PiiRedactor } from './pii-content-redactor.ts';

/** Shorter ones stand in too many words, and say little. */
const MIN_LENGTH = 3;
const WORD = /[\p{L}\p{N}_]/u;
const WORDS = /[\p{L}\p{N}_]+/gu;

/**
 * The values whose placeholders the model has written against a letter. A redactor looks for whole words, so a tool that
 * repeats what it was given would tell the model the value.
 */
export class GluedValues {
  /** By what stands in a text. */
  readonly #known = new Map<string, { token: string; value: string }>();
  #pattern: RegExp | null = null;

  /** Takes a text of the model before its values are put back. */
  note(text: string, pii: PiiRedactor): void {
    if (!text.includes(PII_PREFIX)) return;
    for (const word of new Set(text.match(WORDS))) {
      if (!word.includes(PII_PREFIX)) continue;
      // A redactor finds a value beside a "_", as in the name of a file. It may know it by another placeholder.
      if (withoutTokens(pii.redact(pii.restore(word))) === withoutTokens(word)) continue;
      for (const token of word.match(PII_TOKENS) ?? []) if (token !== word) this.#add(token, pii);
    }
  }

  hide(text: string, pii: PiiRedactor): string {
    if (!this.#pattern || text.search(this.#pattern) < 0) return text;
    this.#forgetChanged(pii);
    return this.#pattern ? text.replace(this.#pattern, (found) => this.#known.get(found)!.token) : text;
  }

  #add(token: string, pii: PiiRedactor): void {
    const value = pii.restore(token);
    if (value === token || value.length < MIN_LENGTH || this.#known.has(value)) return;
    this.#known.set(value, { token, value });
    this.#known.set(pii.redact(`x${value}x`).slice(1, -1), { token, value }); // as who redacted it before has left it
    this.#pattern = patternOf([...this.#known.keys()]);
  }

  /** A placeholder whose value the user has changed since would come back as another word. */
  #forgetChanged(pii: PiiRedactor): void {
    const { size } = this.#known;
    for (const [found, { token, value }] of this.#known) if (pii.restore(token) !== value) this.#known.delete(found);
    if (this.#known.size < size) this.#pattern = this.#known.size > 0 ? patternOf([...this.#known.keys()]) : null;
  }
}

function withoutTokens(text: string): string {
  return text.replace(PII_TOKENS, '');
}

/** The longest value first. One that stands alone is left to the redactor, which knows more. */
function patternOf(values: string[]): RegExp {
  const any = values
    .toSorted((a, b) => b.length - a.length)
    .map((value) => RegExp.escape(value))
    .join('|');
  return new RegExp(`(?<=${WORD.source})(?:${any})|(?:${any})(?=${WORD.source})`, 'gu');
}
