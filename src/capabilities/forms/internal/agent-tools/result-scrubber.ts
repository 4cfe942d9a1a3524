import type { ToolResult } from '../../../../platform/tool-base/index.ts';
import { piiToken } from '../../../../shared/pii-token.ts';
import type { CandidateProfile, HiddenEntry } from './candidate-profile.ts';

/** A value that neither a text nor a picture for the model may show. */
export interface MaskEntry {
  /** In lower case, with single spaces. */
  value: string;
  /** The placeholder of its attribute. */
  token: string;
  /** The digits of a number, also without its country code. */
  digitVariants?: string[];
}

const MIN_VALUE_LENGTH = 2;
const JSON_LITERALS = ['true', 'false', 'null'];
const UNNAMED_TOKEN = '__PII_REDACTED__';
const MIN_DIGITS = 7;
/** With this many digits a number may begin with a country code, which has at most three. */
const COUNTRY_CODE_DIGITS = 11;

/** Anything that may be a number in some spelling. */
const DIGIT_RUN = /(?<![a-z\d])[+(]?\d[\d\s()./-]*\d(?![a-z\d])/gi;

/** Puts placeholders in the place of an applicant's hidden values in what tools read from pages. */
export class ResultScrubber {
  static fromProfile(candidate: CandidateProfile): ResultScrubber {
    return new ResultScrubber(candidate.hiddenEntries());
  }

  readonly #tokenByValue = new Map<string, string>();
  readonly #digitNeedles: { variants: string[]; token: string }[] = [];
  readonly #hidden: RegExp | null;

  constructor(entries: readonly HiddenEntry[]) {
    // A letter such as "İ" in lower case is not found by a pattern that ignores case, so both forms are looked for.
    const forms = new Set<string>();
    for (const { attribute, value } of entries) {
      const key = fold(value);
      if (key.length < MIN_VALUE_LENGTH || JSON_LITERALS.includes(key)) continue;
      forms.add(key).add(value);
      if (this.#tokenByValue.has(key)) continue;
      const token = tokenFor(attribute);
      this.#tokenByValue.set(key, token);
      const variants = digitVariantsOf(key);
      if (variants.length > 0) this.#digitNeedles.push({ variants, token });
    }
    this.#hidden = forms.size > 0 ? patternOf([...forms]) : null;
  }

  /** How many values it hides. */
  size(): number {
    return this.#tokenByValue.size;
  }

  scrub(result: ToolResult): ToolResult {
    if (!this.#hidden) return result;
    const content = result.content.map((part) =>
      part.type === 'text' ? { ...part, text: this.#scrubText(part.text) } : part,
    );
    return { ...result, content };
  }

  /** The same values for pictures. */
  maskEntries(): MaskEntry[] {
    return Array.from(this.#tokenByValue, ([value, token]) => {
      const digitVariants = digitVariantsOf(value);
      return { value, token, ...(digitVariants.length > 0 && { digitVariants }) };
    });
  }

  #scrubText(text: string): string {
    const scrubbed = text.replace(this.#hidden!, (match) => this.#tokenByValue.get(fold(match)) ?? UNNAMED_TOKEN);
    if (this.#digitNeedles.length === 0) return scrubbed;
    return scrubbed.replace(DIGIT_RUN, (run) => {
      const digits = digitsOf(run);
      if (digits.length < MIN_DIGITS) return run;
      const found = this.#digitNeedles.find(({ variants }) => variants.some((variant) => digits.includes(variant)));
      return found?.token ?? run;
    });
  }
}

/** Keys such as `fullName` get the placeholder of the label "Full Name". */
function tokenFor(attribute: string): string {
  return piiToken(attribute.replace(/([a-z])(?=[A-Z])/g, '$1 '));
}

function digitVariantsOf(value: string): string[] {
  const digits = digitsOf(value);
  if (digits.length < MIN_DIGITS) return [];
  const codeLengths = digits.length < COUNTRY_CODE_DIGITS ? [0] : [0, 1, 2, 3];
  return codeLengths.map((length) => digits.slice(length));
}

function digitsOf(text: string): string {
  return text.replace(/\D/g, '');
}

/** Pages show a line break or several spaces as one space. */
function fold(text: string): string {
  return text.toLowerCase().replace(/\s+/g, ' ');
}

/** The longest value first: a full name goes before the first name in it. */
function patternOf(values: string[]): RegExp {
  const patternFor = (value: string) => value.split(/\s+/).map(RegExp.escape).join('\\s+');
  const alternatives = values.toSorted((a, b) => b.length - a.length).map(patternFor);
  return new RegExp(`(?<![a-z\\d])(?:${alternatives.join('|')})(?![a-z\\d])`, 'giu');
}
