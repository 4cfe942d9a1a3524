import { BlockList, isIP } from 'node:net';
import { EntryError } from '../../registry/index.ts';

const MAX_URL_LENGTH = 4096;

const REFUSED_SUBNETS_IPV4 = [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/16',
  '192.31.196.0/24',
  '192.52.193.0/24',
  '192.88.99.0/24',
  '192.168.0.0/16',
  '192.175.48.0/24',
  '198.18.0.0/15',
  '198.51.100.0/24',
  '203.0.113.0/24',
  '224.0.0.0/3',
];
const REFUSED_IPV4 = blocks('ipv4', REFUSED_SUBNETS_IPV4);

/** A network without IPv4 reaches the addresses of IPv4 behind this prefix. */
const NAT64 = '64:ff9b::';

/** The rest of IPv6 is no public unicast space, the mapped forms of IPv4 addresses included. */
const UNICAST_IPV6 = blocks('ipv6', ['2000::/3', `${NAT64}/96`]);

const REFUSED_IPV6 = blocks('ipv6', [
  ...['2001::/23', '2001:db8::/32', '2002::/16', '2620:4f:8000::/48', '3fff::/16'],
  ...REFUSED_SUBNETS_IPV4.map((subnet) => {
    const [address, prefix] = subnet.split('/');
    return `${NAT64}${address}/${96 + Number(prefix)}`;
  }),
]);

/**
 * Guards the address of a request that main itself sends. The host's DNS answers must each pass `isPublicAddress`
 * too, and the target of a redirect comes through here again.
 */
export function publicUrl(input: string): URL {
  const url = URL.parse(input);
  if (!url) throw new EntryError('invalid_args', 'Use a public HTTPS URL.');
  const allowed =
    input.length <= MAX_URL_LENGTH &&
    url.href.length <= MAX_URL_LENGTH &&
    url.protocol === 'https:' &&
    url.username === '' &&
    url.password === '' &&
    url.port === '' && // the parser leaves out 443
    isPublicHost(url.hostname);
  if (!allowed) throw new EntryError('invalid_args', 'Use a public HTTPS URL without credentials or a custom port.');
  url.hash = '';
  return url;
}

/** False for everything that is not an IP address. */
export function isPublicAddress(address: string): boolean {
  switch (isIP(address)) {
    case 4:
      return !REFUSED_IPV4.check(address);
    case 6:
      return UNICAST_IPV6.check(address, 'ipv6') && !REFUSED_IPV6.check(address, 'ipv6');
    default:
      return false;
  }
}

function isPublicHost(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$/g, '');
  if (isIP(host)) return isPublicAddress(host);
  return host.includes('.') && !/(\.localhost|\.local|\.)$/.test(host);
}

function blocks(family: 'ipv4' | 'ipv6', subnets: string[]): BlockList {
  const list = new BlockList();
  for (const subnet of subnets) {
    const [address, prefix] = subnet.split('/') as [string, string];
    list.addSubnet(address, Number(prefix), family);
  }
  return list;
}
