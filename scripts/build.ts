/** Builds the user interface and the SDK for apps, unless another process has just done so. */
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { build } from 'vite';
import { buildAppSdk } from './app-sdk.ts';
import { buildMark, isBuildCurrent, root } from './set-up.mjs';

// The lock of a database ends with its process, however that ends.
const folder = join(root, 'node_modules/.cache/zivra');
mkdirSync(folder, { recursive: true });
using lock = new DatabaseSync(join(folder, 'build.lock'), { timeout: 60_000 });
lock.exec('BEGIN EXCLUSIVE');

if (!isBuildCurrent()) {
  const began = new Date();
  process.env.NODE_ENV = 'production'; // a test may have set another
  await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' });
  await buildAppSdk();
  writeFileSync(buildMark, '');
  utimesSync(buildMark, began, began); // what changes during the build is newer than it
}
