import assert from 'node:assert/strict';
import { test } from 'node:test';
import { resolveNavUrl } from './nav-url.ts';

const search = 'https://www.bing.com/search?q=';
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
];

for (const [typed, address] of cases) {
  test(`"${typed}" in the address field`, () => assert.equal(resolveNavUrl(typed), address));
}
