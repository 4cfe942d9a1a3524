/*
 * Runs the real test program as child processes and checks how it starts, ends and deals with a
 * second start. The tests share one home folder and engine profile, so what one program leaves
 * behind meets the next. A shared count of starts carries over from test to test and shows whether
 * page data survived. Whatever a test leaves running is killed before the next one begins.
 */
import assert from 'node:assert/strict';
import { type ChildProcess, spawn } from 'node:child_process';
import { globSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { chmod, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, afterEach, before, test } from 'node:test';
import { copyReadyProfile, until } from '../testing/engine.ts';

let home: string;
let profile: string;
before(async () => {
  home = await mkdtemp(join(tmpdir(), 'zivra-app-'));
  // The programs get the home folder as XDG_CONFIG_HOME, so this path must match the one they
  // derive from it and their own name.
  profile = join(home, 'ZIVRA Shell Test', 'engine');
  await copyReadyProfile(profile);
});
afterEach(async () => {
  // Taking the entries out empties the list, so no program is handled twice. For one that has
  // already ended, the kill does nothing and the promise is already settled.
  for (const { process, ended } of programs.splice(0)) {
    process.kill('SIGKILL'); // of a test that failed
    await ended;
  }
});
after(async () => {
  await rm(home, { recursive: true, force: true, maxRetries: 10 });
});

const programs: Program[] = [];
/** What the pages of the last program remembered. */
let starts = 0;

class Program {
  readonly process: ChildProcess;
  readonly ended: Promise<number | null>;
  output = '';

  constructor(env: Record<string, string> = {}) {
    // The values of the caller come last and win, which lets a test replace even XDG_CONFIG_HOME.
    this.process = spawn(process.execPath, [`${import.meta.dirname}/../testing/program.ts`], {
      env: { ...process.env, XDG_CONFIG_HOME: home, DISPLAY: '', WAYLAND_DISPLAY: '', ...env },
    });
    for (const stream of [this.process.stdout, this.process.stderr])
      stream?.on('data', (text) => (this.output += text));
    // Unlike 'exit', 'close' waits for the output streams too, so the output is complete once this
    // resolves. The code is null when a signal ended the process.
    this.ended = new Promise((resolve) => this.process.once('close', resolve));
    programs.push(this);
  }

  async says(text: string): Promise<void> {
    // An early exit also stops the wait, so the assertion fails at once and shows the output
    // instead of running into a timeout.
    await until(() => this.output.includes(text) || this.process.exitCode !== null);
    assert.ok(this.output.includes(text), this.output);
  }

  /** Its pages have lost nothing of the last ones. */
  async remembers(): Promise<void> {
    await this.says('start ');
    // After a program that printed 'start 4', this one must print 5 or more. Some tests start a
    // program without calling this, which leaves gaps in the count, so it checks for more rather
    // than for exactly one more.
    const before = starts;
    starts = Number(this.output.match(/start (\d+)/)![1]);
    assert.ok(starts > before, `${starts} starts instead of more than ${before}`);
  }
}

/** The ids of the processes that were started with this folder and option. */
const processesIn = (folder: string, option = '') =>
  globSync('/proc/[0-9]*/cmdline')
    .filter((file) => {
      try {
        // The arguments are separated by null characters here, so a folder with spaces in its name
        // still matches as it stands.
        const command = readFileSync(file, 'utf8');
        return command.includes(folder) && command.includes(option);
      } catch {
        return false; // it has just ended
      }
    })
    .map((file) => Number(file.split('/')[2]));

/** Neither a process, nor the engine's lock, nor the folder of its socket. */
async function nothingIsLeft(socket: string): Promise<void> {
  // The files are looked at only after the last process has gone, since a process that is still
  // ending may yet remove them.
  await until(() => processesIn(profile).length === 0);
  assert.deepEqual(
    readdirSync(profile).filter((name) => name.startsWith('Singleton')),
    [],
  );
  // A path without wildcards gives an empty list when nothing exists there.
  assert.deepEqual(globSync(socket), []);
}

/**
 * The lock is a link to the host name and process id. Host names may hold hyphens themselves, so
 * the last part counts: 'my-host-4242' gives 4242.
 */
const enginePid = () => Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1));
const engineSocket = () => readlinkSync(join(profile, 'SingletonSocket'));

/**
 * A process that a signal kills has no exit code, hence null for the last case; the other two end
 * in order with 0.
 */
