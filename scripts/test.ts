/** Everything that has to hold before a change counts: `npm test`. What failed stands at the end of the output. */
import { spawn } from 'node:child_process';
import { packagedNode } from './set-up.mjs';

const checks: Record<string, string[]> = {
  'types of main': ['node_modules/typescript/bin/tsc', '-p', '.'],
  'types of ui': ['node_modules/typescript/bin/tsc', '-p', 'ui'],
  'types of shared': ['node_modules/typescript/bin/tsc', '-p', 'src/shared'],
  lint: ['node_modules/@biomejs/biome/bin/biome', 'check', '.'],
  imports: ['scripts/check-imports.ts'],
};
const tests = [
  '--test',
  '--test-timeout=120000',
  '--test-reporter=./scripts/test-reporter.ts',
  '{src,ui,scripts,test}/**/*.test.{ts,tsx}',
];

const results = await Promise.all(Object.entries(checks).map(async ([name, args]) => ({ name, ...(await run(args)) })));
const failed = results.filter(({ isOk }) => !isOk);
for (const { name, output } of failed) console.log(`✖ ${name}\n${output.trim()}\n`);

const { isOk } = await run(tests, 'inherit');
const failedNames = [...failed.map(({ name }) => name), ...(isOk ? [] : ['tests'])];
if (failedNames.length > 0) {
  console.log(`\n✖ Failed: ${failedNames.join(', ')}`);
  process.exitCode = 1;
}

/** Runs a script with the Node that the project brings. */
function run(args: string[], stdio: 'pipe' | 'inherit' = 'pipe'): Promise<{ isOk: boolean; output: string }> {
  const child = spawn(packagedNode, args, { stdio: ['ignore', stdio, stdio] });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (data) => (output += data));
  return new Promise((resolve) => child.once('close', (code) => resolve({ isOk: code === 0, output })));
}
