/*
 * Checks how the URL predicates judge addresses by their written form alone, with nothing fetched.
 * The prefix test covers isHttpUrl. The table then puts each group of URLs through
 * isWebUrlAllowed, with and without local hosts allowed, and through isLocalUrl.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isHttpUrl, isLocalUrl, isWebUrlAllowed } from './web-url.ts';

test('only the prefix makes an http URL', () => {
  const yes = ['http://a', 'HTTPS://A', 'https://'];
  const no = [' https://a', 'https:a', 'https:/a', 'ftp://a', 'file:///https://a', ''];
  // Equal only if each of `yes` passes, each of `no` fails and the order is kept.
  assert.deepEqual([...yes, ...no].filter(isHttpUrl), yes);
});

const cases: { name: string; allowed: boolean; withLocal: boolean; urls: string[] }[] = [
  {
    name: 'hosts on the web',
    allowed: true,
    withLocal: true,
    urls: [
      'https://example.com/',
      'http://intranet/',
      'http://user@example.com:8080/',
      'http://100.64.0.1/',
      'http://172.32.0.1/',
      'http://[2a01:4f8::1]/',
      'http://[::ffff:808:808]/',
      'http://[fec0::1]/',
      'http://local/',
    ],
  },
  {
    name: 'local hosts',
    allowed: false,
    withLocal: true,
    urls: [
      'http://localhost:3000/',
      'http://LOCALHOST./',
      'http://a.localhost/',
      'http://printer.local./',
      'http://127.0.0.1:8080/',
      'http://2130706433/',
      'http://0.0.0.0/',
      'http://10.1.2.3/',
      'http://172.16.0.1/',
      'http://172.31.255.255/',
      'http://192.168.0.1/',
      'http://169.254.169.254/',
      'http://[::]/',
      'http://[::1]/',
      'http://[::ffff:127.0.0.1]/',
      'http://[::ffff:10.0.0.1]/',
      'http://[fe80::1]/',
      'http://[febf::1]/',
      'http://[fc00::1]/',
      'http://[fdff::1]/',
    ],
  },
  {
    name: 'other schemes and texts that are no URL',
    allowed: false,
    withLocal: false,
    urls: ['file:///etc/hosts', 'data:text/html,a', 'about:blank', 'javascript:alert(1)', 'example.com', 'http://', ''],
  },
];

for (const { name, allowed, withLocal, urls } of cases) {
  test(`browser tools and ${name}`, () => {
    // Filters for wrong answers, so a failure lists the URLs concerned.
    assert.deepEqual(
      urls.filter((url) => isWebUrlAllowed(url) !== allowed),
      [],
    );
    assert.deepEqual(
      urls.filter((url) => isWebUrlAllowed(url, { allowLocal: true }) !== withLocal),
      [],
    );
    assert.deepEqual(urls.filter(isLocalUrl), withLocal && !allowed ? urls : []);
  });
}
