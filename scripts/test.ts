/** Everything that has to hold before a change counts: `npm test`. What failed stands at the end of the output. */
import { spawn } from 'node:child_process';
import { makeReadyProfile } from '../src/shell/chromium/testing/engine.ts';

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
