import type { LookupAddress } from 'node:dns';
import type { IncomingMessage } from 'node:http';
import { bodyKind, type Internet, internet, readBody, requestFrom } from '../../../platform/network/index.ts';
import { EntryError } from '../../../platform/registry/index.ts';
import type { CapEntries } from '../../../shared/sdk/index.ts';

export const MAX_BYTES = 1024 * 1024;

const REDIRECTS = [301, 302, 303, 307, 308];
const TEXT_TYPE = /^(?:text\/.*|application\/(?:json|xml|rss\+xml|atom\+xml|feed\+json|[\w.-]+\+(?:json|xml)))$/;
const NOT_ASCII = /[\x80-\xff]/g;

const HEADERS = {
  Accept: 'application/json, application/xml, text/*, */*;q=0.1',
  'Accept-Encoding': 'identity',
  'User-Agent': 'Zivra-Public-Web/1',
};

export interface Hop {
  url: string;
  /** Checked to be public. */
  address: LookupAddress;
}

export type Answer = { redirect: string | undefined } | Omit<CapEntries['web.fetch']['result'], 'url'>;

/** One request, which carries nothing that the caller chooses but the address. */
export async function readHop(
  { url, address }: Hop,
  signal: AbortSignal,
  net: Pick<Internet, 'request'> = internet,
): Promise<Answer> {
  const response = await requestFrom(address, new URL(url), { headers: HEADERS, signal }, net).catch(() => {
    throw unavailable('Public data request failed.');
  });
  return readAnswer(response).finally(() => response.destroy());
}

/** Node gives each byte of a header as a character. As in a browser, bytes of an address stay what they are. */
const escaped = (byte: string) => `%${byte.charCodeAt(0).toString(16).toUpperCase()}`;

const unavailable = (text: string) => new EntryError('unavailable', text);

async function readAnswer(response: IncomingMessage): Promise<Answer> {
  const status = response.statusCode ?? 0;
  if (REDIRECTS.includes(status)) return { redirect: response.headers.location?.replace(NOT_ASCII, escaped) };
  const { mediaType, isUtf8, isCompressed } = bodyKind(response);
  if (isCompressed) throw unavailable('Compressed public data is not supported.');
  if (!isUtf8) throw unavailable('Use a UTF-8 public data source.');
  if (!TEXT_TYPE.test(mediaType)) throw unavailable('The public source did not return text, JSON or XML.');
  const bytes = await readBody(response, MAX_BYTES).catch((error) => {
    const isCut = error.code === 'ECONNRESET' || error.code === 'ERR_STREAM_PREMATURE_CLOSE';
    throw unavailable(isCut ? 'Public data transfer was interrupted.' : 'Public data transfer failed.');
  });
  if (!bytes) throw unavailable('Public data exceeds the 1 MiB limit.');
  return { status, contentType: mediaType, body: decode(bytes), bytes: bytes.length };
}

function decode(bytes: Buffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw unavailable('The public source did not return valid UTF-8.');
  }
}
