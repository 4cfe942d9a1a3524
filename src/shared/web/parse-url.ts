interface ParsedUrl {
  readonly href: string;
  readonly protocol: string;
  username: string;
  password: string;
  readonly hostname: string;
}

// Node and every page have this class, but the declarations of the plain language lack it.
const { URL } = globalThis as unknown as { URL: { parse(text: string): ParsedUrl | null } };

export function parseUrl(text: string): ParsedUrl | null {
  return URL.parse(text);
}

/**
 * An address, or a title made of it, as the user may read it. That of a document which a site has made itself tells only
 * the site.
 */
export function shownAddress(text: string): string {
  return withoutLogin(text.replace(/^blob:(https?:\/\/[^/]+\/).*/s, '$1'));
}

/** A name before the host would pass for the host. */
export function withoutLogin(url: string): string {
  const parsed = parseUrl(url);
  if (!parsed?.username && !parsed?.password) return url;
  parsed.username = '';
  parsed.password = '';
  return parsed.href;
}
