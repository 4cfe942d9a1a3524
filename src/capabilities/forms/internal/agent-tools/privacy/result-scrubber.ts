import type { ToolResult } from '../../../../../platform/tool-base/index.ts';
import { isInMailbox } from '../../../../../shared/in-address.ts';
import { distinctTokens, PII_PREFIX, piiToken } from '../../../../../shared/pii-token.ts';
import { withComposedLetters, withPartedLetters } from '../../../../../shared/plain-characters.ts';
import {
  digitsOf,
  identifiesNobody,
  isShortNumber,
  MIN_NUMBER_DIGITS,
  spellingsOf,
} from '../../../../../shared/private-values.ts';
import { writtenDates } from '../../../../../shared/written-dates.ts';
import { writtenStreets } from '../../../../../shared/written-streets.ts';
import { CandidateProfile, type HiddenEntry, type ProfileRecord } from '../profile/candidate-profile.ts';

/** A value that neither a text nor a picture for the model may show. */
export interface MaskEntry {
  /** In lower case, with single spaces. */
  value: string;
  /** The placeholder of its attribute. */
  token: string;
  /** The digits of a number, also without its country code. */
  digitVariants?: string[];
  /** Where not every spelling counts. */
  spellings?: string[];
}

/** What the user has answered in confidence, with a placeholder of its own. */
export interface HiddenAnswer {
  token: string;
  value: string;
}

const MIN_VALUE_LENGTH = 2;
const UNNAMED_TOKEN = '__PII_REDACTED__';
/** With this many digits a number may begin with a country code, which has at most three. */
const COUNTRY_CODE_DIGITS = 11;

/** The placeholders of postal codes, ages and years of birth. */
const ORDINARY_NUMBERS = /_(?:POSTAL|ZIP|AGE_|BIRTH)/;

/** Stands where a value may be parted without a reader seeing it. */
const GAP = '\u200b';
/** Characters that are not seen, and what a snapshot writes between the texts that markup or a line break parts. */
const GAPS = /(?:[\u00ad\u200b-\u200f\u202a-\u202e\u2060-\u2069\ufeff]|" \[ref=e\d+\]\n *- StaticText ")+/g;