const ends: { name: string; end: (program: Program) => unknown; code: number | null }[] = [
  { name: 'Ctrl+C', end: ({ process }) => process.kill('SIGINT'), code: 0 },
  { name: 'its window closed', end: ({ process }) => process.stdin?.write('close'), code: 0 },
  { name: 'killed', end: ({ process }) => process.kill('SIGKILL'), code: null },
];

for (const { name, end, code } of ends) {
  test(`nothing of the program stays but the data of its pages: ${name}`, async () => {
    const program = new Program();
    // From the second case on, this also proves that the previous way of ending kept the data of
    // the pages.
    await program.remembers();
    // Read while the engine runs, since the link in the profile should be gone afterwards.
    const socket = engineSocket();
    end(program);
    assert.equal(await program.ended, code, program.output);
    await nothingIsLeft(socket);
  });
}

test('a program that is told to end while its engine starts takes that along, and reports no failure', async () => {
  const engine = join(home, 'busy-engine');
  await writeFile(engine, '#!/bin/sh\nwhile :; do sleep 0.1; done\n');
  await chmod(engine, 0o755);
  const program = new Program({ ZIVRA_CHROMIUM: engine });
  await until(() => processesIn(profile, engine).length > 0);
  program.process.kill('SIGTERM');
  assert.equal(await program.ended, 0);
  // There is no waiting here: the engine must be gone by the time the program has ended.
  assert.deepEqual(processesIn(profile, engine), []);
  assert.doesNotMatch(program.output, /Chromium|busy-engine/);
});

test('a killed engine ends the program with a plain sentence and a code', async () => {
  const program = new Program();
  await program.says('start');
  const socket = engineSocket();
  process.kill(enginePid(), 'SIGKILL');
  assert.equal(await program.ended, 1);
  assert.match(program.output, /gone engine\n/);
  assert.match(program.output, /Chromium .* has ended unexpectedly, so ZIVRA Shell Test ends too\. Start it again\.\n/);
  await nothingIsLeft(socket);
});

test('a start while the last program still ends waits for that', async () => {
  const last = new Program({ ZIVRA_TEST_ENDS_SLOWLY: '' });
  await last.remembers();
  last.process.kill('SIGTERM');
  // Only from here on is the last program known to be ending, which is the moment the next start
  // has to meet.
  await last.says('asked to quit');
  const next = new Program();
  await next.remembers();
  // Not awaited on purpose. If the next program had started too early, this code would still be
  // null.
  assert.equal(last.process.exitCode, 0);
  next.process.kill('SIGTERM');
  assert.equal(await next.ended, 0);
});

test('a second start calls the first one and ends', async () => {
  await writeFile(join(home, 'ZIVRA Shell Test', 'instance'), 'anything'); // only the file's lock counts
  const first = new Program();
  await first.remembers();
  const second = new Program();
  assert.equal(await second.ended, 0);
  assert.match(second.output, /is running already; its window is in front now/);
  await first.says('called');
  const socket = engineSocket();
  first.process.kill('SIGTERM');
  assert.equal(await first.ended, 0);
  await nothingIsLeft(socket);
});

test('a lost helper of the engine is told, and the program goes on', async () => {
  const program = new Program();
  await program.says('start');
  // Each helper is found by an option on its command line, and the program must name its kind in
  // the output.
  for (const [helper, told] of [
    ['--type=gpu-process', 'gone gpu\n'],
    ['--utility-sub-type=network.mojom.NetworkService', 'gone utility\n'],
  ] as const) {
    process.kill(processesIn(profile, helper)[0]!, 'SIGKILL');
    await program.says(told);
  }
  program.process.kill('SIGTERM');
  // Losing helpers must not turn an ordered end into a failure code.
  assert.equal(await program.ended, 0);
});

test('what keeps the program from starting is said in one sentence', async () => {
  const other = join(home, 'other');
  // A folder stands where the lock file belongs, so it can be neither opened nor emptied.
  await mkdir(join(other, 'ZIVRA Shell Test', 'instance'), { recursive: true });
  const cases: { env: Record<string, string>; message: RegExp }[] = [
    {
      env: { ZIVRA_CHROMIUM: '/no/such/program' },
      message: /ZIVRA_CHROMIUM names \/no\/such\/program, which is no program/,
    },
    {
      env: { XDG_CONFIG_HOME: '/dev/null' },
      message: /The folder \/dev\/null\/ZIVRA Shell Test cannot be written\. Make/,
    },
    { env: { XDG_CONFIG_HOME: other }, message: /The file \S+ Shell Test\/instance cannot be used\. Remove it/ },
  ];
  for (const { env, message } of cases) {
    const program = new Program(env);
    assert.equal(await program.ended, 1);
    assert.match(program.output, message);
  }
});
