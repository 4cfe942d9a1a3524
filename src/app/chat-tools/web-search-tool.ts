/*
 * Searches the web for the chat by having another tool read one page of results with a fixed
 * recipe. The query and limit of a call become a recipe and its inputs, the extractor returns
 * rows, and searchResult turns these into checked, distinct links with shortened texts. Rows that
 * are dropped on the way show in the state, so that a partial list does not pass for a whole one.
 */
import Type, { type Static } from 'typebox';
import type { HostTool } from '../../capabilities/harness/index.ts';
import { CHAT_APP_ID } from '../../platform/chat/index.ts';
import type { ModelTool } from '../../platform/tool-base/index.ts';
import { sourceUrl, type WebSearchResult } from '../../shared/chat/search.ts';
import type { ExtractionResult, WebsiteRecipe } from '../../shared/sdk/contracts/browser.ts';
import { closed, integer, text } from '../../shared/sdk/schemas.ts';
import { WEB_SEARCH_URL } from '../../shared/web/web-search-url.ts';
import { assertChat } from './chat-only.ts';
import { jsonResult } from './json-result.ts';

const DEFAULT_LIMIT = 5;
const MAX_TITLE = 500;
const MAX_SNIPPET = 1_000;
const MAX_ISSUES = 32;
const MAX_ISSUE = 256;

const Search = closed({ query: text(1, 1_024), limit: Type.Optional(integer(1, 10)) });

/** Reads one page of search results through the tool that reads websites, and so under the access that it needs. */
export function webSearchTool(extract: ModelTool, template: string = WEB_SEARCH_URL): HostTool {
  return {
    appId: CHAT_APP_ID,
    actions: ['browser.read'],
    tool: {
      name: 'web_search',
      label: 'Web search',
      description:
        'Search the public web with Bing. Returns recorded result titles, destination URLs and snippets from one page. This does not read the result destinations. Check state; blocked or changed pages are not empty searches. Use open_page to inspect a result.',
      parameters: Search,
      async execute(toolCallId, args: Static<typeof Search>, onUpdate, context, invocation, signals) {
        assertChat(context.appId);
        const { query, limit = DEFAULT_LIMIT } = args;
        // A query of spaces alone has a length but nothing to search for, so it is stopped before
        // a page is read.
        if (!query.trim()) throw new Error('Enter a search query.');
        const request = { recipe: searchRecipe(template, limit), inputs: { query } };
        const { content } = await extract.execute(toolCallId, request, onUpdate, context, invocation, signals);
        const page = content.find((part) => part.type === 'text');
        if (!page) throw new Error('The search result is not available.');
        // The search can be called off while the page is being read. Without this check its
        // addresses would still be noted below.
        signals.abortSignal?.throwIfAborted();
        const result = searchResult(query, JSON.parse(page.text) as ExtractionResult);
        // Notes just the addresses that the model gets to see: rows that were dropped, or a page
        // that could not be read, add none.
        context.noteFound?.(result.results.map(({ url }) => url));
        return jsonResult(result);
      },
    },
  };
}

/**
 * Describes the page of results to the extractor. The origin is taken from the template, so the
 * two cannot differ. The title is optional here, and searchResult leaves out a row without one.
 */
function searchRecipe(template: string, limit: number): WebsiteRecipe {
  return {
    version: 1,
    name: 'webSearch',
    description: 'Read public web search results',
    origin: new URL(template).origin,
    urlTemplate: template,
    inputs: ['query'],
    ready: 'body',
    rows: '#b_results .b_algo',
    empty: '#b_results .b_no',
    login: '#b_captcha, #b_captcha_error',
    fields: [
      { name: 'title', selector: 'h2 a', read: 'textContent', required: false },
      { name: 'url', selector: 'h2 a', read: 'attribute', attribute: 'href', required: true },
      {
        name: 'snippet',
        selector: ':scope > .b_caption > p:first-of-type',
        read: 'textContent',
        required: false,
      },
    ],
    limit,
    maxPages: 1,
  };
}

/**
 * Keyed by the final address, so a plain link and one by way of the provider to the same place
 * count once. The first row wins, and the order of the page is kept.
 */
export function searchResult(query: string, page: ExtractionResult): WebSearchResult {
  const results = new Map<string, WebSearchResult['results'][number]>();
  for (const { title, url: link, snippet } of page.rows) {
    const url = sourceUrl(destination(link)); // its normal form can be too long for a result
    if (!url || !title?.trim() || results.has(url)) continue;
    results.set(url, { title: title.slice(0, MAX_TITLE), url, snippet: (snippet ?? '').slice(0, MAX_SNIPPET) });
  }
  const readable = ['ok', 'empty', 'incomplete'].includes(page.state);
  // Five rows of which four give a result make an ok page incomplete. An empty page without rows
  // stays empty, as 0 is not less than 0, and a state such as login_required is kept whatever the
  // rows are.
  const state = readable && results.size < page.rows.length ? 'incomplete' : page.state;
  const issues = page.issues.slice(0, MAX_ISSUES).map((issue) => issue.slice(0, MAX_ISSUE));
  return {
    provider: 'Bing',
    query,
    state,
    searchUrl: page.sourceUrl,
    checkedAt: page.checkedAt,
    ...(issues.length > 0 && { issues }),
    results: state === 'ok' || state === 'incomplete' ? [...results.values()] : [],
  };
}

/** Where a result leads. The provider sends its readers there by way of an address of its own. */
function destination(link: string | null | undefined): string | null {
  const address = sourceUrl(link);
  if (!address) return null;
  const url = new URL(address);
  // A link to any other host is already the destination. On the provider's own host just the /ck/a
  // form is followed, and its other pages give null.
  if (url.host !== new URL(WEB_SEARCH_URL).host) return address;
  const target = url.pathname === '/ck/a' && /^a1([\w-]+)$/.exec(url.searchParams.get('u') ?? '')?.[1];
  // The decoded text is checked like any link, since it can hold anything: javascript:alert(1)
  // yields no result.
  return target ? sourceUrl(Buffer.from(target, 'base64url').toString('utf8')) : null;
}
