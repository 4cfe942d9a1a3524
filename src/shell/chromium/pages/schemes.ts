/**
 * The engine knows no scheme of ours, and opens no files in a view, so each of these origins stands for a reserved
 * host, `app://local` for `http://local.app.localhost`. No server answers there: the layer does, before a request
 * leaves the page. Nothing outside of this folder sees the reserved hosts.
 */
const SCHEMES = ['app', 'zivra-app', 'file'];
/** Stands for the empty host of `file:///`. */
const NO_HOST = 'none';

const PRIVATE = new RegExp(`\\b(${SCHEMES.join('|')})://([a-z0-9.-]+|(?=/))`, 'gi');
const RESERVED = new RegExp(`^(blob:)?http://([a-z0-9.-]+)\\.(${SCHEMES.join('|')})\\.localhost(?=[/?#]|$)`);

/** What the engine asks about before it looks a reserved host up. */
export const PRIVATE_PATTERNS = SCHEMES.map((scheme) => ({ urlPattern: `http://*.${scheme}.localhost/*` }));

/** Nothing is ever loaded from there. About to leave for it, a page says whether it holds something unsaved. */
export const AWAY_URL = 'https://away.invalid/';

/** An address or origin as the engine has to see it. Works also for texts that name several, such as a policy. */
export function toEngine(text: string): string {
  return text.replace(PRIVATE, (_, scheme: string, host: string) => {
    return `http://${host || NO_HOST}.${scheme}.localhost`.toLowerCase();
  });
}

/** An address or origin of the engine as the program knows it. */
export function fromEngine(url: string): string {
  return url.replace(RESERVED, (_, blob = '', host, scheme) => `${blob}${scheme}://${host === NO_HOST ? '' : host}`);
}

/** The name of the private scheme, or null for any other address. */
export function privateScheme(url: string): string | null {
  const scheme = /^[a-z-]+(?=:)/.exec(url)?.[0] ?? '';
  return SCHEMES.includes(scheme) ? scheme : null;
}

/** `scheme://host` of a private address. */
export function privateOrigin(url: string): string {
  return /^[a-z-]+:\/\/[^/?#]*/.exec(url)?.[0] ?? '';
}
