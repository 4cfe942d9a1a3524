/*
 * Checks what links an answer to its web pages: the list of sources, the proof of citations, the
 * links to a quote and the inline formatting that decides where a phrase can stand. Most tests
 * build recorded tool rows for one page and pass them in as the calls of an answer. A citation
 * counts only if a page row and a `cite_sources` row agree with the text of the answer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { answer, toolRow } from '../tools/testing.ts';
import { splitAtCitations, textFragmentLink, validatedCitations } from './citations.ts';
import { inlineMarkdownTokens } from './inline-markdown.ts';
import { latestSources } from './latest-sources.ts';

const url = 'https://shop.example/chair';
const element = { selector: 'b', tag: 'b', role: '', attributes: {} };

/**
 * A complete read of the page with a single element. `fields` replaces parts of the result, such
 * as `truncated`.
 */
function inspected(text: string, fields = {}) {
  const page = {
    state: 'ok',
    sourceUrl: url,
    title: 'Chair',
    truncated: false,
    elements: [{ ...element, text }],
    ...fields,
  };
  return toolRow('browser_inspect', { url }, page, { id: 'page' });
}

/**
 * Its first result has the same address as the inspected page, so the two compete for one entry.
 */
const found = toolRow(
  'web_search',
  {},
  {
    provider: 'Bing',
    query: 'chair',
    state: 'ok',
    searchUrl: '',
    checkedAt: '',
    results: [
      { title: 'Found', url, snippet: '' },
      { title: 'Other', url: 'https://other.example/', snippet: '' },
    ],
  },
  { id: 'search' },
);

test('a page that was read stands for the search result of its address', () => {
  const titles = (...rows: Parameters<typeof latestSources>[0]) =>
    latestSources(rows).map(({ title, kind }) => [title, kind]);
  const both = ['Chair', 'page'];
  const other = ['Other', 'search'];
  // In this order the page replaces the search result, but a `Map` keeps the place of a key that
  // is set again. In the next one the page is already there and the search result is passed over.
  // Either way the page comes first.
  assert.deepEqual(titles(found, inspected('$5')), [both, other]);
  assert.deepEqual(titles(inspected('$5'), found), [both, other]);
  assert.deepEqual(titles(inspected('$5', { state: 'source_changed' })), []);
  // Without a title in its output, the row lends its summary. A read that came back `empty` still
  // counts as a source.
  const extracted = toolRow(
    'browser_extract',
    {},
    { state: 'empty', sourceUrl: url },
    { summary: 'Read website data' },
  );
  assert.deepEqual(titles(extracted), [['Read website data', 'page']]);
});

/**
 * Unless `fields` says otherwise, the quote is one that the inspected page contains.
 */
const cite = (phrase: string, fields = {}) => ({ answer: phrase, sourceUrl: url, quote: 'costs $5', ...fields });

/**
 * A phrase has to lie within one visible piece. `It is **only** $5` is cut into `It is `, `only`
 * and ` $5`, so `only $5` is in none of them. Code is not cut, and its asterisks are part of what
 * the reader sees. When two citations share a phrase, both are dropped.
 */
const citations: { name: string; text: string; cited: ReturnType<typeof cite>[]; page?: object; accepted: number }[] = [
  { name: 'a proven phrase', text: 'It is **$5**.', cited: [cite('$5')], accepted: 1 },
  { name: 'a phrase that stands twice', text: '$5, really $5', cited: [cite('$5')], accepted: 0 },
  { name: 'a phrase across formatting', text: 'It is **only** $5', cited: [cite('only $5')], accepted: 0 },
  { name: 'a phrase with signs in code', text: '```\nIt is **$5**\n```', cited: [cite('**$5**')], accepted: 1 },
  { name: 'a phrase cited twice', text: '$5', cited: [cite('$5'), cite('$5')], accepted: 0 },
  { name: 'a quote that the page lacks', text: '$5', cited: [cite('$5', { quote: 'costs $6' })], accepted: 0 },
  { name: 'a page that was not read', text: '$5', cited: [cite('$5', { sourceUrl: `${url}/2` })], accepted: 0 },
  { name: 'a private address', text: '$5', cited: [cite('$5', { sourceUrl: `${url}?__pii_A__` })], accepted: 0 },
  { name: 'a page read in part', text: '$5', cited: [cite('$5')], page: { truncated: true }, accepted: 0 },
];

