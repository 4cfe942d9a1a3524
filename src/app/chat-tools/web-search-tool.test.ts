/*
 * Checks the web search from the recipe it sends to the results it gives back. The first test runs
 * the tool over a fake extractor that records its requests and answers with one fixed row. The
 * others hand made-up pages straight to searchResult, to see which links survive, which state is
 * reported and where long texts are cut.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelTool } from '../../platform/tool-base/index.ts';
import { webSearchResultSchema } from '../../shared/chat/search.ts';
import type { ExtractionResult, WebsiteRecipe } from '../../shared/sdk/contracts/browser.ts';
import { websiteRecipeSchema } from '../../shared/sdk/contracts/browser.ts';
import { matchesSchema } from '../../shared/sdk/index.ts';
import { jsonResult } from './json-result.ts';
import { searchResult, webSearchTool } from './web-search-tool.ts';

const row = (url: string, title: string | null = 'A chair', snippet: string | null = 'Oak') => ({
  title,
  url,
  snippet,
});
const sentBy = (address: string, prefix = 'a1') =>
  `https://www.bing.com/ck/a?u=${prefix}${Buffer.from(address).toString('base64url')}`;

/**
 * A complete page in state ok, unless rest overrides a field.
 */
function page(rows: ExtractionResult['rows'], rest: Partial<ExtractionResult> = {}): ExtractionResult {
  return {
    state: 'ok',
    rows,
    complete: true,
    pages: 1,
    sourceUrl: 'https://www.bing.com/search?q=chair',
    checkedAt: '2027-01-01T10:00:00.000Z',
    issues: [],
    ...rest,
  };
}

test('the page of results is read by a sound recipe, for five rows unless more are asked for', async () => {
  const requests: { recipe: WebsiteRecipe; inputs: object }[] = [];
  // Stands for the tool that reads websites. It keeps the requests, so that the recipe and the
  // inputs can be compared afterwards.
  const extract = {
    async execute(_id: string, request: (typeof requests)[0]) {
      requests.push(request);
      return jsonResult(page([row('https://shop.example/chair')]));
    },
  } as unknown as ModelTool;
  const found: string[] = [];
  const noteFound = (addresses: readonly string[]) => void found.push(...addresses);
  // A template on a local address shows that the origin of the recipe follows the template. The
  // app is a parameter, so that a call from outside Chat can be tried too.
  const search = (args: object, appId = 'chat') =>
    webSearchTool(extract, 'http://127.0.0.1:4174/fixtures/web-search.html?q={query}').tool.execute(
      'call',
      args,
      () => {},
      { appId, noteFound },
      undefined,
      { abortSignal: undefined },
    );
  const { content } = await search({ query: 'oak chair' });
  const result = JSON.parse((content[0] as { text: string }).text);
  assert.ok(matchesSchema(webSearchResultSchema, result));
  assert.deepEqual([result.query, result.results.length], ['oak chair', 1]);
  // The addresses of the results are also reported to the context, not just returned to the model.
  assert.deepEqual(found, ['https://shop.example/chair']);
  await search({ query: 'chair', limit: 9 });
  // The first search names no limit and gets 5, the second passes its 9 on. Both recipes must also
  // fit the schema for recipes.
  assert.deepEqual(
    requests.map(({ recipe, inputs }) => [
      matchesSchema(websiteRecipeSchema, recipe),
      recipe.origin,
      recipe.limit,
      inputs,
    ]),
    [
      [true, 'http://127.0.0.1:4174', 5, { query: 'oak chair' }],
      [true, 'http://127.0.0.1:4174', 9, { query: 'chair' }],
    ],
  );
  await assert.rejects(search({ query: ' ' }), { message: 'Enter a search query.' });
  await assert.rejects(search({ query: 'chair' }, 'notes'), { message: 'This tool is for Chat only.' });
});

// A row that yields no result of its own turns ok into incomplete: two rows with one destination
// give one result, and 1 is less than 2. In the case that is too long, each ä takes six characters
// once it is encoded, so 1,000 of them become 6,000. A page in state source_changed shows no
// results even though it has a row.
for (const { what, rows, state = 'ok', urls, expected } of [
  { what: 'a plain link', rows: [row('https://a.example')], urls: ['https://a.example/'], expected: 'ok' },
  {
    what: 'a link by way of the provider',
    rows: [row(sentBy('https://a.example/b?c=ä'))],
    urls: ['https://a.example/b?c=%C3%A4'],
    expected: 'ok',
  },
  { what: 'a way of another kind', rows: [row(sentBy('https://a.example/', 'b2'))], urls: [], expected: 'incomplete' },
  { what: 'a way to a script', rows: [row(sentBy('javascript:alert(1)'))], urls: [], expected: 'incomplete' },
  {
    what: 'a destination too long for a result',
    rows: [row(sentBy(`https://a.example/${'ä'.repeat(1_000)}`))],
    urls: [],
    expected: 'incomplete',
  },
  {
    what: "another page of the provider's",
    rows: [row('https://www.bing.com/images')],
    urls: [],
    expected: 'incomplete',
  },
  {
    what: 'the same destination twice',
    rows: [row('https://a.example'), row(sentBy('https://a.example/'))],
    urls: ['https://a.example/'],
    expected: 'incomplete',
  },
  { what: 'a link without a title', rows: [row('https://a.example', ' ')], urls: [], expected: 'incomplete' },
  { what: 'a page that asks for a sign-in', rows: [], state: 'login_required', urls: [], expected: 'login_required' },
  {
    what: 'a changed page',
    rows: [row('https://a.example')],
    state: 'source_changed',
    urls: [],
    expected: 'source_changed',
  },
] as const) {
  test(`results: ${what}`, () => {
    const result = searchResult('chair', page([...rows], { state }));
    assert.deepEqual([result.state, result.results.map(({ url }) => url)], [expected, urls]);
  });
}

test('long texts are cut and a missing snippet is empty', () => {
  const { results, issues } = searchResult(
    'chair',
    page([row('https://a.example', 'x'.repeat(800), null)], { issues: ['limit_reached'] }),
  );
  // The title goes from 800 characters to 500, the null snippet becomes an empty string, and the
  // issue of the page is passed on.
  assert.deepEqual([results[0]?.title.length, results[0]?.snippet, issues], [500, '', ['limit_reached']]);
});
