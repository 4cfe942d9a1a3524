import { crc32, deflateRawSync } from 'node:zlib';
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

export interface ZipEntry {
  name: string;
  body?: string | Uint8Array;
  /** What the archive says of the entry, where it is not the truth or not the usual. */
  says?: { flags?: number; method?: number; crc?: number; size?: number; type?: number };
}

/** A ZIP archive of the entries. */
export function testZip(entries: readonly ZipEntry[]): Buffer {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name: text, body = '', says = {} } of entries) {
    const name = Buffer.from(text);
    const { flags = 0x800, method = 8, crc = crc32(body), size = Buffer.byteLength(body), type = 0 } = says;
    const data = method === 8 ? deflateRawSync(body) : Buffer.from(body);
    const facts = record([2, flags], [2, method], [4, 0], [4, crc], [4, data.length], [4, size], [2, name.length]);
    const file = [record([4, 0x04034b50], [2, 20]), facts, record([2, 0]), name, data];
    const place = record([2, 0], [2, 0], [2, 0], [2, 0], [4, type * 0x10000], [4, offset]);
    directory.push(record([4, 0x02014b50], [2, 20], [2, 20]), facts, place, name);
    files.push(...file);
    offset += file.reduce((length, part) => length + part.length, 0);
  }
  const size = directory.reduce((length, part) => length + part.length, 0);
  const count = entries.length;
  const end = record([4, 0x06054b50], [2, 0], [2, 0], [2, count], [2, count], [4, size], [4, offset], [2, 0]);
  return Buffer.concat([...files, ...directory, end]);
}

/** Little-endian numbers, each with its width in bytes. */
function record(...fields: [width: number, value: number][]): Buffer {
  return Buffer.concat(
    fields.map(([width, value]) => {
      const bytes = Buffer.alloc(width);
      bytes.writeUIntLE(value, 0, width);
      return bytes;
    }),
  );
}
