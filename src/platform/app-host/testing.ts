import { assetMime } from './internal/asset-key.ts';
import type { PackageAsset } from './internal/checked-asset.ts';
import type { PackageDefinition } from './internal/definition.ts';
import { PackageSnapshot } from './internal/package-snapshot.ts';

/** The definition of an app with one view, but for what is given. */
export function testDefinition(parts: Partial<PackageDefinition> = {}): PackageDefinition {
  return {
    formatVersion: 2,
    id: 'notes',
    name: 'Notes',
    actions: [],
    profiles: [],
    collections: [],
    views: [{ name: 'main', entry: 'view.js' }],
    scripts: [],
    ...parts,
  };
}

export function testAsset(key: string, body: string | Uint8Array = `// ${key}`): PackageAsset {
  return { key, mime: assetMime(key) ?? '', body: typeof body === 'string' ? Buffer.from(body) : body };
}

/** The package of such an app, with an empty module for each view and script unless others are given. */
export function testPackage(parts: Partial<PackageDefinition> = {}, assets?: PackageAsset[]): PackageSnapshot {
  const definition = testDefinition(parts);
  const entries = new Set([...definition.views, ...definition.scripts].map(({ entry }) => entry));
  return new PackageSnapshot(definition.id, definition, assets ?? [...entries].map((entry) => testAsset(entry)));
}
