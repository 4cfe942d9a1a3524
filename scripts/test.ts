/**
 * `npm test`: everything that has to hold before a change counts. What failed stands at the end of the output.
 * `npm test -- PATH …`: only the tests in these files and folders, each with its name. Options are those of Node.
 */
import { spawn } from 'node:child_process';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { makeReadyProfile } from '../src/shell/chromium/testing/engine.ts';
import { packagedNode, run } from './set-up.mjs';

const REPORTER = '--test-reporter=./scripts/named-tests-reporter.ts';
const args = process.argv.slice(2);
if (args.length > 0) {
  const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory();
  const options = args.filter((arg) => arg.startsWith('-'));
  const files = args.filter((arg) => !options.includes(arg));
  const patterns = files.map((path) => (isFolder(path) ? join(path, '**/*.test.ts') : path));
  const { code } = await run(packagedNode, ['--test', REPORTER, '--test-timeout=120000', ...options, ...patterns]);
  process.exit(code ?? 1);
}

const checks = ['types', 'lint', 'imports'];
const results = await Promise.all(checks.map(async (name) => ({ name, ...(await runScript([name], 'pipe')) })));
const failed = results.filter(({ isOk }) => !isOk);
for (const { name, output } of failed) console.log(`✖ ${name}\n${output.trim()}\n`);

await makeReadyProfile();
// The unit tests, and the end-to-end tests in the same run.
const tests = await runScript(['unit', '--', 'test/**/*.test.ts'], 'inherit');
const names = [...failed.map(({ name }) => name), ...(tests.isOk ? [] : ['tests'])];
if (names.length > 0) console.log(`\n✖ Failed: ${names.join(', ')}`);
process.exitCode = names.length > 0 ? 1 : 0;

/** Runs a script of package.json. */
function runScript(args: string[], stdio: 'pipe' | 'inherit'): Promise<{ isOk: boolean; output: string }> {
  const child = spawn('npm', ['run', '--silent', ...args], {
    stdio: ['ignore', stdio, stdio],
    shell: process.platform === 'win32',
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (data) => (output += data));
  return new Promise((resolve) => child.once('close', (code) => resolve({ isOk: code === 0, output })));
}
