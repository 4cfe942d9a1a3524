import type { ProfileField } from '../../src/shared/sdk/index.ts';

type PiiType = NonNullable<ProfileField['piiType']>;

/** The first whose word is anywhere in the label. */
const WORDS: [category: PiiType, words: string[], except?: string][] = [
  ['demographic', ['ethnicity', 'lgbt']], // before "city"
  ['name', ['name'], 'company'],
  ['email', ['email']],
  ['phone', ['phone', 'mobile']],
  ['location', ['address', 'city', 'location', 'zip', 'postal']],
  ['school', ['school', 'university', 'college']],
  ['employer', ['employer', 'company']],
  ['url', ['linkedin', 'github', 'url']],
  ['work_auth', ['sponsorship', 'authorization', 'visa', 'work auth']],
  ['demographic', ['gender', 'race', 'veteran', 'disability', 'birthday', 'birth', 'age']],
];

/** What a field with this label most likely tells about the user. */
export function guessPiiType(label: string): PiiType | null {
  const name = label.toLowerCase();
  const fits = ([, words, except]: (typeof WORDS)[number]) =>
    words.some((word) => name.includes(word)) && !(except && name.includes(except));
  return WORDS.find(fits)?.[0] ?? null;
}
