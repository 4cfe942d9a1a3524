import { createHash } from 'node:crypto';
import { EntryError } from '../../registry/index.ts';
import { assetMime, validAssetKey } from './asset-key.ts';

export interface PackageAsset {
  readonly key: string;
  readonly mime: string;
  readonly body: Uint8Array;
}

export const MAX_ASSET_BYTES = 1_048_576;
const RESERVED_KEYS = '__host_'; // the documents that a sandbox itself serves beside the app's files

/**
 * A file that an app's package may hold, with the digest of its bytes. Whoever reads a package in steps checks each file
 * in its own step: the largest packages take too long for one.
 */
export class CheckedAsset implements PackageAsset {
  readonly key: string;
  readonly mime: string;
  /** Never handed out. */
  readonly body: Uint8Array;
  readonly hash: string;

  /** With `keep`, the asset takes the body over instead of a copy; nobody else may hold it then. */
  constructor({ key, mime, body }: PackageAsset, hold: 'copy' | 'keep' = 'copy') {
    const isUsable = validAssetKey(key) && !key.startsWith(RESERVED_KEYS) && mime === assetMime(key);
    if (!isUsable) throw invalidPackage(`${key}: an app can have no file of this name or kind`);
    if (!(body instanceof Uint8Array) || body.byteLength > MAX_ASSET_BYTES) {
      throw invalidPackage(`${key}: takes more than 1 MiB`);
    }
    this.key = key;
    this.mime = mime;
    this.body = hold === 'copy' ? new Uint8Array(body) : body;
    this.hash = sha256(this.body);
  }
}

export function invalidPackage(fault?: string): EntryError {
  return new EntryError('invalid_args', 'Invalid app package.', fault);
}

export function sha256(data: Uint8Array | string): string {
  return createHash('sha256').update(data).digest('hex');
}
