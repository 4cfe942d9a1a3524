/*
 * Checks which values `sourceUrl` lets become a link, and in what form.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sourceUrl } from './search.ts';

/**
 * The `padEnd` row is 4097 long, one over the limit, and is refused before it is parsed. The
 * lower-case token is found because the text is upper-cased for the search.
 */
const cases: { value: unknown; url: string | null }[] = [
  { value: 'HTTPS://Example.COM/a b#c', url: 'https://example.com/a%20b#c' },
  { value: 'http://localhost:3000', url: 'http://localhost:3000/' },
  { value: 'https://example.com/?name=__pii_full_name__', url: null },
  { value: 'https://me@example.com/', url: null },
  { value: 'https://:secret@example.com/', url: null },
  { value: 'mailto:me@example.com', url: null },
  { value: 'file:///etc/hosts', url: null },
  { value: 'data:text/html,a', url: null },
  { value: '/a', url: null },
  { value: 'https://example.com/'.padEnd(4097, 'a'), url: null },
  { value: null, url: null },
];

for (const { value, url } of cases) {
  test(`source ${String(value).slice(0, 60)}`, () => assert.equal(sourceUrl(value), url));
}
