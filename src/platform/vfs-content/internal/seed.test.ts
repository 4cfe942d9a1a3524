/*
 * Seeds a fresh test disk in each test and then looks at the files, their revisions and the log
 * lines. The setup mounts the folders that the bundled files go to and turns the log into an
 * array, and the teardown takes that writer away again. Changes that stand for the user's go
 * through the disk's own methods under another caller.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { afterEach, beforeEach, test } from 'node:test';
import { setFileWriter } from '../../logging/index.ts';
import type { VirtualFileSystem } from '../../vfs/index.ts';
import { createTestDisk } from '../../vfs/testing.ts';
import { seedVfsContent, VFS_CONTENT } from './seed.ts';

const SKILL = '/skills/develop-mini-app/SKILL.md';

let disk: VirtualFileSystem;
let log: string[];
beforeEach(() => {
  ({ disk } = createTestDisk());
  // Without its mount a folder cannot be made, and seeding would swallow that error and only count
  // the file as skipped.
  for (const mount of ['/apps', '/references', '/skills']) disk.mount(mount);
  log = [];
  setFileWriter((line) => log.push(line));
});
afterEach(() => setFileWriter(null));

const key = () => ({ requestKey: randomUUID() });
const revisions = () => VFS_CONTENT.map(({ path }) => disk.stat(path)?.revision);

test('an empty disk gets every file, and a second time nothing changes', () => {
  seedVfsContent(disk);
  for (const { path, content } of VFS_CONTENT) assert.equal(disk.read({ path }).content, content);
  const before = revisions();
  seedVfsContent(disk);
  // A write gives a file a new revision even if its text is the same, so equal revisions show that
  // nothing was written again.
  assert.deepEqual(revisions(), before);
  assert.deepEqual(log, []);
});

test("the user's text stays, and a deleted file comes back", () => {
  seedVfsContent(disk);
  const [edited, deleted] = VFS_CONTENT.map(({ path }) => path) as [string, string];
  disk.write('app:chat', { path: edited, content: '', expectedRevision: disk.stat(edited)!.revision, ...key() });
  disk.remove('app:chat', { path: deleted, expectedRevision: disk.stat(deleted)!.revision, ...key() });
  seedVfsContent(disk);
  assert.equal(disk.read({ path: edited }).content, '');
  assert.ok(disk.stat(deleted));
});

test('a folder in the place of a file is left alone', () => {
  disk.mkdir('app:chat', { path: SKILL, parents: true, ...key() });
  seedVfsContent(disk);
  assert.equal(disk.stat(SKILL)?.kind, 'directory');
  assert.deepEqual(log, []);
});

test('what cannot be created is counted in one warning, and the rest is created', () => {
  const path = '/skills/browser-scraper-author';
  disk.write('app:chat', { path, content: 'mine', expectedRevision: null, ...key() });
  seedVfsContent(disk);
  // The file stands where a folder is needed, so each lookup below it throws: 3 files are skipped
  // and 19 elsewhere are created.
  assert.equal(VFS_CONTENT.filter((it) => !it.path.startsWith(path) && disk.stat(it.path)).length, 19);
  assert.equal(log.length, 1);
  assert.match(log[0]!, /Some bundled VFS defaults could not be created\. \{ skipped: 3 \}/);
});
