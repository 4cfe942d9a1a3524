import { parsePayload } from '../../../src/shared/chat/payload.ts';
import { sourceUrl } from '../../../src/shared/chat/search.ts';
import { isPlainObject } from '../../../src/shared/plain-object.ts';
import type { ChatToolRow } from '../../../src/shared/sdk/index.ts';
import { parseWebSearchTool } from '../tools/parsers.ts';
import { oncePerRow } from '../tools/recorded-call.ts';

export interface SourceEntry {
  url: string;
  title: string;
  kind: 'search' | 'page';
  /** The row that the source comes from. */
  toolId: string;
}

const PAGE_TOOLS = ['browser_inspect', 'browser_extract', 'browser_workflow'];
const READ_STATES = ['ok', 'empty', 'incomplete'];

/** The pages that the calls of one answer found or read, in the order of their first appearance. */
export function latestSources(rows: ChatToolRow[]): SourceEntry[] {
  const sources = new Map<string, SourceEntry>();
  for (const source of rows.flatMap(sourcesOf)) {
    const url = sourceUrl(source.url);
    // A page that was read tells more than a search result of the same address.
    if (url && (source.kind === 'page' || !sources.has(url))) sources.set(url, { ...source, url });
  }
  return [...sources.values()];
}

const sourcesOf = oncePerRow((row): SourceEntry[] => {
  const search = parseWebSearchTool(row);
  if (search) {
    if (search.state !== 'ok' && search.state !== 'incomplete') return [];
    return search.results.map(({ url, title }) => ({ url, title, kind: 'search', toolId: row.id }));
  }
  if (row.state !== 'done' || !PAGE_TOOLS.includes(row.details?.name ?? '')) return [];
  const page = parsePayload(row.details?.output ?? '');
  if (!isPlainObject(page) || !READ_STATES.includes(String(page.state))) return [];
  const title = typeof page.title === 'string' ? page.title : row.summary;
  return [{ url: String(page.sourceUrl), title, kind: 'page', toolId: row.id }];
});
