/*
 * Feeds parseAppZip with archives built in memory and readAppZip with files on disk. Accepted
 * archives must give the same revision and the same view.js as testPackage, however they were
 * packed, and refused ones must all fail with the one REFUSAL. The later tests damage a good
 * archive byte by byte and try the size limit of a picked file.
 */
import assert from 'node:assert/strict';
import { mkdtempDisposable, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { testDefinition, testPackage, testZip, type ZipEntry } from '../testing.ts';
import { parseAppZip, readAppZip } from './app-zip.ts';

const MIB = 1_048_576;
/**
 * assert.rejects compares each property listed here, so both the code and the message have to
 * match.
 */
const REFUSAL = { code: 'invalid_args', userMessage: 'Invalid or oversized app ZIP.' };
const MANIFEST = JSON.stringify(testDefinition());
const manifest: ZipEntry = { name: 'manifest.json', body: MANIFEST };
const view: ZipEntry = { name: 'view.js', body: '// view.js' };
const folders = (count: number): ZipEntry[] => Array.from({ length: count }, (_, index) => ({ name: `${index}/` }));

/**
 * The folder case sits right at the entry limit: 509 folders, lib/, view.js and the manifest make
 * 512. The padded manifest is exactly 262,144 bytes, and its trailing spaces mean nothing to JSON.
 */
const accepted: { name: string; entries: ZipEntry[] }[] = [
  { name: 'packed files', entries: [manifest, view] },
  { name: 'files that are not packed', entries: [manifest, { ...view, says: { method: 0, type: 0o100644 } }] },
  { name: 'folders', entries: [...folders(509), { name: 'lib/', says: { type: 0o040755 } }, view, manifest] },
  {
    name: 'a manifest that begins with a byte-order mark',
    entries: [{ ...manifest, body: `\ufeff${MANIFEST}` }, view],
  },
  { name: 'a manifest of 256 KiB', entries: [{ ...manifest, body: MANIFEST.padEnd(262_144) }, view] },
  { name: 'a name without a mark that it is UTF-8', entries: [manifest, { ...view, says: { flags: 0 } }] },
];
for (const { name, entries } of accepted) {
  test(`an archive with ${name} is accepted`, async () => {
    const snapshot = await parseAppZip(testZip(entries));
    assert.equal(snapshot.revision, testPackage().revision);
    assert.deepEqual(snapshot.asset('view.js'), testPackage().asset('view.js'));
  });
}

/**
 * Several cases lie one step past a limit: 2 files and 511 folders make 513 entries, and the
 * manifest has 262,145 bytes. The body of view.js has 10 bytes, so sizes of 9 and 11 miss it by
 * one either way. Sixteen files of 1 MiB fill 16 MiB alone, and the manifest and view.js take the
 * total over it. Type 0o120777 marks a symbolic link.
 */
const refused: { name: string; entries: ZipEntry[] }[] = [
  { name: 'no manifest', entries: [view] },
  {
    name: 'its files in a top folder',
    entries: [
      { ...manifest, name: 'app/manifest.json' },
      { ...view, name: 'app/view.js' },
    ],
  },
  { name: 'an entry too many', entries: [manifest, view, ...folders(511)] },
  { name: 'a hidden file', entries: [manifest, view, { name: '.DS_Store' }] },
  { name: 'a hidden folder', entries: [manifest, view, { name: 'lib/.git/' }] },
  { name: 'a path out of it', entries: [manifest, view, { name: '../a.js' }] },
  { name: 'a backslash in a name', entries: [manifest, view, { name: 'lib\\a.js' }] },
  { name: 'one name twice', entries: [manifest, view, view] },
  { name: 'an encrypted file', entries: [manifest, { ...view, says: { flags: 1 } }] },
  { name: 'a file packed in another way', entries: [manifest, { ...view, says: { method: 12 } }] },
  { name: 'a link', entries: [manifest, view, { name: 'a.js', body: 'view.js', says: { type: 0o120777 } }] },
  { name: 'a link to a folder', entries: [manifest, view, { name: 'a/', says: { type: 0o120777 } }] },
  { name: 'a folder that has content', entries: [manifest, view, { name: 'a/', body: 'a' }] },
  { name: 'a damaged file', entries: [manifest, { ...view, says: { crc: 1 } }] },
  { name: 'a file that is longer than it says', entries: [manifest, { ...view, says: { size: 9 } }] },
  { name: 'a file that is shorter than it says', entries: [manifest, { ...view, says: { size: 11 } }] },
  { name: 'a file that is too large', entries: [manifest, { ...view, body: Buffer.alloc(MIB + 1) }] },
  { name: 'too large a manifest', entries: [{ ...manifest, body: MANIFEST.padEnd(262_145) }, view] },
  {
    name: 'more than 16 MiB',
    entries: [manifest, view, ...folders(16).map(({ name }) => ({ name: `${name}a.js`, body: Buffer.alloc(MIB) }))],
  },
  { name: 'a manifest that is no text', entries: [{ ...manifest, body: Buffer.from([0xff]) }, view] },
  { name: 'a manifest without an id', entries: [{ ...manifest, body: '[]' }, view] },
  { name: 'a definition that breaks the rules', entries: [{ ...manifest, body: '{"id":"notes"}' }, view] },
];
for (const { name, entries } of refused) {
  test(`an archive with ${name} is refused`, async () => {
    await assert.rejects(parseAppZip(testZip(entries)), REFUSAL);
  });
}

test('a damaged archive is refused or harmless, wherever the damage is', async () => {
  const whole = testZip([manifest, view]);
  for (let place = 0; place < whole.length; place += 1) {
    const bytes = Buffer.from(whole);
    // Inverts all eight bits, so the byte is sure to change: 0 becomes 255 and 80 becomes 175. The
    // copy is fresh on each pass, which keeps the damage to one byte.
    bytes[place] = 255 - bytes[place]!;
    // Success and failure both become a string. An error that has no user message gives undefined
    // and fails the check below.
    const revision = await parseAppZip(bytes).then(
      (snapshot) => snapshot.revision,
      ({ userMessage }) => userMessage,
    );
    // Damage may go unnoticed only if the package comes out with the same revision.
    assert([testPackage().revision, REFUSAL.userMessage].includes(revision), `byte ${place}`);
  }
  await assert.rejects(parseAppZip(whole.subarray(0, -1)), REFUSAL);
  await assert.rejects(parseAppZip(new Uint8Array()), REFUSAL);
});

test('a picked file is read whole, up to 24 MiB', async () => {
  // The folder is deleted when the test ends, also after a failed assertion.
  await using folder = await mkdtempDisposable(join(tmpdir(), 'app-zip-'));
  const path = join(folder.path, 'app.zip');
  await writeFile(path, testZip([manifest, view]));
  assert.equal((await readAppZip(path)).revision, testPackage().revision);
  // Extends the file with zeros to 25,165,825 bytes, one more than 24 MiB.
  await truncate(path, 24 * MIB + 1);
  await assert.rejects(readAppZip(path), REFUSAL);
  await assert.rejects(readAppZip(folder.path), REFUSAL);
  // A missing file keeps the error of the file system, whereas a folder is refused like a bad
  // archive.
  await assert.rejects(readAppZip(join(folder.path, 'none.zip')), { code: 'ENOENT' });
});
