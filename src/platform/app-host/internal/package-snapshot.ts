import { canonical } from '../../../shared/canonical.ts';
import { CheckedAsset, invalidPackage, type PackageAsset } from './checked-asset.ts';
import { type PackageDefinition, packageRevision, validateDefinition } from './definition.ts';

export const MAX_ASSETS = 256;
export const MAX_PACKAGE_BYTES = 16_777_216;

/** An app package, checked and unchangeable: the only form in which the code of an app enters the program. */
export class PackageSnapshot {
  readonly definition: PackageDefinition;
  readonly revision: string;
  readonly byteLength: number;
  readonly #assets = new Map<string, CheckedAsset>();

  constructor(hostId: string, input: unknown, assets: readonly PackageAsset[]) {
    const definition = validateDefinition(input, hostId);
    if (definition.formatVersion !== 2) throw invalidPackage('formatVersion: must be 2');
    if (assets.length > MAX_ASSETS) throw invalidPackage(`more than ${MAX_ASSETS} files`);
    let byteLength = Buffer.byteLength(canonical(definition));
    for (const given of assets) {
      const asset = given instanceof CheckedAsset ? given : new CheckedAsset(given);
      byteLength += asset.body.byteLength;
      if (this.#assets.has(asset.key)) throw invalidPackage(`${asset.key}: is there twice`);
      if (byteLength > MAX_PACKAGE_BYTES) throw invalidPackage('the files take more than 16 MiB');
      this.#assets.set(asset.key, asset);
    }
    const missing = [...definition.views, ...definition.scripts].find(({ entry }) => !this.#assets.has(entry));
    if (missing) throw invalidPackage(`${missing.entry}: this file is missing`);
    this.definition = definition;
    this.revision = packageRevision(definition, [...this.#assets.values()]);
    this.byteLength = byteLength;
    Object.freeze(this);
  }

  /** The same files under another definition. */
  redefined(definition: PackageDefinition): PackageSnapshot {
    return new PackageSnapshot(definition.id, definition, [...this.#assets.values()]);
  }

  /** What each file is, without its contents. */
  files(): { key: string; mime: string; size: number; sha256: string }[] {
    return [...this.#assets.values()].map(({ key, mime, body, hash }) => ({
      ...{ key, mime, size: body.byteLength, sha256: hash },
    }));
  }

  /** In the order in which the assets were given. */
  keys(): string[] {
    return [...this.#assets.keys()];
  }

  /** A copy of its own for whoever asks. */
  asset(key: string): PackageAsset | undefined {
    const asset = this.#assets.get(key);
    return asset && { key, mime: asset.mime, body: new Uint8Array(asset.body) };
  }
}
