// The one way in: sets up what is missing, then starts the program, its tests or its benchmarks.
// Runs on the machine's own Node, perhaps before anything is installed: no packages, no syntax newer than Node 20.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { dataHome } from '../src/shell/chromium/program/data-home.mjs';
import { addressOf, callInstance } from '../src/shell/chromium/program/instance-address.mjs';
import { needsEngine } from './needs-engine.mjs';
import { isCurrent, packagedNode, program, root, run, SetUpError, setUp } from './set-up.mjs';

/** @type {Record<string, string[]>} */
const commands = {
  start: program,
  dev: ['scripts/serve.ts', 'dev'],
  demo: ['scripts/serve.ts', 'demo'],
  test: ['scripts/test.ts'],
  bench: ['scripts/bench.ts'],
};

const [name = '', ...rest] = process.argv.slice(2);
const command = commands[name];
if (!command) {
  console.error(`Usage: node scripts/run.mjs ${Object.keys(commands).join('|')}`);
  process.exit(2);
}

try {
  const tests = name === 'test';
  const paths = tests ? rest.filter((arg) => !arg.startsWith('-')) : [];
  const missing = paths.find((path) => !existsSync(path));
  if (missing) throw new SetUpError(`There is no ${missing}.`);
  // What is new would take the place of what the open window still loads.
  if (name === 'start' && !isCurrent() && (await callInstance(addressOf(join(dataHome(), 'ZIVRA'))))) {
    throw new SetUpError('Zivra is open. Close it, then start again to update it.');
  }
  await setUp({
    engine: paths.length === 0 || paths.some((path) => needsEngine(path)),
    userInterface: name !== 'dev' && !tests, // a test that loads it brings it up to date by itself
    tests,
  });
  // Node strips the types of every source file and compiles it; kept from one start to the next, this saves a third.
  process.env.NODE_COMPILE_CACHE ??= join(root, 'node_modules/.cache/node');
  // On Linux, each of the program's many threads would otherwise keep freed memory in pools of its own.
  process.env.MALLOC_ARENA_MAX ??= '2';
  const { code, signal } = await run(packagedNode, [...command, ...rest]);
  if (signal) process.kill(process.pid, signal);
  else process.exitCode = code ?? 1;
} catch (error) {
  if (!(error instanceof SetUpError)) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