/** Anything that may be a number in some spelling. First in one piece, or what stands beside it would go with it. */
const DIGIT_RUNS = [
  /(?<![a-z\d])[+(]?\d[\d\s()./\p{Dash}]*\d(?![a-z\d])/giu,
  /(?<![a-z\d])[+(]?\d[\d\s\u200b()./\p{Dash}]*\d(?![a-z\d])/giu,
];

/** Puts placeholders in the place of an applicant's hidden values in what tools read from pages. */
export class ResultScrubber {
  static fromProfile(candidate: CandidateProfile, answers: readonly HiddenAnswer[] = []): ResultScrubber {
    const sought = withTokens(candidate.hiddenEntries()).filter(
      ({ token, value }) => !(ORDINARY_NUMBERS.test(token) && isShortNumber(value)),
    );
    return new ResultScrubber([...sought, ...answers]);
  }

  readonly #tokenByValue = new Map<string, string>();
  readonly #tokenByCharacters = new Map<string, string>();
  /** By their values, of those that do not count in every spelling. */
  readonly #spellings = new Map<string, string[]>();
  readonly #digitNeedles: { variants: string[]; pattern: RegExp; token: string }[] = [];
  readonly #hidden: RegExp | null;

  constructor(entries: readonly (HiddenEntry | HiddenAnswer)[]) {
    // A letter such as "İ" in lower case is not found by a pattern that ignores case, so both forms are looked for.
    const forms = new Set<string>();
    const written = entries.flatMap((it) => {
      return [it.value, ...writtenDates(it.value), ...writtenStreets(it.value)].map((value) => ({ ...it, value }));
    });
    for (const entry of written) {
      const seen = entry.value.normalize().replace(GAPS, '').trim();
      const key = fold(seen);
      if (key.length < MIN_VALUE_LENGTH || key === 'null' || identifiesNobody(key)) continue;
      forms.add(key).add(seen);
      const spellings = spellingsOf(seen);
      if (spellings) this.#spellings.set(key, [...(this.#spellings.get(key) ?? []), ...spellings]);
      if (this.#tokenByValue.has(key)) continue;
      const token = 'token' in entry ? entry.token : tokenFor(entry.attribute);
      this.#tokenByValue.set(key, token);
      this.#tokenByCharacters.set(charactersOf(key), token);
      const variants = digitVariantsOf(key);
      if (variants.length > 0) this.#digitNeedles.push({ variants, pattern: spelledNumber(variants), token });
    }
    this.#hidden = forms.size > 0 ? patternOf([...forms]) : null;
  }

  scrub(result: ToolResult): ToolResult {
    if (!this.#hidden) return result;
    const content = result.content.map((part) =>
      part.type === 'text' ? { ...part, text: this.#scrubText(part.text) } : part,
    );
    return { ...result, content };
  }

  /** The same values for pictures, also with two letters for one. */
  maskEntries(): MaskEntry[] {
    return [...this.#tokenByValue].flatMap(([key, token]) => {
      const digitVariants = digitVariantsOf(key);
      const spellings = this.#spellings.get(key);
      return [...new Set([key, ...withPartedLetters(key)])].map((value) => ({
        value,
        token,
        ...(digitVariants.length > 0 && { digitVariants }),
        ...(spellings && { spellings: value === key ? spellings : spellings.flatMap(withPartedLetters) }),
      }));
    });
  }

  #scrubText(original: string): string {
    const text = withComposedLetters(original); // an accent can be a character of its own
    const gaps = text.match(GAPS) ?? [];
    let scrubbed = text.replace(GAPS, GAP).replace(this.#hidden!, (match, at, whole) => {
      const characters = charactersOf(match);
      const seen = match.replaceAll(GAP, '');
      const isSpelled = this.#spellings.get(characters)?.includes(seen) ?? true;
      const isWord = !isSpelled && !(seen.length > 2 && isInMailbox(whole, at));
      return isWord ? match : (this.#tokenByCharacters.get(characters) ?? UNNAMED_TOKEN) + gapsIn(match);
    });
    if (this.#digitNeedles.length > 0) {
      for (const runs of DIGIT_RUNS) scrubbed = scrubbed.replace(runs, (run) => this.#scrubNumber(run));
    }
    let index = 0;
    return scrubbed.replaceAll(GAP, () => gaps[index++]!);
  }

  /** Other numbers beside it stay, such as the date of an appointment. */
  #scrubNumber(run: string): string {
    const digits = digitsOf(run);
    if (digits.length < MIN_NUMBER_DIGITS) return run;
    const found = this.#digitNeedles.filter(({ variants }) => variants.some((variant) => digits.includes(variant)));
    return found.reduce((text, { pattern, token }) => text.replace(pattern, (it) => token + gapsIn(it)), run);
  }
}

/** Puts the values back. What a page shows is hidden more strictly than elsewhere, so only this knows all placeholders. */
export function restoreHidden(text: string, profile: () => Readonly<ProfileRecord>): string {
  if (!text.includes(PII_PREFIX)) return text;
  const hidden = withTokens(new CandidateProfile(profile()).hiddenEntries());
  return hidden.reduce((restored, { token, value }) => restored.replaceAll(token, () => value), text);
}

function withTokens(entries: readonly HiddenEntry[]): HiddenAnswer[] {
  const tokens = distinctTokens(entries.map(({ attribute }) => [attribute, tokenFor(attribute)]));
  return entries.map(({ value }, index) => ({ value, token: tokens[index]! }));
}

/** Keys such as `fullName` get the placeholder of the label "Full Name". */
function tokenFor(attribute: string): string {
  return piiToken(attribute.replace(/([a-z])(?=[A-Z])/g, '$1 '));
}

function digitVariantsOf(value: string): string[] {
  const digits = digitsOf(value);
  if (digits.length < MIN_NUMBER_DIGITS) return [];
  const codeLengths = digits.length < COUNTRY_CODE_DIGITS ? [0] : [0, 1, 2, 3];
  return codeLengths.map((length) => digits.slice(length));
}

function spelledNumber(variants: string[]): RegExp {
  return new RegExp(variants.map((digits) => `[+(]?${[...digits].join('\\D*')}`).join('|'), 'g');
}

/** Pages show a line break or several spaces as one space. */
function fold(text: string): string {
  return text.toLowerCase().replace(/\s+/g, ' ');
}

/** In lower case, without what a page may put between them. */
function charactersOf(text: string): string {
  return text.toLowerCase().replace(/[\s\u200b]+/g, '');
}

function gapsIn(text: string): string {
  return text.replace(/[^\u200b]+/g, '');
}

/**
 * The longest value first: a full name goes before the first name in it. What may stand beside a value is as in the
 * profile's own search.
 */
function patternOf(values: string[]): RegExp {
  const patternFor = (value: string) => value.split(/\s+/).map(patternOfWord).join(`[\\s${GAP}]+`);
  const alternatives = values.toSorted((a, b) => b.length - a.length).map(patternFor);
  return new RegExp(`(?<![\\p{Lu}\\p{Ll}\\d])(?:${alternatives.join('|')})(?![a-z\\d])`, 'giu');
}

/**
 * A line may break behind a sign such as "@", and the name of a link then has a space there. Pages write the number of an
 * account in groups.
 */
function patternOfWord(word: string): string {
  const [first = '', ...rest] = word;
  const isNumber = digitsOf(word).length >= MIN_NUMBER_DIGITS;
  const mayPartAfter = (character: string) => isNumber || !/[\p{L}\p{M}\p{N}]/u.test(character);
  let pattern = RegExp.escape(first);
  let last = first;
  for (const character of rest) {
    pattern += (mayPartAfter(last) ? `[\\s${GAP}]*` : `${GAP}?`) + RegExp.escape(character);
    last = character;
  }
  return pattern;
}