for (const { name, text, cited, page, accepted } of citations) {
  test(`${name} is ${accepted ? '' : 'not '}linked`, () => {
    const report = toolRow('cite_sources', {}, { citations: cited });
    const message = answer('m', [inspected('The chair costs $5 today', page), report], text);
    assert.equal(validatedCitations(message).length, accepted);
    assert.deepEqual(validatedCitations({ ...message, role: 'user' }), []);
  });
}

test('a growing answer without citations has the same ones at each word', () => {
  // Strict `equal` compares arrays by identity, so a new empty array for each call would fail
  // here.
  assert.equal(validatedCitations(answer('m', [], 'The')), validatedCitations(answer('m', [], 'The chair')));
});

test('a complete read of rows proves the texts that it shows', () => {
  const recipe = {
    version: 1,
    name: 'chairs',
    description: 'Chairs',
    origin: 'https://shop.example',
    urlTemplate: url,
    inputs: [],
    ready: 'b',
    rows: 'b',
    fields: [
      { name: 'price', read: 'text', required: true },
      { name: 'link', read: 'attribute', attribute: 'href', required: false },
    ],
    limit: 1,
    maxPages: 1,
  };
  // Both values are in the row, but `link` is read from an attribute, which the page does not show
  // as text. Hence `costs $6` proves nothing.
  const rows = [{ price: 'costs $5', link: 'costs $6' }];
  const result = { state: 'ok', rows, complete: true, pages: 1, sourceUrl: url, checkedAt: '', issues: [] };
  const accepted = (quote: string, fields = {}) => {
    const read = toolRow('browser_extract', { recipe, inputs: {} }, { ...result, ...fields });
    const report = toolRow('cite_sources', {}, { citations: [cite('$5', { quote })] });
    return validatedCitations(answer('m', [read, report], '$5')).length;
  };
  assert.equal(accepted('costs $5'), 1);
  assert.equal(accepted('costs $6'), 0);
  // The rows of a read over several pages cannot be tied to one address, so they prove nothing.
  assert.equal(accepted('costs $5', { pages: 2 }), 0);
});

test('of phrases that overlap the first and longest is linked', () => {
  // `only` and `only $5` both start at 0, and the longer one goes first. It ends at 7, so `only`
  // at 0 and `5 today` at 6 are skipped.
  const pieces = splitAtCitations('only $5 today', [cite('only'), cite('only $5'), cite('5 today')]);
  assert.deepEqual(
    pieces.map(({ text, cite }) => [text, cite?.answer]),
    [
      ['', undefined],
      ['only $5', 'only $5'],
      [' today', undefined],
    ],
  );
});

test('a citation links to its quote on the page', () => {
  // The hyphen is encoded by hand, since `encodeURIComponent` leaves it alone and it has a meaning
  // of its own in a text fragment. An old text fragment is replaced, while a plain one such as
  // `#top` stays. Half a surrogate pair makes the encoding throw, which ends in `null`.
  const link = (sourceUrl: string, quote = 'a-b c') => textFragmentLink({ answer: '$5', sourceUrl, quote });
  assert.equal(link('https://a.example/#top'), 'https://a.example/#top:~:text=a%2Db%20c');
  assert.equal(link('https://a.example/#:~:text=old'), 'https://a.example/#:~:text=a%2Db%20c');
  assert.equal(link('https://a.example/', '\ud800 '), null);
  assert.equal(link('file:///a'), null);
});

/**
 * Maps each line to the kinds of its tokens, in order. Asterisks behind a Latin letter, a digit or
 * a closing bracket are left as text, which spares formulas; behind a Chinese character they still
 * open bold or italic. Marks within code stay text, since formatting does not nest.
 */
const lines: Record<string, string[]> = {
  'a **bold** b *it* c _it_ d `co*de*`': ['text', 'bold', 'text', 'italic', 'text', 'italic', 'text', 'code'],
  'snake_case_name and 2 * 3 * 4 or 2*3*4': ['text'],
  '**5** of **6**': ['bold', 'text', 'bold'],
  größe_ä_x: ['text'],
  '3**2 + 4**2 = 25, (a)*b*c and price*tax*count': ['text'],
  '中文**粗体**和*斜体*': ['text', 'bold', 'text', 'italic'],
};

for (const [line, kinds] of Object.entries(lines)) {
  test(`formatting: ${line}`, () => {
    assert.deepEqual(
      inlineMarkdownTokens(line).map(({ kind }) => kind),
      kinds,
    );
  });
}
