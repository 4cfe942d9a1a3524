/*
 * Tests the discovery of skills on a virtual disk at two levels: the source, with its access
 * checks and its choice among the skills found, and the namespace below it, with its paths,
 * refusals and limits. Test disks are filled through the ordinary write call, and access is a
 * function that a test can change between two questions. Limits are tested at the last value that
 * passes and the first that fails.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import type { AccessLevel } from '../../../../platform/access/index.ts';
import type { VirtualFileSystem } from '../../../../platform/vfs/index.ts';
import { createTestDisk } from '../../../../platform/vfs/testing.ts';
import { seedVfsContent } from '../../../../platform/vfs-content/index.ts';
import { loadToolkit } from '../toolkit/toolkit.ts';
import { SkillNamespace } from './skill-namespace.ts';
import { VfsSkillSource } from './vfs-skill-source.ts';

/**
 * Loaded once for all tests; its context carries no cancellation unless a test adds a signal.
 */
const toolkit = await loadToolkit();
const { BACKGROUND_CONTEXT: context } = toolkit;

/**
 * Lines end in CRLF, so each test that loads these files also shows that the front matter is read
 * with such endings.
 */
const skillText = (name: string, description = `Does ${name}.`) =>
  `---\r\nname: ${name}\r\ndescription: ${description}\r\n---\r\n# ${name}\r\n`;

/** A disk whose mount /skills holds these files. */
function diskWith(files: Record<string, string>): VirtualFileSystem {
  const { disk } = createTestDisk();
  disk.mount('/skills');
  // A second mount, so that a path outside the skills points at something that exists.
  disk.mount('/references');
  for (const [path, content] of Object.entries(files)) write(disk, `/skills/${path}`, content);
  return disk;
}

function write(disk: VirtualFileSystem, path: string, content: string): void {
  const folder = path.slice(0, path.lastIndexOf('/'));
  if (!disk.stat(folder)) disk.mkdir('test', { path: folder, parents: true, requestKey: randomUUID() });
  // A new file is written against the revision null, an existing one against its current revision.
  const expectedRevision = disk.stat(path)?.revision ?? null;
  const { state } = disk.write('test', { path, content, expectedRevision, requestKey: randomUUID() });
  // Fails at once if the disk did not take the file, before a test could mistake that for a skill
  // not found.
  assert.equal(state, 'ok');
}

/** A source over the disk whose level follows what `level` says at the moment. */
function sourceOver(disk: VirtualFileSystem | null, level: () => AccessLevel = () => 'allow'): VfsSkillSource {
  // Anything but this exact app, connection and action is off, so a source that asks for something
  // else finds nothing.
  const check = (appId: string, connection: string, action: string) =>
    appId === 'notes' && connection === 'fs:mount:skills' && action === 'fs.read' ? level() : 'off';
  // The empty object stands for a disk that is not there yet.
  return new VfsSkillSource({ check }, disk ? { current: disk } : {});
}

const namesOf = async (source: VfsSkillSource, run = context) =>
  (await source.load('notes', run)).map(({ name }) => name);

test('finds the skills in nested folders, each anew at every load', async () => {
  const disk = diskWith({ 'cook/SKILL.md': skillText('cook'), 'art/draw/SKILL.md': skillText('draw') });
  const source = sourceOver(disk);
  // The order is that of the folders, not of the skill names: art comes before cook.
  assert.deepEqual(await namesOf(source), ['draw', 'cook']);
  // Written after the first load, so the same source must look at the disk again to find it.
  write(disk, '/skills/sing/SKILL.md', skillText('sing'));
  const skills = await source.load('notes', context);
  assert.deepEqual(
    skills.map(({ filePath, description }) => [filePath, description]),
    [
      ['/skills/art/draw/SKILL.md', 'Does draw.'],
      ['/skills/cook/SKILL.md', 'Does cook.'],
      ['/skills/sing/SKILL.md', 'Does sing.'],
    ],
  );
});

test('offers the skills that come with the program', async () => {
  const disk = diskWith({});
  seedVfsContent(disk);
  // The list is exact, so a skill added to the seeded content or removed from it has to be changed
  // here as well.
  assert.deepEqual(await namesOf(sourceOver(disk)), ['browser-scraper-author', 'develop-mini-app']);
});

test('offers a name once, no skill with a fault, and 64 at most', async () => {
  // Four cases: two files share the name cook, one calls itself paint in a folder named draw, and
  // sing is filled up to exactly 65,536 bytes, the largest size still read.
  const files = {
    'a/cook/SKILL.md': skillText('cook', 'The first.'),
    'b/cook/SKILL.md': skillText('cook', 'The second.'),
    'draw/SKILL.md': skillText('paint'),
    'sing/SKILL.md': `${skillText('sing')}${'x'.repeat(65_536)}`.slice(0, 65_536),
  };
  const disk = diskWith(files);
  const skills = await sourceOver(disk).load('notes', context);
  assert.deepEqual(
    skills.map(({ description }) => description),
    ['The first.', 'Does sing.'],
  );
  // Adds s100 to s163. With cook and sing that makes 66 usable skills for 64 places. Three digits
  // each keep the order of the names equal to that of the numbers.
  for (let i = 100; i < 164; i += 1) write(disk, `/skills/s${i}/SKILL.md`, skillText(`s${i}`));
  const names = await namesOf(sourceOver(disk));
  assert.equal(names.length, 64);
  assert.equal(names.at(-1), 's162'); // after cook and 62 more; s163 and sing find no place
});

