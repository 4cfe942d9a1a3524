import { normalizeName } from '../../../../../shared/normalize-name.ts';
import { hasWords } from './select-common.ts';

const STATES = `AL Alabama, AK Alaska, AZ Arizona, AR Arkansas, CA California, CO Colorado, CT Connecticut, DE Delaware,
  DC District of Columbia, FL Florida, GA Georgia, HI Hawaii, ID Idaho, IL Illinois, IN Indiana, IA Iowa, KS Kansas,
  KY Kentucky, LA Louisiana, ME Maine, MD Maryland, MA Massachusetts, MI Michigan, MN Minnesota, MS Mississippi,
  MO Missouri, MT Montana, NE Nebraska, NV Nevada, NH New Hampshire, NJ New Jersey, NM New Mexico, NY New York,
  NC North Carolina, ND North Dakota, OH Ohio, OK Oklahoma, OR Oregon, PA Pennsylvania, RI Rhode Island,
  SC South Carolina, SD South Dakota, TN Tennessee, TX Texas, UT Utah, VT Vermont, VA Virginia, WA Washington,
  WV West Virginia, WI Wisconsin, WY Wyoming, US United States, USA United States, UK United Kingdom`;

const NAMES = new Map(
  STATES.split(',').map((state) => {
    const [letters, ...name] = state.trim().split(' ');
    return [letters!.toLowerCase(), name.join(' ').toLowerCase()];
  }),
).set('united states of america', 'united states');

const STATE_NAMES = new Set(NAMES.values());

/** English comes first. */
const LANGUAGES = ['en', 'de', 'fr', 'es', 'pt', 'it', 'nl', 'pl'];
const LETTERS = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];

/** The English names of countries by those in each language. Made when it is first needed, which takes a moment. */
let countries: ReadonlyMap<string, string> | undefined;

/** The city first, then what lies around it. An address has numbers as well. */
function placeParts(place: string): string[] {
  const parts = place.split(',').map((part) => {
    const region = part.trim().replace(/ \d{5}(-\d{4})?$/, '');
    return STATE_NAMES.has(stateName(region)) ? region : part.trim();
  });
  return parts.filter((part) => part !== '' && !/\d/.test(part));
}

/** Whether a value can name one: a city and what lies around it, or a state. */
export function isPlace(value: string): boolean {
  return value.includes(',') || STATE_NAMES.has(stateName(value));
}

/** What to look for: the city alone, and where too many have its name, with its region. */
export function placeSearches(place: string): string[] {
  const [city = '', region] = placeParts(place);
  return region ? [city, `${city}, ${placeName(region)}`] : [city];
}

/** A city of the profile with what the profile knows of its surroundings: many have the same name. */
export function placeOfProfile(place: string, { City, State, Country }: Readonly<Record<string, unknown>>): string {
  if (typeof City !== 'string' || plainName(place) !== plainName(City)) return place;
  return [City, State, Country].filter((part) => typeof part === 'string' && part.trim() !== '').join(', ');
}

/**
 * The index of the suggestion for a place such as "Portland, OR", or -1. A city of the same name elsewhere is none. Either
 * side may leave a part out, such as the country.
 */
export function matchPlace(suggestions: readonly string[], place: string): number {
  const [city = '', ...around] = placeNames(place);
  const region = around.join(', ');
  const offered = suggestions.map((suggestion) => partsBehind(city, placeNames(suggestion)));
  const find = (fits: (parts: string[]) => boolean) => offered.findIndex((parts) => parts !== undefined && fits(parts));
  const named = find((parts) => around.every((part) => hasWords(parts.join(', '), part)));
  if (named >= 0) return named;
  const isOnly = offered.filter((parts) => parts !== undefined).length === 1;
  const shorter = find((parts) => (parts.length > 0 || isOnly) && parts.every((part) => hasWords(region, part)));
  if (shorter >= 0 || around.length < 2 || STATE_NAMES.has(around[0]!)) return shorter;
  // Other regions have a name in each language. It does not matter where the country has one such city.
  const isInCountry = (parts: string[] | undefined) => parts?.at(-1) === around.at(-1);
  return offered.filter(isInCountry).length === 1 ? find(isInCountry) : -1;
}

/** What a suggestion says behind the city. Undefined for another city. */
function partsBehind(city: string, [first = '', ...rest]: readonly string[]): string[] | undefined {
  if (city === '') return undefined;
  if (first === city) return rest;
  return rest.length === 0 && first.startsWith(`${city} `) ? [placeName(first.slice(city.length + 1))] : undefined;
}

/** A city can have the name of a country in another language, such as Granada. */
function placeNames(place: string): string[] {
  return placeParts(place).map((part, at) => (at === 0 ? stateName(part) : placeName(part)));
}

/** In one spelling, also for the letters of a state and for a country in another language. */
export function placeName(part: string): string {
  countries ??= countryNames();
  const name = stateName(part);
  return countries.get(name) ?? name;
}

function stateName(part: string): string {
  const name = plainName(part);
  return NAMES.get(name) ?? name;
}

function countryNames(): Map<string, string> {
  const found = new Map([
    ['turkey', 'turkiye'],
    ['czech republic', 'czechia'],
    ['republic of ireland', 'ireland'],
  ]);
  const languages = LANGUAGES.map((it) => new Intl.DisplayNames(it, { type: 'region', fallback: 'none' }));
  for (const code of LETTERS.flatMap((first) => LETTERS.map((second) => first + second))) {
    const names = languages.flatMap((it) => it.of(code) ?? []).map(plainName);
    for (const name of names) found.set(name, names[0]!);
  }
  return found;
}

/** Without accents. */
function plainName(part: string): string {
  return normalizeName(part.normalize('NFD').replace(/\p{M}/gu, '').replaceAll('.', ''));
}
