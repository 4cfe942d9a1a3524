/**
 * `npm test`: everything that has to hold before a change counts. What failed stands at the end of the output.
 * `npm test -- PATH …`: only the tests in these files and folders, each with its name. Either takes Node's options.
 */
import { spawn } from 'node:child_process';
import { globSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { makeReadyProfile } from '../src/shell/chromium/testing/engine.ts';
import { packagedNode, run } from './set-up.mjs';

const args = process.argv.slice(2);
const options = args.filter((arg) => arg.startsWith('-'));
const paths = args.filter((arg) => !options.includes(arg));
if (paths.length > 0) {
  const patterns = paths.map((path) => (statSync(path).isDirectory() ? join(path, '**/*.test.ts') : path));
  // Node would count any other file as a test that passes, and an empty folder as a success.
  const untested = paths.find((_, index) => !globSync(patterns[index]!).some((file) => file.endsWith('.test.ts')));
  if (untested) {
    console.error(`There are no tests in ${untested}.`);
    process.exit(1);
  }
  process.exit(await runTests('named-tests-reporter.ts', [...options, ...patterns]));
}

const checks = ['types', 'lint', 'imports'];
const results = await Promise.all(checks.map(runScript));
const failed = results.filter(({ isOk }) => !isOk);
for (const { name, output } of failed) console.log(`✖ ${name}\n${output.trim()}\n`);

await makeReadyProfile();
// The tests of the whole program share one that runs, so they keep their order. All others hold in any.
const order = '--test-random-seed=1831208388'; // the same everywhere, and another than in the files
const unit = await runTests('test-reporter.ts', [order, ...options, '{src,services,ui,scripts}/**/*.test.ts']);
const whole = await runTests('test-reporter.ts', [...options, 'test/**/*.test.ts']);
const names = [...failed.map(({ name }) => name), ...(unit + whole === 0 ? [] : ['tests'])];
if (names.length > 0) console.log(`\n✖ Failed: ${names.join(', ')} (in the order of ${order})`);
process.exitCode = names.length > 0 ? 1 : 0;

/** Gives the exit code. */
async function runTests(reporter: string, args: string[]): Promise<number> {
  const options = ['--test-concurrency=5', '--test-timeout=120000', `--test-reporter=./scripts/${reporter}`];
  const { code } = await run(packagedNode, ['--import', './scripts/test-end.ts', '--test', ...options, ...args]);
  return code ?? 1;
}

/** Runs a script of package.json. */
function runScript(name: string): Promise<{ name: string; isOk: boolean; output: string }> {
  const child = spawn('npm', ['run', '--silent', name], {
    stdio: ['ignore', 'pipe', 'pipe'],
    shell: process.platform === 'win32',
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data));
  return new Promise((resolve) => child.once('close', (code) => resolve({ name, isOk: code === 0, output })));
}
