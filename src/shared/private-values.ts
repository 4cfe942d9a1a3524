/** Answers that anybody may give, also as the program writes them. */
const PLAIN_ANSWERS = ['yes', 'no', 'true', 'false', 'other'];
/** Answers about the user that are also ordinary words, but seldom with a capital. */
const CAPITALISED_ANSWERS = ['Male', 'Female', 'White'];

/** Of a phone, card or account number, which is hidden in any spelling. */
export const MIN_NUMBER_DIGITS = 7;

/** Whether a value of the profile tells nothing about whose it is, so that every text may show it. */
export function identifiesNobody(value: string): boolean {
  const answer = value.trim().toLowerCase();
  return PLAIN_ANSWERS.includes(answer) || /^\p{Script=Latin}$/u.test(answer); // "a" is a word, and so is "é"
}

/**
 * Where "IN" and "US" are places, "in" and "us" are words. So a value of two letters stands only for itself in capitals,
 * and a name such as "Li" or an answer such as "White" also for itself as written. Null where every spelling counts.
 */
export function spellingsOf(value: string): string[] | null {
  if (!/^\p{L}{2}$/u.test(value) && !CAPITALISED_ANSWERS.includes(value)) return null;
  const capitals = value.toUpperCase();
  return /^\p{Lu}/u.test(value) && value !== capitals ? [capitals, value] : [capitals];
}

export function digitsOf(text: string): string {
  return text.match(/\d+/g)?.join('') ?? '';
}
