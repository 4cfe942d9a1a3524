/*
 * Checks which addresses count as Ashby postings, how the form's definition is read from the state
 * in the page, and when the vendor is asked for it instead. No browser or network is involved:
 * page readers are small fakes with only the members that the tested function uses. Most cases are
 * tables of input and expected outcome, each row becoming a test of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PageReader, PageResponse } from '../form-adapter.ts';
import { parsePage } from '../page-document.ts';
import { ashbyPosting, detectAshby, fetchSchema, parseAppData } from './posting-schema.ts';

const ID = '0b2a4b7e-0000-4000-8000-1234567890ab';
const POSTING = `https://jobs.ashbyhq.com/acme/${ID}`;

/**
 * Case, query, hash and a closing slash do not matter, and port 443 is the default of https.
 * Another scheme, port or host, a user name before the host, a dot in the organization, a short id
 * or a longer path each rule an address out.
 */
const addresses: [url: string, isPosting: boolean][] = [
  [`${POSTING}/application`, true],
  [`${POSTING}/Application/?source=x#y`, true],
  [`${POSTING.replace(ID, ID.toUpperCase())}`, true],
  [`${POSTING.replace('.com', '.com:443')}`, true],
  [POSTING.replace('https', 'http'), false],
  [POSTING.replace('.com', '.com:8443'), false],
  [POSTING.replace('jobs', 'maria@jobs'), false],
  [POSTING.replace('.com', '.com.example.com'), false],
  [POSTING.replace('acme', 'ac.me'), false],
  [POSTING.replace('0000', '000'), false],
  [`${POSTING}/application/more`, false],
  ['jobs', false],
];
for (const [url, isPosting] of addresses) {
  test(`${url} is ${isPosting ? 'a' : 'no'} posting`, () => assert.equal(ashbyPosting(url) !== undefined, isPosting));
}

test('the page that describes a job is left to others', async () => {
  // Both pages have a valid posting address, so only the question box in the markup can make the
  // difference.
  const detect = (html: string) => detectAshby({ url: POSTING, dom: async () => parsePage(html) } as PageReader);
  assert.deepEqual(await Promise.all(['<p>A job', '<div data-field-path="a">'].map(detect)), [false, true]);
});

/**
 * Of five entries two survive: one with its field as an object and one with it as JSON text.
 * Broken JSON, a field without a title and null are dropped without an error. The text 'true' is
 * not the boolean, so B is not required. The brace, quotes and backslash in the first title try
 * the search for the end of the object.
 */
const FORM = {
  applicationForm: {
    sections: [
      {
        fieldEntries: [
          { field: { path: 'a', title: 'A "}" \\', type: 'String' }, isRequired: true },
          { field: '{"path":"b","title":"B","type":"Boolean"}', isRequired: 'true', isHidden: true },
          { field: '{' },
          { field: { path: 'c' } },
          null,
        ],
      },
    ],
  },
};
const FIELDS = [
  { path: 'a', title: 'A "}" \\', type: 'String', required: true, hidden: false, options: [] },
  { path: 'b', title: 'B', type: 'Boolean', required: false, hidden: true, options: [] },
];
/**
 * The second statement has braces of its own, so reading up to the last brace in the script would
 * fail.
 */
const inPage = (posting: unknown) => `<script>window.__appData = ${JSON.stringify({ posting })}; x = {}</script>`;

/**
 * One row for each step of the parser, in order: no marker, no brace, no matching end, invalid
 * JSON, no posting. In the third row the only closing brace is inside a string and must not count.
 */
const unreadable: [html: string, message: RegExp][] = [
  ['<p>', /^No __appData state in the Ashby page$/],
  ['window.__appData', /^No object literal after __appData$/],
  [`window.__appData = {"a":"}"`, /^Could not find a balanced __appData object literal$/],
  [`window.__appData = {'a':1}`, /^Could not parse Ashby page state: ./],
  [`window.__appData = {"posting":[]}`, /^No posting in the Ashby page state$/],
];
for (const [html, message] of unreadable) {
  test(`no definition in the page: ${message.source}`, () => {
    assert.throws(() => parseAppData(html), { name: 'SchemaParseError', message });
  });
}

test('the vendor is asked only for what the page lacks, in the words of its own page', async () => {
  const asked: Parameters<PageReader['fetch']>[] = [];
  const read = (html: string) => {
    const fetch: PageReader['fetch'] = async (...request) => {
      asked.push(request);
      return { status: 200, body: JSON.stringify({ data: { jobPosting: FORM } }) };
    };
    return fetchSchema({ url: POSTING, domHtml: async () => html, fetch } as PageReader);
  };
  assert.deepEqual(await read(inPage(FORM)), FIELDS);
  assert.equal(asked.length, 0);
  // A readable posting without a form and all the unreadable pages lead to the same request and
  // the same fields.
  for (const html of [inPage({ title: 'No form' }), ...unreadable.map(([it]) => it)]) {
    assert.deepEqual(await read(html), FIELDS);
  }
  assert.equal(asked.length, 1 + unreadable.length);
  const [url, { body, ...request } = {}] = asked[0]!;
  assert.equal(url, 'https://jobs.ashbyhq.com/api/non-user-graphql?op=ApiJobPosting');
  assert.equal(request.method, 'POST');
  assert.match(body!, /^\{"operationName":"ApiJobPosting","query":"query ApiJobPosting\(/);
  // Pins the order of the keys in the body as well as the values taken from the address.
  assert.ok(
    body!.endsWith(`"variables":{"organizationHostedJobsPageName":"acme","jobPostingId":"${ID}"}}`),
    'the variables come last',
  );
});

/**
 * A missing jobPosting and one that is null fail at different steps, hence the different messages
 * for the third and fourth rows.
 */
const failures: [answer: PageResponse, message: string][] = [
  [{ status: 503, body: '' }, 'Ashby GraphQL fetch failed: 503'],
  [{ status: 200, body: '{"errors":[{},{}]}' }, 'Ashby GraphQL response carried errors: 2'],
  [{ status: 200, body: '{"data":null}' }, 'Ashby GraphQL response carried no jobPosting data'],
  [{ status: 200, body: '{"data":{"jobPosting":null}}' }, 'No posting object to parse'],
  [{ status: 200, body: '{"data":{"jobPosting":{}}}' }, 'No applicationForm in the Ashby posting'],
];
for (const [answer, message] of failures) {
  test(`an answer without a form: ${message}`, async () => {
    // An empty page has no state, which forces the request whose answer is being tested.
    const page = { url: POSTING, domHtml: async () => '', fetch: async () => answer } as unknown as PageReader;
    await assert.rejects(fetchSchema(page), { message });
  });
}
