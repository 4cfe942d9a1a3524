import { EntryError } from '../../../platform/registry/index.ts';
import type { CapEntries } from '../../../shared/sdk/index.ts';
import { MAX_BYTES } from './hop.ts';
import { htmlText } from './html-text.ts';
import { elementsOf, readXml, textOf, type XmlElement } from './xml-tree.ts';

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
  const hasNext = elementsOf(container, 'link').some(({ attributes }) => attributes.rel === 'next');
  return {
    url,
    title: plainText(first(container, 'title'), MAX_TITLE),
    link: isAtom ? alternateLink(container, url) : linkFrom(first(container, 'link'), url),
    items: items.slice(0, limit).map((item, index) => xmlItem(item, index, url, isAtom)),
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

function xmlItem(item: XmlElement, index: number, url: string, isAtom: boolean): FeedItem {
  const link = isAtom ? alternateLink(item, url) : linkFrom(first(item, 'link'), url);
  const id = first(item, isAtom ? 'id' : 'guid') || link || `${url}#item-${index}`;
  return {
    id: id.slice(0, MAX_URL),
    title: plainText(first(item, 'title'), MAX_TITLE),
    link,
    summary: plainText(isAtom ? first(item, 'summary', 'content') : first(item, 'description', 'encoded'), MAX_SUMMARY),
    publishedAt: dateFrom(isAtom ? first(item, 'published', 'updated') : first(item, 'pubDate', 'date')),
  };
}

/** The text of the first child with the first of these names that has any. */
function first(element: XmlElement, ...names: string[]): string {
  for (const name of names) {
    const text = textOf(elementsOf(element, name)[0]);
    if (text) return text;
  }
  return '';
}

function alternateLink(element: XmlElement, url: string): string | null {
  const link = elementsOf(element, 'link').find(({ attributes: { rel } }) => !rel || rel === 'alternate');
  return linkFrom(link?.attributes.href, url);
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

/** By its name, or by an offset after the time. */
const ZONE = /(?:Z|\b(?:UTC?|GMT|[ECMP][SD]T)|:\d\d(?:\.\d+)? *[+-]\d\d(?::?\d\d)?)$/i;

/** A time that names no zone is taken as UTC, so that every desktop reads it alike. */
function dateFrom(value: unknown): string | null {
  if (typeof value !== 'string') return null;
  // The zone's name can follow its offset in brackets.
  let text = value.replace(/\([^()]*\)\s*$/, '').trim();
  if (ZONE.test(text)) text = text.replace(/[+-]\d\d$/, '$&:00');
  else text += /^\d{4}-\d\d-\d\dT/.test(text) ? 'Z' : ' GMT';
  const time = Date.parse(text);
  return Number.isNaN(time) ? null : new Date(time).toISOString();
}
