import type { ProfileField } from '../../src/shared/sdk/index.ts';

type PiiType = NonNullable<ProfileField['piiType']>;

/** They are also parts of others, as in "Language", "Trace" and "Capacity". */
const WHOLE_WORDS = ['age', 'race', 'city', 'ssn', 'iban'];

/** The first whose word is anywhere in the label. */
const WORDS: [category: PiiType, words: string[], except?: string][] = [
  ['name', ['name'], 'company'],
  ['email', ['email']],
  ['phone', ['phone', 'mobile']],
  ['location', ['address', 'street', 'city', 'location', 'zip', 'postal']],
  ['school', ['school', 'university', 'college']],
  ['employer', ['employer', 'company']],
  ['url', ['linkedin', 'github', 'url']],
  ['work_auth', ['sponsorship', 'authorization', 'visa', 'work auth']],
  ['demographic', ['gender', 'race', 'ethnicity', 'lgbt', 'veteran', 'disability', 'birthday', 'birth', 'age']],
  ['sensitive', ['social security', 'ssn', 'passport', 'national id', 'tax id', 'iban', 'account number', 'driver']],
];

/** What a field with this label most likely tells about the user. */
export function guessPiiType(label: string): PiiType | null {
  const name = label.toLowerCase();
  const parts = name.split(/[^a-z]+/);
  const isIn = (word: string) => (WHOLE_WORDS.includes(word) ? parts : name).includes(word);
  const fits = ([, words, except]: (typeof WORDS)[number]) => words.some(isIn) && !(except && name.includes(except));
  return WORDS.find(fits)?.[0] ?? null;
}
