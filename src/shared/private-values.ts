import { WORD_NAMES } from './word-names.ts';

/** Answers that anybody may give, also as the program writes them. */
const PLAIN_ANSWERS = ['yes', 'no', 'true', 'false', 'other'];

/** Of a phone, card or account number, which is hidden in any spelling. */
export const MIN_NUMBER_DIGITS = 7;
/** Of the longest account numbers. */
const MAX_NUMBER_LENGTH = 34;

/** Whether a value of the profile tells nothing about whose it is, so that every text may show it. */
export function identifiesNobody(value: string): boolean {
  const answer = value.trim().toLowerCase();
  return PLAIN_ANSWERS.includes(answer) || /^\p{Script=Latin}$/u.test(answer); // "a" is a word, and so is "é"
}

/** Most texts have a postal code such as "2000" or an age such as "34" for a price, a year or a count. */
export function isShortNumber(value: string): boolean {
  return /^\d{1,4}$/.test(value.trim());
}

/**
 * Where "IN" and "US" are places, "in" and "us" are words. So a value of two letters stands only for itself in capitals,
 * and a name such as "Li" or "Will" also for itself as written. Null where every spelling counts.
 */
export function spellingsOf(value: string): string[] | null {
  if (!/^\p{L}{2}$/u.test(value) && !WORD_NAMES.has(value)) return null;
  const capitals = value.toUpperCase();
  return /^\p{Lu}/u.test(value) && value !== capitals ? [capitals, value] : [capitals];
}

/** Pages write a phone, card or account number in groups of their own. Null for any other value. */
export function numberPattern(value: string): RegExp | null {
  const characters = value.replace(/[^\p{L}\p{N}]/gu, '');
  const isNumber = digitsOf(characters).length >= MIN_NUMBER_DIGITS && /^[a-z0-9]+$/i.test(characters);
  if (!isNumber || characters.length > MAX_NUMBER_LENGTH) return null;
  const grouped = [...characters].join('[^a-z0-9]{0,3}');
  return new RegExp(`(?:\\+|\\((?=\\d+\\)))?(?<![a-z0-9])${grouped}(?![a-z0-9])`, 'gi');
}

export function digitsOf(text: string): string {
  return text.match(/\d+/g)?.join('') ?? '';
}
