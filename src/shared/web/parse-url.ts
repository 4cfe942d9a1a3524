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

/** The address as the user may read it: a name before the host would pass for the host. */
export function withoutLogin(url: string): string {
  const parsed = parseUrl(url);
  if (!parsed?.username && !parsed?.password) return url;
  parsed.username = '';
  parsed.password = '';
  return parsed.href;
}
