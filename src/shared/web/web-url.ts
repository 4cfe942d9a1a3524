import { parseUrl } from './parse-url.ts';

export function isHttpUrl(url: string): boolean {
  return /^https?:\/\//i.test(url);
}

/** Of a document that a site has made itself, such as an invoice. It lives no longer than the program. */
export function isMadeBySite(url: string): boolean {
  return /^blob:https?:\/\//.test(url);
}

/**
 * Whether a browser tool may open the page: http or https, and no local host as the address is written. Requests that
 * main itself sends have a stricter guard of their own.
 */
export function isWebUrlAllowed(url: string, options: { allowLocal?: boolean } = {}): boolean {
  const parsed = parseUrl(url);
  if (!parsed || !['http:', 'https:'].includes(parsed.protocol)) return false;
  return options.allowLocal === true || !isLocalHost(parsed.hostname);
}

/** Of a page on this computer or in the user's own network, as the address is written. */
export function isLocalUrl(url: string): boolean {
  const host = isHttpUrl(url) ? parseUrl(url)?.hostname : undefined;
  return host !== undefined && isLocalHost(host);
}

function isLocalHost(hostname: string): boolean {
  const host = hostname.toLowerCase().replace(/\.$/, '');
  if (host === '' || host === 'localhost' || /\.(localhost|local)$/.test(host)) return true;
  if (host.startsWith('[')) return isPrivateIpv6(host.slice(1, -1));
  const ipv4 = /^(\d{1,3})\.(\d{1,3})\.\d{1,3}\.\d{1,3}$/.exec(host);
  return ipv4 !== null && isPrivateIpv4(Number(ipv4[1]), Number(ipv4[2]));
}

function isPrivateIpv4(a: number, b: number): boolean {
  return (
    a === 0 ||
    a === 10 ||
    a === 127 ||
    (a === 169 && b === 254) ||
    (a === 172 && b >= 16 && b <= 31) ||
    (a === 192 && b === 168)
  );
}

/** Takes the address as the URL parser writes it: lower case and compressed. */
function isPrivateIpv6(address: string): boolean {
  if (address === '::' || address === '::1') return true;
  const mapped = /^::ffff:([0-9a-f]{1,4}):[0-9a-f]{1,4}$/.exec(address);
  if (mapped) {
    const high = Number.parseInt(mapped[1]!, 16);
    return isPrivateIpv4(high >> 8, high & 0xff);
  }
  const first = Number.parseInt(address, 16); // reads up to the first colon
  return (first & 0xffc0) === 0xfe80 || (first & 0xfe00) === 0xfc00;
}
