/*
 * Checks what a package promises once it is built: a revision that depends on content alone, files
 * that nobody outside can alter, and limits that hold to the byte. Most cases start from the small
 * package of testPackage and change one thing. The refusals share one code and one user message.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { testAsset, testDefinition, testPackage } from '../testing.ts';
import type { PackageAsset } from './checked-asset.ts';
import { PackageSnapshot } from './package-snapshot.ts';

const VIEW = testAsset('view.js');
const MIB = 1_048_576;
const icons = (count: number) => Array.from({ length: count }, (_, index) => testAsset(`${index}.png`));

test('the revision names the content, whatever its order', () => {
  // The hashed text is spelled out here: members sorted by name, no spaces, and each file given as
  // hash, key and mime. A change to this form would give every stored package another revision,
  // and PackageStore would then refuse to read it.
  const hash = createHash('sha256').update(VIEW.body).digest('hex');
  const text =
    `{"assets":[{"hash":"${hash}","key":"view.js","mime":"text/javascript"}],` +
    '"definition":{"actions":[],"collections":[],"formatVersion":2,"id":"notes","name":"Notes","profiles":[],"scripts":[],"views":[{"entry":"view.js","name":"main"}]}}';
  assert.equal(testPackage().revision, createHash('sha256').update(text).digest('hex'));

  const assets = [VIEW, testAsset('Z.js'), testAsset('a.css')];
  const { revision } = testPackage({}, assets);
  // Members and files are both reversed, so neither order may reach the revision. Below, one
  // changed body and one changed name must each reach it.
  const members = Object.fromEntries(Object.entries(testDefinition()).reverse());
  assert.equal(new PackageSnapshot('notes', members, assets.toReversed()).revision, revision);
  assert.notEqual(testPackage({}, [VIEW, testAsset('Z.js'), testAsset('a.css', 'b')]).revision, revision);
  assert.notEqual(testPackage({ name: 'Note' }, assets).revision, revision);
});

test('a package gives copies of its files and keeps its own', () => {
  const given = testAsset('view.js', 'ab');
  const snapshot = testPackage({}, [given, testAsset('a.css')]);
  // The first write goes to the array that was handed in, the second to one that was handed out.
  // If either were shared with the snapshot, a byte of 'ab' would now be 0.
  given.body[0] = 0;
  snapshot.asset('view.js')!.body[1] = 0;
  assert.deepEqual(snapshot.asset('view.js'), { ...given, body: new Uint8Array(Buffer.from('ab')) });
  assert.deepEqual(snapshot.keys(), ['view.js', 'a.css']);
  assert.equal(snapshot.asset('none.js'), undefined);
});

/**
 * The size of a package is its canonical definition plus all bodies, so taking off the single body
 * leaves the definition.
 */
const definitionBytes = testPackage().byteLength - VIEW.body.byteLength;
/**
 * Fifteen files take 1 MiB each and view.js the rest. For 16 MiB + 1 in all, view.js still stays
 * below 1 MiB, so it is the sum that is refused and not a single file.
 */
const large = (bytes: number): PackageAsset[] => [
  testAsset('view.js', new Uint8Array(bytes - 15 * MIB - definitionBytes)),
  ...Array.from({ length: 15 }, (_, index) => testAsset(`${index}.js`, new Uint8Array(MIB))),
];

test('a package of the largest size is accepted', () => {
  assert.equal(testPackage({}, large(16 * MIB)).byteLength, 16 * MIB);
  assert.equal(testPackage({}, [VIEW, ...icons(255)]).keys().length, 256);
});

const refused: { name: string; assets: PackageAsset[] }[] = [
  { name: 'one byte too many', assets: large(16 * MIB + 1) },
  { name: 'a file too many', assets: [VIEW, ...icons(256)] },
  { name: 'a file that is too large', assets: [testAsset('view.js', new Uint8Array(MIB + 1))] },
  { name: 'a file that is no asset', assets: [VIEW, testAsset('README.md')] },
  { name: 'a file in the place of the host', assets: [VIEW, testAsset('__host_document.js')] },
  { name: 'a file of another type than its name', assets: [{ ...VIEW, mime: 'text/css' }] },
  { name: 'two files of one name', assets: [VIEW, VIEW] },
  { name: 'a view without its module', assets: [testAsset('other.js')] },
  { name: 'a body that is no bytes', assets: [{ ...VIEW, body: 'text' as unknown as Uint8Array }] },
];
for (const { name, assets } of refused) {
  test(`a package with ${name} is refused`, () => {
    assert.throws(() => testPackage({}, assets), { code: 'invalid_args', userMessage: 'Invalid app package.' });
  });
}

test('a definition without code makes no package', () => {
  const { views, scripts, ...definition } = testDefinition();
  // The expected message is the package's, not 'Invalid app definition.', so the definition itself
  // passes and the constructor's demand for formatVersion 2 refuses it.
  assert.throws(() => new PackageSnapshot('notes', { ...definition, formatVersion: 1 }, []), {
    userMessage: 'Invalid app package.',
  });
});
