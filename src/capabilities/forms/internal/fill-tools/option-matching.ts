import { createLogger } from '../../../../platform/logging/index.ts';
import { placeName } from '../form-adapters/widgets/places.ts';
import { hasWords } from '../form-adapters/widgets/select-common.ts';
import { timeOf } from './field-text.ts';
import { asksForName } from './name-labels.ts';

/** What a dropdown shows while it has nothing to offer. */
const PLACEHOLDER =
  /^(?:no\s+(?:options?|results?|match(?:es)?|items?|choices?|data)|nothing\s+found|loading(?:\.{0,3}|…)|[—-])\.?$/i;
const DECLINES =
  /\b(?:decline|(?:prefer|choose|rather) not|do(?:es)? not (?:wish|want)|don'?t (?:wish|want)|wish (?:to )?not|not to (?:say|answer|disclose)|no answer)\b/;

/**
 * Before words that are not meant, as in "a veteran, but not a protected one" or "less than 1 year", also in German, French,
 * Spanish, Portuguese, Italian, Dutch and Polish.
 */
const DENIES = new RegExp(
  `(?<!\\p{L})(?:${[
    'not|non|never|neither|nor|without|decline|but|(?:less|more|fewer) than|over|above|under|below|no(?=\\s+\\p{L})',
    'nicht|kein\\p{L}*|(?:weniger|mehr) als|unter|über|(?:moins|plus) de|(?:menos|más|mais) de',
    '(?:meno|più) di|(?:minder|meer) dan|(?:mniej|więcej) niż|ponad',
  ].join('|')})(?!\\p{L})|n't(?!\\p{L})`,
  'u',
);

/** Yes or no, with a reason. */
const SENTENCE = /^(?:yes|no)(?=,)/i;

/** Forms have their own words for what a profile says, which the model may not see. */
const SAME_WORDS: readonly (readonly [RegExp, string])[] = [
  [/’/g, "'"],
  [/\s*[/,&]\s*|\s(?:or other|or|and)\s/g, ' '],
  [/\bman\b/g, 'male'],
  [/\bwoman\b/g, 'female'],
  [/(?<=s) degree\b/g, ''],
  [/^i identify as .*\bprotected veteran.*/, 'protected veteran'],
];

/** A school or an employer is the same without it, as in "The University of Oslo" or "Google LLC". */
const AROUND_NAME = /^[Tt]he\s|\s(?:Inc|LLC|Ltd|Limited|Corp|Corporation|GmbH|AG)\.?$|\s\(\p{Lu}+\)$/gu;

const FALSE_WORDS = ['false', 'no', 'unchecked', 'off', '0'];
const TRUE_WORDS = ['true', 'yes', 'checked', 'on', '1'];

const SHORT_OPTION_MAX_LEN = 15;
const NEEDLE_LENGTH_RATIO = 3;
const MIN_NEEDLE_LENGTH = 3;
const MIN_INNER_OPTION_LENGTH = 4;

const log = createLogger('optionMatch');

/**
 * The option that answers a value of the applicant's profile in the field of this label. A wrong answer is worse than
 * none, so whatever only resembles the value is no match. No line of the log holds the value or an option.
 */
export function pickComboboxOption(optionTexts: readonly string[], needle: string, field = ''): string | null {
  const wanted = fold(needle);
  if (wanted === '') return null;
  log.trace(`pick: needle length ${needle.length}, ${optionTexts.length} options`);
  const isDecline = DECLINES.test(wanted);
  const isOffered = (text: string) => !PLACEHOLDER.test(text) && (isDecline || !/^no answer\b/i.test(text));
  const options = optionTexts.filter((text) => isOffered(text.trim()));
  const found = (text: string | undefined | null, how: string) => {
    log.debug(text == null ? `${how} → null` : `matched via ${how}`);
    return text ?? null;
  };
  if (options.length === 0) return found(null, 'no options after placeholder strip');

  const exact = options.find((text) => fold(text) === wanted);
  if (exact !== undefined) return found(exact, 'exact');

  const time = clockTime(needle);
  const times = options.map(clockTime);
  const hasHalves = options.some(saysHalf);
  const isWholeDay = hasHalves || times.some((it) => it && it >= '13'); // or a field beside it has the halves
  const mayBeEvening = hasHalves && !saysHalf(needle) && time && time >= '01' && time < '13';
  const isNoted = options.some((text) => fold(text).startsWith(wanted)); // such as "6:30 PM (2 left)"
  if (time && isWholeDay && !mayBeEvening && !isNoted) return found(options[times.indexOf(time)], 'time');

  const isYes = yesOrNo(wanted);
  if (isYes !== undefined || wanted.length < MIN_NEEDLE_LENGTH) {
    const [sentence, ...others] = new Set(options.filter((text) => firstWord(fold(text)) === wanted));
    if (sentence !== undefined) return found(others.length === 0 ? sentence : null, 'word-prefix');
  }
  if (isYes !== undefined) {
    const answer = answerTo(options, isYes);
    return found(answer, answer === undefined ? 'boolean literal with no deterministic option' : 'boolean-literal');
  }
  if (isDecline) {
    const decline = shortest(options.filter((text) => DECLINES.test(fold(text))));
    return found(decline, decline === undefined ? 'decline needle with no decline option' : 'decline-synonym');
  }
  const word = SENTENCE.exec(needle.trim())?.[0].toLowerCase();
  const [alike, ...others] = options.filter((text) => firstWord(fold(text)) === word);
  if (alike !== undefined && others.length === 0) return found(alike, 'yes or no');
  const country = pickByCountryName(needle, options);
  if (country !== null) return found(country, 'country-name view');
  if (isProse(wanted, options)) return found(null, 'long free-text needle over short options');

  const isLong = wanted.length >= MIN_NEEDLE_LENGTH;
  const [wider, ...rivals] = new Set(isLong ? options.filter((text) => says(fold(text), wanted)) : []);
  if (rivals.length > 0) {
    const [bare, ...others] = [wider!, ...rivals].filter((text) => withoutNotes(fold(text)) === wanted);
    return found(others.length === 0 ? bare : null, 'several options that say more');
  }
  if (wider !== undefined) return found(wider, 'substring');
  const isName = asksForName(field);
  // Each part may be about something else, as in "German (native), English (fluent)".
  const parts = needle.split(/[,;]/).map(fold);
  const isAnswer = (option: string) => parts.length === 1 || parts.some((it) => it.startsWith(option));
  const isInner = (option: string) => {
    return isName ? isNameIn(needle, option) : says(wanted, option) && isAnswer(option);
  };
  const inner = options.filter((text) => text.trim().length >= MIN_INNER_OPTION_LENGTH && isInner(fold(text)));
  if (inner.length > 0) return found(longest(inner), 'inverse-substring');
  return found(null, `no match across ${options.length} options`);
}

/** As "9:30 PM" does. */
function saysHalf(text: string): boolean {
  return timeOf(text.trim()) !== undefined;
}

/** Of "9:30 PM" and "21:30". */
function clockTime(text: string): string | undefined {
  return timeOf(text.trim()) ?? /^(?:[01]?\d|2[0-3]):[0-5]\d$/.exec(text.trim())?.[0].padStart(5, '0');
}

/** What a word in small letters says, if it is one for either. */
export function yesOrNo(word: string): boolean | undefined {
  if (TRUE_WORDS.includes(word)) return true;
  return FALSE_WORDS.includes(word) ? false : undefined;
}

/** Whether the value answers a question whose few options are all there at once: yes, no, or nothing. */
export function isFixedAnswer(value: string): boolean {
  return yesOrNo(fold(value)) !== undefined || DECLINES.test(fold(value)) || SENTENCE.test(value);
}

/** Whether most options are a country and its dialling code, such as "Peru +51". */
export function isCountryCodeOptions(options: readonly string[]): boolean {
  return options.length > 0 && options.filter((text) => dialled(text) !== null).length * 2 >= options.length;
}

export function pickByCountryName(needle: string, options: readonly string[]): string | null {
  const wanted = placeName(needle);
  if (wanted === '' || !isCountryCodeOptions(options)) return null;
  return shortest(options.filter((text) => dialled(text)?.country === wanted)) ?? null;
}

/** The option for a phone number or its beginning. Several countries share a code, so that of the applicant decides. */
export function pickByDiallingCode(number: string, options: readonly string[], country = ''): string | null {
  const digits = number.replace(/\D/g, '');
  const isWhole = number.trim().startsWith('+');
  const fits = options.filter((text) => !isWhole || digits.startsWith(dialled(text)?.code ?? 'none'));
  const [first, ...others] = fits;
  return pickByCountryName(country, fits) ?? (isWhole && others.length === 0 ? first : undefined) ?? null;
}

function dialled(text: string): { country: string; code: string } | null {
  const [, before = '', code = '', after = ''] = /^([^+]*?)\s*\(?\+(\d[\d\s.()-]*)(.*)$/.exec(text.trim()) ?? [];
  const country = placeName(before || after);
  return country === '' ? null : { country, code: code.replace(/\D/g, '') };
}

/** Whether a text has these words, and not to deny them as "Not Hispanic or Latino" does. */
export function says(text: string, words: string): boolean {
  return hasWords(text, words) && !DENIES.test(text.slice(0, text.indexOf(words)));
}

/** Whether an option is a whole name within the value. A part of one is none: "Delta Dental" is not "Delta". */
function isNameIn(value: string, option: string): boolean {
  return value.split(/[,/]/).some((part) => fold(part.trim().replace(AROUND_NAME, '')) === option);
}

function answerTo(options: readonly string[], isYes: boolean): string | undefined {
  const word = isYes ? 'yes' : 'no';
  const bare = options.find((text) => fold(text) === word);
  const sentences = options.filter((text) => firstWord(fold(text)) === word);
  const isDenied = !isYes && sentences.length === 0;
  const [answer, ...others] = isDenied ? options.filter((text) => fold(text).startsWith('not ')) : sentences;
  return bare ?? (others.length === 0 ? answer : undefined);
}

/** A sentence is no answer to a question with a few short ones. */
function isProse(wanted: string, options: readonly string[]): boolean {
  const length = Math.max(...options.map((text) => text.trim().length));
  return (
    length <= SHORT_OPTION_MAX_LEN && wanted.length > length * NEEDLE_LENGTH_RATIO && wanted.split(' ').length >= 4
  );
}

function fold(text: string): string {
  const plain = (it: string) => it.replace(/\s+/g, ' ').trim();
  return plain(SAME_WORDS.reduce((it, [words, same]) => it.replace(words, same), plain(text).toLowerCase()));
}

/** Without a code such as that in "VA - Virginia" or "United States (US)", and without pronouns. */
function withoutNotes(text: string): string {
  return text
    .replace(/\s*\((?:[a-z]{2,3}|(?:he|she|they)\b[^)]*)\)/g, '')
    .replace(/^[a-z]{2,3} ?[-–:] ?| ?[-–:] ?[a-z]{2,3}$/g, '')
    .trim();
}

function firstWord(text: string): string {
  return /^\p{L}+/u.exec(text)?.[0] ?? '';
}

function shortest(texts: readonly string[]): string | undefined {
  return texts.toSorted((a, b) => a.length - b.length)[0];
}

function longest(texts: readonly string[]): string | undefined {
  return texts.toSorted((a, b) => b.length - a.length)[0];
}
