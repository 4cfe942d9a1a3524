import { open } from 'node:fs/promises';
import { promisify } from 'node:util';
import { crc32, inflateRaw } from 'node:zlib';
import { type Entry, fromBufferPromise } from 'yauzl';
import { EntryError } from '../../registry/index.ts';
import { assetMime, validAssetKey } from './asset-key.ts';
import { CheckedAsset, MAX_ASSET_BYTES } from './checked-asset.ts';
import { MANIFEST, MAX_MANIFEST_BYTES, parseManifest } from './manifest.ts';
import { MAX_ASSETS, MAX_PACKAGE_BYTES, PackageSnapshot } from './package-snapshot.ts';

const MAX_ZIP_BYTES = 25_165_824;
const MAX_ENTRIES = 512;
const FOLDER_NAME = /^(?:[A-Za-z0-9_][A-Za-z0-9_.-]*\/)+$/;
const [STORED, DEFLATED] = [0, 8];
// The types of a file as Unix has them. Archives made elsewhere tell none.
const [NO_TYPE, FOLDER, REGULAR_FILE] = [0, 0o040000, 0o100000];

const inflate = promisify(inflateRaw);

/** The app in the ZIP file that the user picked. The file is read once, so it may change afterwards. */
export async function readAppZip(path: string): Promise<PackageSnapshot> {
  await using file = await open(path);
  const stats = await file.stat();
  if (!stats.isFile() || stats.size > MAX_ZIP_BYTES) throw invalidZip();
  const bytes = Buffer.allocUnsafe(MAX_ZIP_BYTES + 1); // the file may have grown
  let length = 0;
  for (let read = -1; read !== 0; length += read) read = (await file.read(bytes, length)).bytesRead;
  return parseAppZip(bytes.subarray(0, length));
}

/** The app in a ZIP archive. All is checked and unpacked in memory, file by file. */
export async function parseAppZip(bytes: Uint8Array): Promise<PackageSnapshot> {
  try {
    if (bytes.byteLength > MAX_ZIP_BYTES) throw invalidZip();
    return await packageIn(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  } catch {
    throw invalidZip(); // one answer, whether the archive, the manifest or a file is at fault
  }
}

async function packageIn(bytes: Buffer): Promise<PackageSnapshot> {
  const archive = await fromBufferPromise(bytes, { strictFileNames: true });
  if (archive.entryCount > MAX_ENTRIES) throw invalidZip();
  const names = new Set<string>();
  const assets: CheckedAsset[] = [];
  let manifest: { id: string } | undefined;
  let size = 0;
  for await (const entry of archive.eachEntry()) {
    const name = entry.fileName;
    size += entry.uncompressedSize;
    if (names.has(name) || !isAllowed(entry) || size > MAX_PACKAGE_BYTES) throw invalidZip();
    names.add(name);
    const { fileDataStart } = await archive.readLocalFileHeaderPromise(entry, { minimal: true });
    const body = await unpacked(entry, bytes.subarray(fileDataStart, fileDataStart + entry.compressedSize));
    if (name === MANIFEST) manifest = parseManifest(body);
    else if (!name.endsWith('/')) assets.push(new CheckedAsset({ key: name, mime: assetMime(name)!, body }, 'keep'));
    if (assets.length > MAX_ASSETS) throw invalidZip();
  }
  if (!manifest) throw invalidZip();
  return new PackageSnapshot(manifest.id, manifest, assets);
}

/** By what the archive says of it. */
function isAllowed(entry: Entry): boolean {
  const { fileName: name, compressionMethod, externalFileAttributes, uncompressedSize } = entry;
  if (entry.isEncrypted() || (compressionMethod !== STORED && compressionMethod !== DEFLATED)) return false;
  const type = (externalFileAttributes >>> 16) & 0o170000;
  if (name.endsWith('/')) {
    return (type === NO_TYPE || type === FOLDER) && uncompressedSize === 0 && FOLDER_NAME.test(name);
  }
  const limit = name === MANIFEST ? MAX_MANIFEST_BYTES : MAX_ASSET_BYTES;
  return (
    (type === NO_TYPE || type === REGULAR_FILE) &&
    uncompressedSize <= limit &&
    (name === MANIFEST || validAssetKey(name))
  );
}

/** Unpacks no more than the archive said, in memory that nobody else holds. */
async function unpacked(entry: Entry, data: Buffer): Promise<Uint8Array> {
  const { compressionMethod, uncompressedSize } = entry;
  const body =
    compressionMethod === STORED
      ? new Uint8Array(data)
      : await inflate(data, { maxOutputLength: Math.max(uncompressedSize, 1) });
  if (body.byteLength !== uncompressedSize || crc32(body) !== entry.crc32) throw invalidZip();
  return body;
}

function invalidZip(): EntryError {
  return new EntryError('invalid_args', 'Invalid or oversized app ZIP.');
}
