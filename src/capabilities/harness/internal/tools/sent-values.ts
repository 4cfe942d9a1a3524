import { isDeepStrictEqual } from 'node:util';
import type { ToolContext } from '../../../../platform/tool-base/index.ts';
import { PII_PREFIX, PII_TOKENS } from '../../../../shared/pii-token.ts';
import type { ContentRedactor } from '../privacy/content-redactor.ts';

/** What of a call goes to a server of somebody else. */
interface Sent {
  /** Opened as it stands. */
  address?: unknown;
  /** Becomes a piece of an address or of a request. */
  pieces?: unknown;
}

/** What a request says that is made for this reason alone. */
export const SENDING = 'Send the private details hidden below to the internet.';

/** By the names of the tools. Their arguments have passed their schemas. */
// biome-ignore lint/suspicious/noExplicitAny: each tool has arguments of its own
const SENT: Readonly<Record<string, (args: any) => Sent>> = {
  open_page: page,
  open_url: page,
  web_fetch: page,
  web_feed: page,
  browser_inspect: page,
  browser_extract: recipe,
  browser_workflow: recipe,
  browser_openSession: page,
  // What is typed into a page is no address, as when a form is filled.
  browser_cdp: ({ method, params: { url, ...pieces } = {} }) =>
    method.startsWith('Input.') ? {} : { address: url, pieces },
  web_search: search,
};

/**
 * Whether a call would send private values where a web page may have told the model to send them. An address that is one
 * placeholder is a link of the user's own.
 */
export async function sendsPrivateValues(
  toolName: string,
  args: unknown,
  redactor: Pick<ContentRedactor, 'restoreValue'>,
): Promise<boolean> {
  const { address, pieces } = SENT[toolName]?.(args) ?? {};
  const sent = [pieces, isPlaceholder(address) ? null : address];
  return !isDeepStrictEqual(await redactor.restoreValue(sent), sent);
}

/**
 * A link that the user pasted can hold the name of their own city. It is opened as it was, since a site may know no other
 * spelling, and tells nobody what the user did not want to tell.
 */
export function withWrittenAddress<Args>(args: Args, { writtenAddress }: ToolContext): Args {
  const { url } = args as { url?: unknown };
  const written = typeof url === 'string' && url.includes(PII_PREFIX) && writtenAddress?.(url);
  return written ? { ...args, url: written } : args;
}

function page({ url }: { url: string }): Sent {
  return { address: url };
}

function search({ query }: { query?: string }): Sent {
  return { pieces: query };
}

function recipe({ recipe, inputs }: { recipe: { urlTemplate: string }; inputs: Record<string, string> }): Sent {
  return { address: recipe.urlTemplate, pieces: inputs };
}

function isPlaceholder(text: unknown): boolean {
  return typeof text === 'string' && text.match(PII_TOKENS)?.[0] === text.trim();
}
