/*
 * Makes a package from loose files: the manifest is found and parsed, the other files get a type
 * from their names, and PackageSnapshot checks the whole.
 */
import { isUtf8 } from 'node:buffer';
import { EntryError } from '../../registry/index.ts';
import { assetMime } from './asset-key.ts';
import type { PackageAsset } from './checked-asset.ts';
import { MANIFEST, MAX_MANIFEST_BYTES, parseManifest } from './manifest.ts';
import { PackageSnapshot } from './package-snapshot.ts';

/** The app that the files of a folder make, each named by its path within the folder. */
export function sourcePackage(files: readonly Pick<PackageAsset, 'key' | 'body'>[]): PackageSnapshot {
  // The key must match exactly, so app/manifest.json does not count as the root's.
  const manifestFile = files.find(({ key }) => key === MANIFEST);
  if (!manifestFile || manifestFile.body.byteLength > MAX_MANIFEST_BYTES) {
    throw new EntryError('invalid_args', 'An app needs manifest.json at its directory root.');
  }
  const manifest = parseManifest(manifestFile.body);
  const assets = files
    .filter((file) => file !== manifestFile)
    .map(({ key, body }) => ({ key, mime: assetMime(key) ?? '', body }));
  // A file of unknown type has an empty mime and skips this check; PackageSnapshot refuses it
  // afterwards.
  if (!assets.every(({ mime, body }) => !mime.startsWith('text/') || isUtf8(body))) {
    throw new EntryError('invalid_args', 'App text assets must be valid UTF-8.');
  }
  return new PackageSnapshot(manifest.id, manifest, assets);
}
