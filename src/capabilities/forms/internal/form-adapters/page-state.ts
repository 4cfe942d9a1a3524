import { errorMessage } from '../../../../shared/error-message.ts';

/** A page that holds no form definition where one was looked for. */
export class SchemaParseError extends Error {
  override name = 'SchemaParseError';
}

/** The address if it lies on a host of the vendor, as its own pages do. */
export function vendorUrl(address: string, ...hosts: readonly string[]): URL | undefined {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || url.port || url.username || url.password) return undefined;
  return hosts.includes(url.hostname) ? url : undefined;
}

/** What a page assigns to the variable, from the brace at `start` on. */
export function parsePageState(html: string, start: number, vendor: string, variable: string): unknown {
  const literal = sliceBalancedObject(html, start);
  if (!literal) throw new SchemaParseError(`Could not find a balanced ${variable} object literal`);
  try {
    return JSON.parse(literal);
  } catch (cause) {
    throw new SchemaParseError(`Could not parse ${vendor} page state: ${errorMessage(cause)}`, { cause });
  }
}

/** The object literal that begins at a brace, up to the brace that ends it. */
function sliceBalancedObject(text: string, start: number): string | undefined {
  let depth = 0;
  let quote = '';
  for (let at = start; at < text.length; at++) {
    const character = text[at]!;
    if (quote) {
      if (character === '\\') at++;
      else if (character === quote) quote = '';
    } else if (character === '"' || character === "'") quote = character;
    else if (character === '{') depth++;
    else if (character === '}' && --depth === 0) return text.slice(start, at + 1);
  }
  return undefined;
}

/** What a vendor sends is read member by member: anything else than expected counts as missing. */
export type Json = Record<string, unknown>;

export function asRecord(value: unknown): Json | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Json) : undefined;
}

export function recordsIn(value: unknown): Json[] {
  return Array.isArray(value) ? value.map(asRecord).filter((it) => it !== undefined) : [];
}

export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
