import assert from 'node:assert/strict';
import { test } from 'node:test';
import { prepareWebsiteRecipe, websiteUrl } from './website-recipe.ts';

const recipe = {
  version: 1,
  name: 'search',
  description: 'Finds products.',
  origin: 'https://shop.example',
  urlTemplate: 'https://shop.example/{query}?again={query}&page={page}',
  inputs: ['query', 'page'],
  ready: 'main',
  rows: 'li',
  fields: [{ name: 'title', read: 'text', required: true }],
  limit: 10,
  maxPages: 1,
};
const inputs = { query: 'a/b c', page: '{1}' };

test('inputs are put in as data, wherever the template names them', () => {
  const { url, origin } = prepareWebsiteRecipe(recipe, inputs);
  assert.equal(url.href, 'https://shop.example/a%2Fb%20c?again=a%2Fb%20c&page=%7B1%7D');
  assert.equal(origin, 'https://shop.example');
  const half = prepareWebsiteRecipe(recipe, { ...inputs, query: '\ud83d' });
  assert.equal(half.url.pathname, '/%EF%BF%BD', 'half a character is no reason to fail');
});

const ORIGIN = 'Use an exact origin without a path.';
const START = 'Start the URL template with the exact recipe origin.';
const NAMED = 'URL inputs must match the recipe inputs.';
const FIELDS = 'Use unique field names and attributes only for attribute readers.';
const refused: { name: string; change: object; inputs?: Record<string, string>; text: string }[] = [
  { name: 'an unknown field', change: { script: 'alert()' }, text: 'Invalid website recipe.' },
  { name: 'an origin with a slash', change: { origin: 'https://shop.example/' }, text: ORIGIN },
  { name: 'an origin in capitals', change: { origin: 'https://Shop.example' }, text: ORIGIN },
  { name: 'an origin with the usual port', change: { origin: 'https://shop.example:443' }, text: ORIGIN },
  { name: 'a missing input', change: {}, inputs: { page: '1' }, text: 'Supply exactly the declared command inputs.' },
  {
    name: 'an input too many',
    change: {},
    inputs: { ...inputs, more: '' },
    text: 'Supply exactly the declared command inputs.',
  },
  { name: 'an unused input', change: { urlTemplate: 'https://shop.example/{query}' }, text: NAMED },
  {
    name: 'a placeholder that is no input',
    change: { urlTemplate: 'https://shop.example/{query}{page}{other}' },
    text: NAMED,
  },
  { name: 'an input as host', change: { urlTemplate: 'https://{query}.example/{page}' }, text: START },
  {
    name: 'an input that goes on with the host',
    change: { urlTemplate: 'https://shop.example{query}/{page}' },
    text: START,
  },
  { name: 'a field twice', change: { fields: [recipe.fields[0], recipe.fields[0]] }, text: FIELDS },
  { name: 'an attribute not named', change: { fields: [{ ...recipe.fields[0], read: 'attribute' }] }, text: FIELDS },
  { name: 'an attribute of a text', change: { fields: [{ ...recipe.fields[0], attribute: 'href' }] }, text: FIELDS },
  {
    name: 'braces that name nothing',
    change: { urlTemplate: `${recipe.urlTemplate}&{1}` },
    text: 'Invalid command URL template.',
  },
  {
    name: 'an address that grows too long',
    change: {},
    inputs: { ...inputs, query: ' '.repeat(1_000) },
    text: 'Invalid command URL template.',
  },
];
for (const { name, change, inputs: given = inputs, text } of refused) {
  test(`a recipe is refused for ${name}`, () => {
    const prepare = () => prepareWebsiteRecipe({ ...recipe, ...change }, given);
    assert.throws(prepare, { code: 'invalid_args', userMessage: text });
  });
}

test('only plain web addresses are visited', () => {
  const text = 'The website command must stay on its declared origin.';
  assert.equal(websiteUrl('HTTP://localhost:8080').href, 'http://localhost:8080/');
  assert.throws(() => websiteUrl('/path'), { code: 'invalid_args', userMessage: 'Use an absolute web URL.' });
  for (const url of ['file:///etc/passwd', 'blob:https://a.example/1', 'https://user@a.example', 'about:blank']) {
    assert.throws(() => websiteUrl(url), { code: 'invalid_args', userMessage: text }, url);
  }
  assert.throws(() => websiteUrl('https://a.example:444/', 'https://a.example'), { userMessage: text });
});
