import { createHash } from 'node:crypto';
import { EntryError } from '../../../platform/registry/index.ts';
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import type { InstallPreview } from '../../../shared/platform-contracts/apps.ts';
import { type MarketplacePage, marketplacePageSchema, matchesSchema } from '../../../shared/sdk/index.ts';

const MAX_PACKAGE_BYTES = 25_165_824;
const MAX_PAGE_BYTES = 33_554_432;
const REQUEST_LIMIT_MS = 60_000;
/** In an address these mean a folder, even when they are encoded. */
const FOLDER_NAMES = ['.', '..'];

export interface MarketplacePorts {
  /** The origin of the service. */
  url: string;
  parse(zip: Uint8Array): Promise<ParsedPackage>;
  requestLimitMs?: number;
}

export interface ParsedPackage {
  id: string;
  revision: string;
  /** Puts the package before the user, who may then install it. */
  keep(): InstallPreview;
}

type Input<Name extends 'marketplace.list' | 'marketplace.download'> = PlatformEntries[Name]['args'];

/** Reads the public catalog of apps. Its packages count only when they are exactly what the catalog lists. */
export class MarketplaceCatalog {
  readonly #ports: MarketplacePorts;
  #isClosed = false;
  #lastDownload = 0;

  constructor(ports: MarketplacePorts) {
    this.#ports = ports;
  }

  async list({ after, category }: Input<'marketplace.list'>): Promise<MarketplacePage> {
    const query = new URLSearchParams({ ...(after !== undefined && { after }), ...(category && { category }) });
    const response = await this.#request(query.size > 0 ? `/v1/apps?${query}` : '/v1/apps');
    const { bytes } = await readBody(response, MAX_PAGE_BYTES, notAvailable());
    const page = parsed(bytes);
    if (!matchesSchema(marketplacePageSchema, page)) throw notAvailable();
    return page;
  }

  /** Only the download that was started last comes before the user. */
  async download({ appId, revision, zipSha256 }: Input<'marketplace.download'>): Promise<InstallPreview> {
    if (FOLDER_NAMES.includes(appId)) throw mismatch();
    this.#lastDownload += 1;
    const download = this.#lastDownload;
    const response = await this.#request(`/v1/apps/${encodeURIComponent(appId)}/package`, {
      'x-package-revision': revision,
    });
    const tooLarge = new EntryError('invalid_args', 'Package is too large.');
    const { bytes, sha256 } = await readBody(response, MAX_PACKAGE_BYTES, tooLarge);
    if (sha256 !== zipSha256) throw mismatch();
    const found = await this.#ports.parse(bytes);
    if (found.id !== appId || found.revision !== revision) throw mismatch();
    if (this.#isClosed || download !== this.#lastDownload) throw new EntryError('unavailable');
    return found.keep();
  }

  /** What is under way runs on, but no package comes before the user any more. */
  close(): void {
    this.#isClosed = true;
  }

  async #request(path: string, headers: Record<string, string> = {}): Promise<Response> {
    if (this.#isClosed) throw new EntryError('unavailable');
    const { url, requestLimitMs = REQUEST_LIMIT_MS } = this.#ports;
    const response = await fetch(`${url}${path}`, {
      headers: { ...headers, 'x-marketplace-metadata': '1' },
      redirect: 'error',
      signal: AbortSignal.timeout(requestLimitMs), // ends the reading of the body too
    }).catch(() => {
      throw notAvailable();
    });
    if (response.ok) return response;
    response.body?.cancel().catch(() => {}); // nobody waits for it
    throw notAvailable();
  }
}

/** Digests each piece as it comes: all at once would hold main. */
async function readBody(
  { body }: Response,
  maxBytes: number,
  tooLarge: EntryError,
): Promise<{ bytes: Uint8Array; sha256: string }> {
  if (!body) throw notAvailable();
  const bytes = Buffer.allocUnsafe(maxBytes);
  const hash = createHash('sha256');
  let size = 0;
  try {
    for await (const piece of body) {
      if (size + piece.byteLength > maxBytes) throw tooLarge;
      bytes.set(piece, size);
      hash.update(piece);
      size += piece.byteLength;
    }
  } catch (error) {
    throw error === tooLarge ? tooLarge : notAvailable();
  }
  return { bytes: bytes.subarray(0, size), sha256: hash.digest('hex') };
}

function parsed(bytes: Uint8Array): unknown {
  try {
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch {
    throw notAvailable();
  }
}

function notAvailable(): EntryError {
  return new EntryError('unavailable', 'The Marketplace is not available. Try again.');
}

function mismatch(): EntryError {
  return new EntryError('invalid_args', 'This package does not match the catalog.');
}
