/** The words of streets, in full and for short. */
const WORDS = Object.entries({
  ...{ street: ['st'], avenue: ['ave', 'av'], road: ['rd'], boulevard: ['blvd', 'bd'], drive: ['dr'], lane: ['ln'] },
  ...{ court: ['ct'], place: ['pl'], square: ['sq'], terrace: ['ter'], parkway: ['pkwy'], highway: ['hwy'] },
  ...{ circle: ['cir'], crescent: ['cres'], straße: ['str', 'strasse'] },
}).map(([word, short]) => [word, ...short]);
/** The last one counts: "St" in "12 St James Place" is a saint. German streets are one word with theirs. */
const STREET = new RegExp(`^(.*(?:\\s|(?=str)))(${WORDS.flat().join('|')})(?![\\p{L}\\d])\\.?(.*)$`, 'isu');
const HAS_HOUSE_NUMBER = /^\d+\p{L}?\s|\s\d+\s?\p{L}?$/u;

/** Of an address such as "12 Main Street, Apt 4", which many texts write over several lines, "12 Main Street". */
export function streetAlone(address: string): string | undefined {
  const [street = ''] = address.split(',');
  return street !== address && HAS_HOUSE_NUMBER.test(street) ? street : undefined;
}

/** How texts write an address with a house number, such as "12 Main Street, Apt 4": "12 Main St. Apt 4". */
export function writtenStreets(value: string): string[] {
  const [street = ''] = value.split(',');
  if (!HAS_HOUSE_NUMBER.test(street)) return [];
  const rest = value.slice(street.length);
  const ends = new Set([rest, rest.replaceAll(',', '')]);
  const [, start, word = '', end = ''] = STREET.exec(street) ?? [];
  const words = WORDS.find((it) => it.includes(word.toLowerCase())) ?? [];
  const streets = [street, ...words.flatMap((it) => [start + it + end, `${start}${it}.${end}`])];
  const addresses = streets.flatMap((it) => Array.from(ends, (after) => it + after));
  return [...new Set(addresses.map((it) => it.replace(/\.$/, '')))]; // the last dot may be that of a sentence
}
