import { EntryError } from '../../../platform/registry/index.ts';
import { cut } from '../../../shared/cut.ts';
import type { CapEntries } from '../../../shared/sdk/index.ts';
import { readDocument } from './google-document.ts';
import {
  type GoogleResponse,
  id,
  invalid,
  json,
  list,
  matching,
  nextPage,
  object,
  optional,
  text,
} from './google-response.ts';

type Args<Name extends keyof CapEntries> = CapEntries[Name]['args'];
type Result<Name extends keyof CapEntries> = CapEntries[Name]['result'];

export const ORIGINS = {
  gmail: 'https://gmail.googleapis.com',
  drive: 'https://www.googleapis.com',
  docs: 'https://docs.googleapis.com',
};

const DEFAULT_LIMIT = 20;
const MAX_HEADER = 8_192;
const MESSAGE_HEADERS = ['From', 'To', 'Cc', 'Subject', 'Date', 'Reply-To', 'Message-ID'];

export interface GoogleRead<Name extends keyof CapEntries> {
  url(args: Args<Name>): string;
  result(response: GoogleResponse, args: Args<Name>): Result<Name>;
}

export const listMessages: GoogleRead<'gmail.listMessages'> = {
  url: ({ query, limit = DEFAULT_LIMIT, pageToken }) =>
    address(ORIGINS.gmail, '/gmail/v1/users/me/messages', [
      ['maxResults', String(limit)],
      ['q', query && withLocalDays(query)],
      ['pageToken', pageToken],
    ]),
  result(response, { limit = DEFAULT_LIMIT }) {
    const page = json(response);
    const { resultSizeEstimate = 0 } = page;
    if (!Number.isSafeInteger(resultSizeEstimate) || (resultSizeEstimate as number) < 0) throw invalid();
    const nextPageToken = nextPage(page.nextPageToken);
    return {
      messages: list(page.messages, limit)
        .map(object)
        .map((it) => ({ id: id(it.id), threadId: id(it.threadId) })),
      nextPageToken,
      resultSizeEstimate: resultSizeEstimate as number,
      complete: nextPageToken === null,
    };
  },
};

export const getMessage: GoogleRead<'gmail.getMessage'> = {
  url: ({ messageId }) =>
    address(ORIGINS.gmail, `/gmail/v1/users/me/messages/${encodeURIComponent(messageId)}`, [
      ['format', 'metadata'],
      ...MESSAGE_HEADERS.map((name): Parameter => ['metadataHeaders', name]),
      ['fields', 'id,threadId,labelIds,snippet,internalDate,payload(headers)'],
    ]),
  result(response, { messageId }) {
    const message = json(response);
    if (id(message.id) !== messageId) throw invalid();
    return {
      id: messageId,
      threadId: id(message.threadId),
      labelIds: list(message.labelIds, 100).map(id),
      snippet: optional(message.snippet, (it) => text(it, 4_000)) ?? '',
      internalDate: optional(message.internalDate, (it) => matching(it, /^\d{1,20}$/)),
      headers: list(object(message.payload).headers, 200)
        .map(object)
        .map(({ name, value }) => ({ name: text(name, 256), value: headerValue(value) })),
    };
  },
};

export const listFiles: GoogleRead<'drive.listFiles'> = {
  url: ({ query, limit = DEFAULT_LIMIT, pageToken }) =>
    address(ORIGINS.drive, '/drive/v3/files', [
      ['pageSize', String(limit)],
      ['q', query === undefined ? 'trashed = false' : `trashed = false and (${enclosable(query)})`],
      ['corpora', 'user'],
      ['spaces', 'drive'],
      ['fields', 'nextPageToken,incompleteSearch,files(id,name,mimeType,modifiedTime,webViewLink)'],
      ['pageToken', pageToken],
    ]),
  result(response, { limit = DEFAULT_LIMIT }) {
    const page = json(response);
    const { incompleteSearch = false } = page;
    if (typeof incompleteSearch !== 'boolean') throw invalid();
    const nextPageToken = nextPage(page.nextPageToken);
    return {
      files: list(page.files, limit)
        .map(object)
        .map((file) => ({
          id: id(file.id),
          name: text(file.name, 4_096),
          mimeType: text(file.mimeType, 256),
          modifiedTime: optional(file.modifiedTime, (it) => text(it, 64)),
          webViewLink: optional(file.webViewLink, secureLink),
        })),
      nextPageToken,
      complete: nextPageToken === null && !incompleteSearch,
    };
  },
};

export const getDocument: GoogleRead<'docs.getDocument'> = {
  url: ({ documentId }) =>
    address(ORIGINS.docs, `/v1/documents/${encodeURIComponent(documentId)}`, [
      ['includeTabsContent', 'true'],
      ['suggestionsViewMode', 'PREVIEW_WITHOUT_SUGGESTIONS'], // or what is to go stands beside what is to come
      ['prettyPrint', 'false'], // with all its spaces, a report of some pages would be too long to be read
    ]),
  result: (response, { documentId }) => readDocument(json(response), documentId),
};

/** Google takes a day in a search for one in California. */
function withLocalDays(query: string): string {
  return query.replace(
    /\b(after|newer|before|older):(\d{4})[/-](\d\d?)[/-](\d\d?)\b/gi,
    (_, word, year, month, day) => {
      return `${word}:${new Date(year, month - 1, day).getTime() / 1000}`;
    },
  );
}

/** With very many recipients it is too long, and cut. */
function headerValue(value: unknown): string {
  const whole = text(value, Number.POSITIVE_INFINITY);
  return whole.length > MAX_HEADER ? `${cut(whole, MAX_HEADER - 1)}…` : whole;
}

/** A bracket too many would end the one around the query, and with it the rule before that. */
function enclosable(query: string): string {
  let depth = 0;
  for (const [mark] of query.replace(/'(?:\\.|[^\\'])*'/gs, '').matchAll(/[()]/g)) {
    depth += mark === '(' ? 1 : -1;
    if (depth < 0) throw new EntryError('invalid_args', 'The query closes a bracket that it has not opened.');
  }
  return query;
}

type Parameter = [name: string, value: string | undefined];

function address(origin: string, path: string, parameters: Parameter[]): string {
  const given = parameters.filter((it): it is [string, string] => it[1] !== undefined);
  return `${origin}${path}?${new URLSearchParams(given)}`;
}

function secureLink(value: unknown): string {
  const link = text(value, 4_096);
  const url = URL.parse(link);
  if (url?.protocol !== 'https:' || url.username || url.password) throw invalid();
  return link;
}