test('offers nothing without a disk, below the level allow, or to a run that was cancelled', async () => {
  const disk = diskWith({ 'cook/SKILL.md': skillText('cook') });
  // The signal is aborted before the load begins.
  const cancelled = toolkit.withAbortSignal(AbortSignal.abort(), context);
  assert.deepEqual(await namesOf(sourceOver(null)), []);
  assert.deepEqual(await namesOf(sourceOver(disk, () => 'ask')), []);
  assert.deepEqual(await namesOf(sourceOver(disk), cancelled), []);
  assert.deepEqual(await sourceOver(disk).load('other', context), []);

  let questions = 0;
  // Access is withdrawn in the middle: load asks first, then the namespace once per operation, and
  // from the sixth question on the answer is ask. What was found until then must not be returned.
  const withdrawn = sourceOver(disk, () => (++questions > 5 ? 'ask' : 'allow'));
  assert.deepEqual(await namesOf(withdrawn), []);
});

/**
 * Every call gives new counters, so one test's reads do not use up another's limits.
 */
function namespaceOver(fs: VirtualFileSystem): SkillNamespace {
  return new SkillNamespace({ fs, toolkit, isAvailable: () => true });
}

test('addresses every path within the skills', async () => {
  const namespace = namespaceOver(diskWith({ 'cook/SKILL.md': 'a\r\nb\nc' }));
  // Covers a relative path, doubled and trailing slashes, and an accent written as a separate
  // character, which must come back as one composed letter.
  const addresses: [path: string, address: string][] = [
    ['cook/SKILL.md', '/skills/cook/SKILL.md'],
    ['/skills//cook/', '/skills/cook'],
    ['cafe\u0301', '/skills/caf\u00e9'],
  ];
  for (const [path, value] of addresses) {
    assert.deepEqual(await namespace.absolutePath(path, context), { ok: true, value });
  }
  const lines = await namespace.readTextLines('cook/SKILL.md', { maxLines: 2 }, context);
  // Only the line feed separates lines, so the first keeps its carriage return; the third is cut
  // off by maxLines.
  assert.deepEqual(lines, { ok: true, value: ['a\r', 'b'] });
});

test('answers what it refuses as a value', async () => {
  const disk = diskWith({ 'cook/SKILL.md': 'text', 'long.md': 'x'.repeat(65_536) });
  const { revision } = disk.stat('/skills/long.md')!;
  // Appends one byte at the end of the 65,536 already there, which puts long.md just over the
  // limit for a file.
  const rest = { offset: 65_536, truncate: false, expectedRevision: revision, requestKey: 'rest' };
  disk.write('test', { path: '/skills/long.md', content: 'x', ...rest });
  write(disk, '/skills/bytes.md', '');
  const bytes = { expectedRevision: disk.stat('/skills/bytes.md')!.revision, requestKey: 'bytes' };
  disk.write('test', { path: '/skills/bytes.md', content: '/w==', encoding: 'base64', ...bytes });

  const namespace = namespaceOver(disk);
  // The text shows where a refusal arose. A specific one comes from the namespace itself, while
  // "Virtual skill read failed." covers an exception thrown below it, as for ../references or a
  // missing folder in listDir.
  const refused: [result: Promise<{ ok: boolean; error?: Error & { code: string } }>, code: string, text: string][] = [
    [namespace.fileInfo('/references', context), 'permission_denied', 'Use the skills mount.'],
    [namespace.fileInfo('../references', context), 'invalid', 'Virtual skill read failed.'],
    [namespace.fileInfo('none', context), 'not_found', 'Skill entry is missing.'],
    [namespace.listDir('none', context), 'not_found', 'Virtual skill read failed.'],
    [namespace.readTextFile('none', context), 'not_found', 'Skill file is missing.'],
    [namespace.readTextFile('cook', context), 'is_directory', 'Select a file.'],
    [namespace.readTextFile('long.md', context), 'invalid', 'Skill text limit exceeded.'],
    [namespace.readTextFile('bytes.md', context), 'invalid', 'Virtual skill read failed.'],
    [namespace.writeFile(), 'not_supported', 'Read-only skill discovery.'],
    [namespace.exec(), 'shell_unavailable', 'VFS has no shell.'],
  ];
  for (const [result, code, text] of refused) {
    // A rejected promise would fail the test here, since refusals have to arrive as values.
    const { ok, error } = await result;
    assert.deepEqual([ok, error?.code, error?.message], [false, code, text]);
  }
});

test('ends at its bounds, whatever lies on the disk', async () => {
  const disk = diskWith({ 'big.md': 'x'.repeat(65_536) });
  const texts = namespaceOver(disk);
  // 16 times 65,536 is 1,048,576, exactly the limit for all text, so the seventeenth read is the
  // first to fail.
  for (let i = 0; i < 16; i += 1) assert((await texts.readTextFile('big.md', context)).ok);
  assert(!(await texts.readTextFile('big.md', context)).ok);

  // A new namespace, as the reads above also counted as operations.
  const operations = namespaceOver(disk);
  for (let i = 0; i < 2_048; i += 1) assert((await operations.exists('big.md', context)).ok);
  assert(!(await operations.exists('big.md', context)).ok);

  // Two listings of 512 entries reach the limit of 1,024, and the third goes over it although the
  // folder is the same.
  for (let i = 0; i < 512; i += 1) write(disk, `/skills/many/${i}`, '');
  const listings = namespaceOver(disk);
  assert((await listings.listDir('many', context)).ok);
  assert((await listings.listDir('many', context)).ok);
  assert(!(await listings.listDir('many', context)).ok);
});
