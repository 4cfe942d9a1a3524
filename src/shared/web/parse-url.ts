interface ParsedUrl {
  readonly href: string;
  readonly protocol: string;
  readonly username: string;
  readonly password: string;
  readonly hostname: string;
}

// Node and every page have this class, but the declarations of the plain language lack it.
const { URL } = globalThis as unknown as { URL: { parse(text: string): ParsedUrl | null } };

export function parseUrl(text: string): ParsedUrl | null {
  return URL.parse(text);
}
