import type { IncomingMessage } from 'node:http';
import {
  bodyKind,
  checkedAddress,
  type Internet,
  internet,
  publicUrl,
  readBody,
  requestFrom,
  untilAborted,
} from '../../../platform/network/index.ts';
import { EntryError } from '../../../platform/registry/index.ts';
import type { CapEntries } from '../../../shared/sdk/index.ts';

export type FetchResult = CapEntries['web.fetch']['result'];

export const MAX_BYTES = 1024 * 1024;

const MAX_REDIRECTS = 3;
const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_ACTIVE = 8;
const LIMIT_MS = 15_000;
const LIVENESS_MS = 100;
const TEXT_TYPE = /^(?:text\/.*|application\/(?:json|xml|rss\+xml|atom\+xml|feed\+json|[\w.-]+\+(?:json|xml)))$/;

const HEADERS = {
  Accept: 'application/json, application/xml, text/*, */*;q=0.1',
  'Accept-Encoding': 'identity',
  'User-Agent': 'Zivra-Public-Web/1',
};

type Answer = { redirect: string | undefined } | Omit<FetchResult, 'url'>;

/** Reads public texts without any sign-in. Its requests carry nothing that the caller chooses but the address. */
export class PublicWeb {
  readonly #internet: Internet;
  readonly #limitMs: number;
  readonly #active = new Set<AbortController>();
  #isClosed = false;

  constructor(web: Internet = internet, limitMs = LIMIT_MS) {
    this.#internet = web;
    this.#limitMs = limitMs;
  }

  async fetch(input: string, isLive: () => boolean = () => true): Promise<FetchResult> {
    if (this.#isClosed) throw unavailable('Public web is closed.');
    if (!isLive()) throw new EntryError('unauthorized');
    if (this.#active.size >= MAX_ACTIVE) throw new EntryError('rate_limited', 'Public web is busy.');
    const url = publicUrl(input);
    const abort = new AbortController();
    this.#active.add(abort);
    const timer = setTimeout(() => abort.abort(), this.#limitMs);
    const poll = setInterval(() => isLive() || abort.abort(), LIVENESS_MS);
    const { signal } = abort;
    try {
      return await untilAborted(signal, () => this.#follow(url, signal, isLive));
    } catch (error) {
      throw signal.aborted ? unavailable('Public data request stopped or timed out.') : error;
    } finally {
      clearTimeout(timer);
      clearInterval(poll);
      abort.abort(); // closes what is still open
      this.#active.delete(abort);
    }
  }

  cancel(): void {
    for (const abort of this.#active) abort.abort();
  }

  close(): void {
    this.#isClosed = true;
    this.cancel();
  }

  async #follow(start: URL, signal: AbortSignal, isLive: () => boolean): Promise<FetchResult> {
    let url = start;
    for (let hop = 0; ; hop++) {
      const address = await checkedAddress(url, this.#internet).catch(() => {
        throw unavailable('Public source DNS lookup failed.');
      });
      requireLive(signal, isLive);
      if (!address) throw new EntryError('invalid_args', 'The source must resolve only to public addresses.');
      const response = await requestFrom(address, url, { headers: HEADERS, signal }, this.#internet).catch(() => {
        throw unavailable('Public data request failed.');
      });
      const answer = await readAnswer(response).finally(() => response.destroy());
      requireLive(signal, isLive);
      if (!('redirect' in answer)) return { url: url.href, ...answer };
      if (answer.redirect === undefined || hop === MAX_REDIRECTS) {
        throw unavailable('The public source has too many redirects or no redirect URL.');
      }
      url = redirectTarget(answer.redirect, url);
    }
  }
}

const unavailable = (text: string) => new EntryError('unavailable', text);

function requireLive(signal: AbortSignal, isLive: () => boolean): void {
  signal.throwIfAborted();
  if (!isLive()) throw new EntryError('unauthorized');
}

function redirectTarget(location: string, from: URL): URL {
  try {
    return publicUrl(new URL(location, from).href);
  } catch {
    throw new EntryError('invalid_args', 'The public source has an unsafe redirect.');
  }
}

async function readAnswer(response: IncomingMessage): Promise<Answer> {
  const status = response.statusCode ?? 0;
  if (REDIRECTS.includes(status)) return { redirect: response.headers.location };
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
