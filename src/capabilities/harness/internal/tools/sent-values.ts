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
export function sendingSummary(toolName: string): string {
  return /^(?:scripts|schedules)_/.test(toolName)
    ? 'Give the private details hidden below to a script, which may send them on.'
    : 'Send the private details hidden below to the internet.';
}

/** By the names of the tools. Their arguments have passed their schemas. */
// biome-ignore lint/suspicious/noExplicitAny: each tool has arguments of its own
const SENT: Readonly<Record<string, (args: any, context: ToolContext) => Sent>> = {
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
  scripts_run: ({ input }, context) => toScript(input, context),
  schedules_create: ({ target }, context) => toScript(target.input, context),
  schedules_update: ({ changes: { target } }, context) => toScript(target?.input, context),
};

/** In a word, where a host has one. */
const INNER_DOT = /\.[\p{L}\p{N}_]/u;

/**
 * Whether a call would send private values where a web page may have told the model to send them. An address that is one
 * placeholder is a link of the user's own.
 */
export async function sendsPrivateValues(
  toolName: string,
  args: unknown,
  redactor: Pick<ContentRedactor, 'restoreValue'>,
  context: ToolContext,
): Promise<boolean> {
  const { address, pieces } = SENT[toolName]?.(args, context) ?? {};
  const sent = [pieces, isPlaceholder(address) ? null : address];
  return !isDeepStrictEqual(await redactor.restoreValue(sent), sent);
}

/**
 * A link that the user pasted or a search found can hold the name of their own city. It is opened as it was, since a site
 * may know no other spelling, and tells nobody what the user did not want to tell: whoever made a link that was found did
 * not know them.
 */
export function withWrittenAddress<Args>(args: Args, { writtenAddress }: ToolContext): Args {
  const { url } = args as { url?: unknown };
  const written = typeof url === 'string' && url.includes(PII_PREFIX) && writtenAddress?.(url);
  return written ? { ...args, url: written } : args;
}

function page({ url }: { url: string }): Sent {
  return { address: url };
}

/**
 * The user expects a search for their own words. Not so in an address: the results could have it as a link, which would
 * then be opened without a question.
 */
function search({ query = '' }: { query?: string }, { isWritten }: ToolContext): Sent {
  const isExpected = (word: string) => {
    const rest = word.replace(PII_TOKENS, (token) => (isWritten?.(token) ? '' : token));
    return !word.includes(PII_PREFIX) || !(INNER_DOT.test(word) || rest.includes(PII_PREFIX));
  };
  return { pieces: query.split(/\s+/).every(isExpected) ? '' : query }; // whole: a query in JSON is restored as such
}

/** It may do with them what it likes. What the user wrote is for it, and an agent of an app has only what the app knows. */
function toScript(input: unknown, { isWritten, knownValues }: ToolContext): Sent {
  const tokens = JSON.stringify(input)?.match(PII_TOKENS) ?? [];
  return { pieces: knownValues || tokens.every((it) => isWritten?.(it)) ? '' : input };
}

function recipe({ recipe, inputs }: { recipe: { urlTemplate: string }; inputs: Record<string, string> }): Sent {
  return { address: recipe.urlTemplate, pieces: inputs };
}

function isPlaceholder(text: unknown): boolean {
  return typeof text === 'string' && text.match(PII_TOKENS)?.[0] === text.trim();
}
