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
);

/** The city first, then what lies around it. */
export function placeParts(place: string): string[] {
  return place
    .split(',')
    .map((part) => part.trim())
    .filter(Boolean);
}

/** What to look for: the city alone, and where too many have its name, with its region. */
export function placeSearches(place: string): string[] {
  const [city = '', region] = placeParts(place);
  return region ? [city, `${city}, ${fullName(region)}`] : [city];
}

/** The index of the suggestion for a place such as "Portland, OR", or -1. A city of the same name elsewhere is none. */
export function matchPlace(suggestions: readonly string[], place: string): number {
  const [city = '', ...around] = placeParts(place).map(fullName);
  return suggestions.findIndex((suggestion) => {
    const [first = '', ...rest] = placeParts(suggestion).map(fullName);
    const isCity =
      city !== '' && (first === city || (rest.length === 0 && first.startsWith(city) && hasWords(first, city)));
    const region = rest.length > 0 ? rest.join(', ') : first.slice(city.length);
    return isCity && around.every((part) => hasWords(region, part));
  });
}

/** In one spelling, without accents. */
function fullName(part: string): string {
  const name = normalizeName(part.normalize('NFD').replace(/\p{M}/gu, '').replaceAll('.', ''));
  return NAMES.get(name) ?? name;
}
