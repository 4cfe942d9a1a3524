/** `npm run bench`: prints what a user waits for. Each file of `test/bench` gives some rows, in a process of its own. */
import { fork } from 'node:child_process';
import { globSync } from 'node:fs';
import { basename, join } from 'node:path';
import { atMost, type Bench, type Wait } from '../test/measure.ts';
import { packagedNode, root } from './set-up.mjs';

/**
 * Passed to fork as its timeout: a child that is still running then is sent SIGTERM.
 */
const LIMIT_MS = 180_000;
/**
 * The name's column is padded on its right, the four figures on their left; the last cell needs no
 * width.
 */
const WIDTHS = [54, 10, 10, 10, 7];

// Only a forked process has `process.send`, so the same script serves as parent and as child.
if (process.send) await measureFile(process.argv[2]!);
else await printTable(process.argv[2]);

/**
 * Taking the base name lets `chat`, `chat.ts` and `test/bench/chat.ts` mean the same file; without
 * a name the star matches every file.
 */
async function printTable(name = '*'): Promise<void> {
  const files = globSync(`test/bench/${basename(name, '.ts')}.ts`, { cwd: root }).sort();
  if (files.length === 0) throw new Error(`There is no test/bench/${name}.ts.`);
  printRow('a user waits until', 'median', 'bad case', 'floor', 'ratio', 'the floor');
  const failures: string[] = [];
  for (const file of files) {
    const failure = await rowsOf(file);
    if (failure !== null) failures.push(`\n${file} failed:\n${failure}`);
  }
  // Failures are held back until the table is complete, so that they do not break up its rows.
  for (const failure of failures) console.error(failure);
  if (failures.length > 0) process.exitCode = 1;
}

/** Gives what the file printed if it failed. */
async function rowsOf(file: string): Promise<string | null> {
  // With `silent` the child's output comes through pipes and is kept for a failure report; the
  // measurements come as messages.
  const child = fork(import.meta.filename, [join(root, file)], {
    execPath: packagedNode,
    env: { ...process.env, LOG_LEVEL: process.env.LOG_LEVEL ?? 'error' },
    silent: true,
    timeout: LIMIT_MS,
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream?.on('data', (data) => (output += data));
  // The ratio is taken before rounding: a median of 300 ms over a floor of 120 ms gives 2.5.
  child.on('message', (wait: Wait) => {
    const [median, floor] = [atMost(0.5, wait.times), atMost(0.5, wait.floorTimes)];
    const times = [median, atMost(0.95, wait.times), floor].map(inWords);
    printRow(wait.name, ...times, (median / floor).toFixed(1), wait.floorName);
  });
  // `close` comes after the output streams have ended, unlike `exit`, so the collected text is
  // complete.
  const code = await new Promise((resolve) => child.once('close', resolve));
  return code === 0 ? null : output || `It took longer than ${LIMIT_MS / 1_000} s.`;
}

async function measureFile(file: string): Promise<void> {
  process.once('SIGTERM', () => process.exit(1)); // with whatever it has started
  const { default: bench }: { default: Bench } = await import(file);
  for await (const wait of bench()) process.send!(wait);
  process.exit();
}

function printRow(name: string, ...cells: string[]): void {
  const figures = cells.slice(0, -1).map((cell, index) => cell.padStart(WIDTHS[index + 1]!));
  console.log(`${name.padEnd(WIDTHS[0]!)}${figures.join('')}  ${cells.at(-1)}`);
}

function inWords(ms: number): string {
  // Rounds to two significant digits; Number undoes the exponent form, so 123 becomes 1.2e+2 and
  // then `120 ms`, while 1234 becomes `1.2 s`.
  return ms < 1_000 ? `${Number(ms.toPrecision(2))} ms` : `${(ms / 1_000).toFixed(1)} s`;
}
