import assert from 'node:assert/strict';
import { test } from 'node:test';
import { EntryError } from '../../registry/index.ts';
import { isPublicAddress, publicUrl } from './public-url.ts';

const accepted: { input: string; href: string }[] = [
  { input: 'https://Example.com:443/a?b=c#part', href: 'https://example.com/a?b=c' },
  { input: 'https://example.com/#', href: 'https://example.com/' },
  { input: 'https://[2a01:4f8::1]/', href: 'https://[2a01:4f8::1]/' },
  { input: 'https://192.1.0.1/', href: 'https://192.1.0.1/' },
  { input: longUrl(4096), href: longUrl(4096) },
];

for (const { input, href } of accepted) {
  test(`accepts ${input.slice(0, 60)}`, () => assert.equal(publicUrl(input).href, href));
}

const UNPARSED = 'Use a public HTTPS URL.';
const UNSAFE = 'Use a public HTTPS URL without credentials or a custom port.';

const refused: { input: string; message?: string }[] = [
  { input: '', message: UNPARSED },
  { input: 'example.com/page', message: UNPARSED },
  { input: 'https://', message: UNPARSED },
  { input: 'http://example.com/' },
  { input: 'https://example.com:8443/' },
  { input: 'https://user@example.com/' },
  { input: 'https://:secret@example.com/' },
  { input: 'https://LocalHost/' },
  { input: 'https://a.localhost/' },
  { input: 'https://printer.local/' },
  { input: 'https://example.com./' },
  { input: 'https://intranet/' },
  { input: 'https://2130706433/' },
  { input: 'https://0x7f.1/' },
  { input: 'https://192.0.1.1/' },
  { input: 'https://100.64.0.1/' },
  { input: 'https://[::1]/' },
  { input: 'https://[::ffff:127.0.0.1]/' },
  { input: 'https://[fd00::1]/' },
  { input: longUrl(4097) },
  { input: `https://example.com/#${'é'.repeat(1000)}` }, // short as written, too long once encoded
];

for (const { input, message = UNSAFE } of refused) {
  test(`refuses ${input.slice(0, 60) || 'an empty text'}`, () => {
    assert.throws(
      () => publicUrl(input),
      (error) => error instanceof EntryError && error.code === 'invalid_args' && error.userMessage === message,
    );
  });
}

test('an address is public only outside every reserved block', () => {
  // The two lists hold the addresses on either side of every block's edges.
  const publicOnes = [
    ['1.0.0.0', '9.255.255.255', '11.0.0.0', '100.63.255.255', '100.128.0.0', '126.255.255.255', '128.0.0.0'],
    ['169.253.255.255', '169.255.0.0', '172.15.255.255', '172.32.0.0', '191.255.255.255', '192.1.0.0'],
    ['192.88.98.255', '192.88.100.0', '192.167.255.255', '192.169.0.0', '198.17.255.255', '198.20.0.0'],
    ['192.31.195.255', '192.31.197.0', '192.52.192.255', '192.52.194.0', '192.175.47.255', '192.175.49.0'],
    ['198.51.99.255', '198.51.101.0', '203.0.112.255', '203.0.114.0', '223.255.255.255', '8.8.8.8'],
    ['2000::', '2001:200::', '2001:db7::1', '2001:db9::1', '2003::1', '2620:4f:8001::1', '2a00:1450::1', '3ffe::1'],
    ['64:ff9b::808:808', '64:ff9b::8.8.8.8', '64:ff9b::c0a9:0'],
  ].flat();
  const others = [
    ['0.0.0.0', '0.255.255.255', '10.0.0.0', '10.255.255.255', '100.64.0.0', '100.127.255.255', '127.0.0.1'],
    ['169.254.0.0', '169.254.255.255', '172.16.0.0', '172.31.255.255', '192.0.0.0', '192.0.255.255'],
    ['192.31.196.0', '192.31.196.255', '192.52.193.0', '192.52.193.255', '192.175.48.0', '192.175.48.255'],
    ['192.88.99.0', '192.88.99.255', '192.168.0.0', '192.168.255.255', '198.18.0.0', '198.19.255.255'],
    ['198.51.100.0', '198.51.100.255', '203.0.113.0', '203.0.113.255', '224.0.0.0', '255.255.255.255'],
    ['::', '::1', '::ffff:8.8.8.8', '1fff::1', '2001::1', '2001:1ff::1', '2001:db8::1'],
    ['2620:4f:8000::1', '2620:4f:8000:ffff::1'],
    ['64:ff9b::', '64:ff9b::a00:1', '64:ff9b::c0a8:ffff', '64:ff9b::1:808:808', '64:ff9b:1::808:808'],
    ['2002:c000:204::1', '3fff::1', '3fff:ffff::1', '4000::1', 'fd00::1', 'fe80::1', 'fe80::1%eth0', 'ff02::1'],
    ['', 'example.com', '8.8.8', '8.8.8.8 ', '[2a00:1450::1]'],
  ].flat();
  assert.deepEqual(
    publicOnes.filter((address) => !isPublicAddress(address)),
    [],
  );
  assert.deepEqual(others.filter(isPublicAddress), []);
});

function longUrl(length: number): string {
  return 'https://example.com/'.padEnd(length, 'a');
}
