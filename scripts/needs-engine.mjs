// Runs on the machine's own Node, perhaps before anything is installed: no packages, no syntax newer than Node 20.
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * Whether a test file, or one in a folder, starts the engine. The imports of such a test lead to the helpers for that.
 * @param {string} path
 * @returns {boolean}
 */
export function needsEngine(path, seen = new Set()) {
  if (/\b(test\/driver|src\/shell\/chromium\/testing)\//.test(path)) return true;
  if (seen.has(path) || !existsSync(path)) return false;
  seen.add(path);
  if (statSync(path).isDirectory()) return readdirSync(path).some((name) => needsEngine(join(path, name), seen));
  const imports = readFileSync(path, 'utf8').matchAll(/'(\.{1,2}\/[^']+\.tsx?)'/g);
  return [...imports].some(([, to = '']) => needsEngine(join(dirname(path), to), seen));
}
