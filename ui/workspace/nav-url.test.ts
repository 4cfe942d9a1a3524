/*
 * Checks resolveNavUrl with two tables: text typed without a current page, and text typed while a
 * page is open. The comparison is of exact strings, so letter case and blanks in an address count
 * too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveNavUrl } from './nav-url.ts';

/**
 * Written out here, so a change to the shared search template makes these tests fail.
 */
const search = 'https://www.bing.com/search?q=';
/**
 * With a blank in the text, only the part before the first slash has to look like a host: "and/or
 * vs. xor" leaves "and", which has no dot, so it is a search. "intranet/a.txt" has no blank and is
 * judged whole, so its dot makes it an address.
 */
const cases: [typed: string, address: string][] = [
  ['  ', ''],
  ['roof quotes', `${search}roof%20quotes`],
  ["$& $'", `${search}%24%26%20%24'`],
  ['what is node.js', `${search}what%20is%20node.js`],
  ['and/or vs. xor', `${search}and%2For%20vs.%20xor`],
  ['node', `${search}node`],
  ['node.', 'https://node.'],
  [' example.com ', 'https://example.com'],
  ['example.com/my file', 'https://example.com/my file'],
  ['intranet/a.txt', 'https://intranet/a.txt'],
  ['localhost:3000', 'https://localhost:3000'],
  ['10.0.0.1/status', 'https://10.0.0.1/status'],
  ['http://example.com', 'http://example.com'],
  ['https://intranet', 'https://intranet'],
  ['HTTP://EXAMPLE.COM/A', 'HTTP://EXAMPLE.COM/A'],
];

for (const [typed, address] of cases) {
  test(`"${typed}" in the address field`, () => assert.equal(resolveNavUrl(typed), address));
}

const edited: [currentUrl: string, typed: string, address: string][] = [
  ['http://example.com/a', 'example.com/b', 'http://example.com/b'],
  ['http://example.com/a', 'www.example.com/a', 'https://www.example.com/a'],
  ['http://example.com/a', 'https://example.com/a', 'https://example.com/a'],
  ['http://localhost:3000/a', 'localhost:3000', 'http://localhost:3000'],
  ['http://localhost:3000/a', 'localhost:4000/a', 'http://localhost:4000/a'],
  ['http://10.0.0.1:8080/', '10.0.0.1:8080/status', 'http://10.0.0.1:8080/status'],
  ['http://intranet/a', 'intranet/my file', 'http://intranet/my file'],
  ['http://intranet/a', 'intranet rules', `${search}intranet%20rules`],
  ['https://example.com/a', 'example.com/b', 'https://example.com/b'],
  ['about:blank', 'example.com', 'https://example.com'],
];

for (const [currentUrl, typed, address] of edited) {
  test(`"${typed}" in the address field of ${currentUrl}`, () =>
    assert.equal(resolveNavUrl(typed, currentUrl), address));
}
