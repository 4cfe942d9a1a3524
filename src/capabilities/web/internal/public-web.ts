import type { LookupAddress } from 'node:dns';
import { checkedAddress, publicUrl, untilAborted } from '../../../platform/network/index.ts';
import { EntryError } from '../../../platform/registry/index.ts';
import type { CapEntries } from '../../../shared/sdk/index.ts';
import type { Answer, Hop } from './hop.ts';

export type FetchResult = CapEntries['web.fetch']['result'];

const MAX_REDIRECTS = 3;
const MAX_ACTIVE = 8;
const LIMIT_MS = 15_000;
const LIVENESS_MS = 100;

/** The ways out of this computer. */
export interface Ways {
  /** Every address of the name. */
  resolve(host: string): Promise<LookupAddress[]>;
  /** One request to an address that was checked. */
  readHop(hop: Hop, signal: AbortSignal): Promise<Answer>;
}

/** Reads public texts without any sign-in. */
export class PublicWeb {
  readonly #ways: Ways;
  readonly #limitMs: number;
  readonly #active = new Set<AbortController>();
  #isClosed = false;

  constructor(ways: Ways, limitMs = LIMIT_MS) {
    this.#ways = ways;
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
      const address = await checkedAddress(url, this.#ways).catch(() => {
        throw unavailable('Public source DNS lookup failed.');
      });
      requireLive(signal, isLive);
      if (!address) throw new EntryError('invalid_args', 'The source must resolve only to public addresses.');
      const answer = await this.#ways.readHop({ url: url.href, address }, signal);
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
