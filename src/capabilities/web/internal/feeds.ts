import { EntryError } from '../../../platform/registry/index.ts';
import type { CapEntries } from '../../../shared/sdk/index.ts';
import { readDate } from './feed-date.ts';
import { MAX_BYTES } from './hop.ts';
import { htmlText } from './html-text.ts';
import { elementsOf, htmlOf, readXml, textOf, type XmlElement } from './xml-tree.ts';

export type Feed = CapEntries['web.feed']['result'];
type FeedItem = Feed['items'][number];

const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 100;
const MAX_TITLE = 1_000;
const MAX_SUMMARY = 4_000;
const MAX_URL = 4_096;
const JSON_FEED_VERSIONS = ['https://jsonfeed.org/version/1', 'https://jsonfeed.org/version/1.1'];

/** Reads an RSS, Atom or JSON feed that came from this address. */
export function parseFeed(body: string, url: string, limit = DEFAULT_LIMIT): Feed {
  if (Buffer.byteLength(body) > MAX_BYTES || !Number.isInteger(limit) || limit < 1 || limit > MAX_LIMIT) {
    throw new EntryError('invalid_args', 'Feed input exceeds its limits.');
  }
  return /^\s*\{/.test(body) ? readJsonFeed(body, url, limit) : readXmlFeed(body, url, limit);
}

const unavailable = (text: string) => new EntryError('unavailable', text);

type Json = Record<string, unknown>;

function readJsonFeed(body: string, url: string, limit: number): Feed {
  const feed = parseJson(body);
  const { items } = feed;
  if (!JSON_FEED_VERSIONS.includes(feed.version as string) || !Array.isArray(items)) {
    throw unavailable('The source is not a supported JSON Feed.');
  }
  return {
    url,
    title: plainText(feed.title, MAX_TITLE),
    link: linkFrom(feed.home_page_url, url),
    items: items.slice(0, limit).map((item) => jsonItem(item, url)),
    totalItems: items.length,
    complete: items.length <= limit && !feed.next_url,
  };
}

function parseJson(body: string): Json {
  try {
    return JSON.parse(body);
  } catch {
    throw unavailable('The source is not a valid JSON Feed.');
  }
}

function jsonItem(item: unknown, url: string): FeedItem {
  if (typeof item !== 'object' || item === null || Array.isArray(item)) {
    throw unavailable('The feed has an invalid item.');
  }
  const it = item as Json;
  if (typeof it.id !== 'string') throw unavailable('A JSON Feed item needs an ID.');
  const text = it.content_text ?? it.summary;
  return {
    id: it.id.slice(0, MAX_URL),
    title: plainText(it.title, MAX_TITLE),
    link: linkFrom(it.url ?? it.external_url, url),
    summary:
      typeof it.content_text === 'string'
        ? it.content_text.trim().slice(0, MAX_SUMMARY)
        : plainText(text ?? it.content_html, MAX_SUMMARY),
    publishedAt: dateFrom(it.date_published ?? it.date_modified),
  };
}

function readXmlFeed(body: string, url: string, limit: number): Feed {
  if (/<!\s*(?:DOCTYPE|ENTITY)/i.test(body)) throw unavailable('Feed document declarations are not supported.');
  const root = rootOf(body);
  if (root.name !== 'rss' && root.name !== 'feed') throw unavailable('The source is not RSS, Atom or JSON Feed.');
  const isAtom = root.name === 'feed';
  const container = isAtom ? root : elementsOf(root, 'channel')[0];
  if (!container) throw unavailable('The RSS feed has no channel.');
  const items = elementsOf(container, isAtom ? 'entry' : 'item');
  const base = baseOf(container, isAtom ? url : baseOf(root, url));
  const hasNext = elementsOf(container, 'link').some(({ attributes }) => attributes.rel === 'next');
  return {
    url,
    title: plainTextIn(container, MAX_TITLE, 'title'),
    link: isAtom ? alternateLink(container, base) : linkFrom(textIn(container, 'link'), base),
    items: items
      .slice(0, limit)
      .map((item, index) => xmlItem(item, baseOf(item, base), `${url}#item-${index}`, isAtom)),
    totalItems: items.length,
    complete: items.length <= limit && !hasNext,
  };
}

function rootOf(body: string): XmlElement {
  try {
    return readXml(body);
  } catch {
    throw unavailable('The source is not well-formed feed XML.');
  }
}

function xmlItem(item: XmlElement, base: string, otherId: string, isAtom: boolean): FeedItem {
  const link = isAtom ? alternateLink(item, base) : linkFrom(textIn(item, 'link'), base);
  const id = textIn(item, isAtom ? 'id' : 'guid') || link || otherId;
  return {
    id: id.slice(0, MAX_URL),
    title: plainTextIn(item, MAX_TITLE, 'title'),
    link,
    summary: plainTextIn(item, MAX_SUMMARY, ...(isAtom ? ['summary', 'content'] : ['description', 'encoded'])),
    publishedAt: readDate(textIn(item, ...(isAtom ? ['published', 'updated'] : ['pubDate', 'date']))),
  };
}

/** The first text in the children of the first of these names that have any. */
function textIn(element: XmlElement, ...names: string[]): string {
  return firstText(element, names, (child) => textOf(child).trim());
}

function plainTextIn(element: XmlElement, maxLength: number, ...names: string[]): string {
  return firstText(element, names, (child) => htmlText(htmlOf(child), maxLength));
}

function firstText(element: XmlElement, names: string[], read: (child: XmlElement) => string): string {
  for (const child of names.flatMap((name) => elementsOf(element, name))) {
    const text = read(child);
    if (text) return text;
  }
  return '';
}

/** What relative links in the element start from. */
function baseOf({ attributes }: XmlElement, outer: string): string {
  const base = URL.parse(attributes['xml:base'] ?? '', outer)?.href;
  return base && base.length <= MAX_URL ? base : outer;
}

function alternateLink(element: XmlElement, base: string): string | null {
  const link = elementsOf(element, 'link').find(
    ({ attributes: { rel, href } }) => (!rel || rel === 'alternate') && href?.trim(),
  );
  return link ? linkFrom(link.attributes.href, baseOf(link, base)) : null;
}

function plainText(value: unknown, maxLength: number): string {
  return typeof value === 'string' ? htmlText(value, maxLength) : '';
}

/** Links are data: nobody follows them here. */
function linkFrom(value: unknown, base: string): string | null {
  if (typeof value !== 'string' || !value.trim()) return null;
  const url = URL.parse(value.trim(), base);
  const isUsable =
    url && /^https?:$/.test(url.protocol) && !url.username && !url.password && url.href.length <= MAX_URL;
  return isUsable ? url.href : null;
}

function dateFrom(value: unknown): string | null {
  return typeof value === 'string' ? readDate(value) : null;
}
