/*
 * Checks how a written place is matched to a list of suggestions, and how a bare city is completed
 * from a profile. The table gives one test a row through `matchPlace`; the last test calls
 * `placeOfProfile` alone.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { matchPlace, placeOfProfile } from './places.ts';

/**
 * The order counts: Maine stands first, so a match by city alone gives index 0, and only the
 * region leads on to index 2.
 */
const PORTLANDS = ['Portland, ME, USA', 'Portland Heights, OR, USA', 'Portland, OR, USA'];

/**
 * Rows reach different steps of the match. "Portland, OR, United States" finds no suggestion with
 * both parts, so "Portland, Oregon" wins because all it says is in the wanted region. "Bayern" is
 * no known state, so the only Munich in Germany is taken; Oregon is one, so Maine is refused
 * though the country agrees.
 */
const cases: { name: string; place: string; suggestions?: string[]; chosen: string | undefined }[] = [
  { name: 'letters for letters', place: 'Portland, OR', chosen: 'Portland, OR, USA' },
  { name: 'a name for letters', place: 'Portland, Oregon', chosen: 'Portland, OR, USA' },
  { name: 'an address', place: 'Portland, OR, 97201, United States', chosen: 'Portland, OR, USA' },
  { name: 'a code behind the region', place: '1 Main St, Portland, OR 97201', chosen: 'Portland, OR, USA' },
  { name: 'a city alone', place: 'Portland', chosen: 'Portland, ME, USA' },
  { name: 'a region that is not offered', place: 'Portland, TX', chosen: undefined },
  { name: 'letters that are in a word', place: 'Paris, AR', suggestions: ['Paris, Arizona'], chosen: undefined },
  { name: 'a city in the name of another', place: 'York', suggestions: ['New York, NY'], chosen: undefined },
  { name: 'another country', place: 'Paris, France', suggestions: ['Paris, TX, USA'], chosen: undefined },
  {
    name: 'a suggestion without the country',
    place: 'Portland, OR, United States',
    suggestions: ['Portland, Maine', 'Portland, Oregon'],
    chosen: 'Portland, Oregon',
  },
  {
    name: 'a region in another language',
    place: 'Munich, Bayern, Germany',
    suggestions: ['Munich, ND, USA', 'Munich, Bavaria, Germany'],
    chosen: 'Munich, Bavaria, Germany',
  },
  {
    name: 'a state that is not offered',
    place: 'Portland, OR, USA',
    suggestions: ['Portland, ME, USA'],
    chosen: undefined,
  },
  { name: 'a list of cities', place: 'New York, NY', suggestions: ['New Jersey', 'New York'], chosen: 'New York' },
  { name: 'no commas', place: 'Lisbon, Portugal', suggestions: ['Lisbon Portugal'], chosen: 'Lisbon Portugal' },
  {
    name: 'a country in another language',
    place: 'Berlin, Germany',
    suggestions: ['Berlin, NH, USA', 'Berlin, Deutschland'],
    chosen: 'Berlin, Deutschland',
  },
  {
    name: 'a city with the name of a country',
    place: 'Granada, Spain',
    suggestions: ['Grenada, MS, USA', 'Granada España'],
    chosen: 'Granada España',
  },
  { name: 'accents', place: 'Sao Paulo', suggestions: ['São Paulo, Brazil'], chosen: 'São Paulo, Brazil' },
];

for (const { name, place, suggestions = PORTLANDS, chosen } of cases) {
  test(`a place is found by its city and what lies around it: ${name}`, () => {
    // No match gives -1, and reading the list at -1 gives undefined, which is what such rows
    // expect.
    assert.equal(suggestions[matchPlace(suggestions, place)], chosen);
  });
}

test('the city of the profile is the one in its state and country', () => {
  const profile = { City: 'New York', State: 'NY', Country: '' };
  // Case is ignored and the empty country is dropped, hence "New York, NY". "NY" stays as it is,
  // since letters are not expanded when compared with the city.
  assert.deepEqual(
    ['new york', 'NY', 'Boston'].map((place) => placeOfProfile(place, profile)),
    ['New York, NY', 'NY', 'Boston'],
  );
});
