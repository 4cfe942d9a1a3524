/*
 * Checks the log file's rotation, counting and recovery on real files in a temporary folder. Each
 * case writes lines through a sink and compares the folder's whole content with an expected map
 * from file name to text. Where a case sets a limit, it is a few bytes, so single lines trigger
 * rotation. Failing disks are played by replacing functions of `node:fs` and calling
 * `syncBuiltinESMExports`, without which the sink's named imports would keep the real functions.
 */
import assert from 'node:assert/strict';
import fs, { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createFileSink } from './file-sink.ts';

test('rotates before the file would pass its limit, and keeps three backups', (t) => {
  const dir = temporaryFolder(t);
  const sink = createFileSink(dir, { maxBytes: 10 });
  t.after(() => sink.close());

  sink.write('1234');
  sink.write('é67\n'); // five bytes with its newline: exactly at the limit
  assert.deepEqual(files(dir), { 'app.log': '1234\né67\n' });

  // Each of these four lines would pass the limit: 10 + 22, 22 + 2, 2 + 11 and 11 + 2 are all
  // above 10. The fourth rotation pushes the first file out past `.3`. A line longer than the
  // limit is written whole into a file of its own.
  sink.write('longer than the limit');
  sink.write('b');
  sink.write('c234567890');
  sink.write('d');
  assert.deepEqual(files(dir), {
    'app.log': 'd\n',
    'app.log.1': 'c234567890\n',
    'app.log.2': 'b\n',
    'app.log.3': 'longer than the limit\n',
  });
});

test('goes on counting from the size that an earlier run left', (t) => {
  const dir = join(temporaryFolder(t), 'logs');
  mkdirSync(dir);
  writeFileSync(join(dir, 'app.log'), '12345678\n');
  const sink = createFileSink(dir, { maxBytes: 10 });
  t.after(() => sink.close());

  // The 9 bytes found at opening plus 2 make 11, so the old file moves to `.1`.
  sink.write('x');
  assert.deepEqual(files(dir), { 'app.log': 'x\n', 'app.log.1': '12345678\n' });
});

test('writes again once a vanished folder is back', (t) => {
  const dir = join(temporaryFolder(t), 'logs');
  const sink = createFileSink(dir, { maxBytes: 2 });
  t.after(() => sink.close());

  sink.write('a');
  rmSync(dir, { recursive: true });
  // The rotation finds no file to rename and cannot open a new one, so this line is gone and the
  // sink is left without a file. The next write tries to open again.
  sink.write('lost');
  mkdirSync(dir);
  sink.write('b');
  assert.deepEqual(files(dir), { 'app.log': 'b\n' });

  sink.close();
  sink.write('after the end');
  assert.deepEqual(files(dir), { 'app.log': 'b\n' });
});

test('a line that was cut short takes no other along', (t) => {
  const dir = temporaryFolder(t);
  writeFileSync(join(dir, 'app.log'), 'whole\ncut by a cra');
  const sink = createFileSink(dir);
  t.after(() => sink.close());
  sink.write('a');

  // A disk that fills up takes as much as fits.
  const append = t.mock.method(fs, 'appendFileSync', (file: number, text: string) => {
    fs.writeSync(file, text.slice(0, 5));
    throw new Error('no space left on device');
  });
  syncBuiltinESMExports();
  // The first line leaves `cut b` behind. The second gets as far as its repairing newline, which
  // lands before the call throws, so `another` is lost and `b` needs no further newline.
  for (const line of ['cut by a full disk', 'another']) sink.write(line);
  append.mock.restore();
  syncBuiltinESMExports();
  sink.write('b');
  assert.deepEqual(files(dir), { 'app.log': 'whole\ncut by a cra\na\ncut b\nb\n' });
});

test('forgets all that it has written, and goes on', (t) => {
  const dir = temporaryFolder(t);
  const sink = createFileSink(dir, { maxBytes: 8 });
  t.after(() => sink.close());
  for (const line of ['first', 'second', 'third']) sink.write(line);
  sink.clear();
  // Had the count stayed at 6, these 7 bytes would rotate and leave an empty `.1`.
  sink.write('fourth');
  assert.deepEqual(files(dir), { 'app.log': 'fourth\n' });
});

test('keeps the backups while no file can be opened', (t) => {
  const dir = temporaryFolder(t);
  const sink = createFileSink(dir, { maxBytes: 2 });
  t.after(() => sink.close());

  for (const line of ['a', 'b', 'c', 'd']) sink.write(line);
  const open = t.mock.method(fs, 'openSync', () => {
    throw new Error('too many open files');
  });
  syncBuiltinESMExports();
  // The first lost line moves `d`, `c` and `b` up and drops `a`. The other two find no `app.log`,
  // so they shift nothing.
  for (const line of ['lost', 'lost', 'lost']) sink.write(line);
  open.mock.restore();
  syncBuiltinESMExports();
  sink.write('e');
  assert.deepEqual(files(dir), { 'app.log': 'e\n', 'app.log.1': 'd\n', 'app.log.2': 'c\n', 'app.log.3': 'b\n' });
});

function temporaryFolder(t: TestContext): string {
  const dir = mkdtempSync(join(tmpdir(), 'zivra-log-'));
  t.after(() => rmSync(dir, { recursive: true, force: true }));
  return dir;
}

function files(dir: string): Record<string, string> {
  return Object.fromEntries(
    readdirSync(dir)
      .sort()
      .map((name) => [name, readFileSync(join(dir, name), 'utf8')]),
  );
}
