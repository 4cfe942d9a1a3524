// Runs on the machine's own Node, perhaps before anything is installed: no packages, no syntax newer than Node 20.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { findChromium } from '../src/shell/chromium/engine/find-chromium.mjs';

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
export const packagedNode = join(root, 'node_modules/.bin', process.platform === 'win32' ? 'node.cmd' : 'node');

/** How the packaged Node runs the program. */
export const program = [
  // No secrets in its crash records.
  '--report-exclude-env',
  '--report-exclude-network',
  // Little room for new objects, since to clear 16 MB of them, as by default, holds it up for long.
  '--max-semi-space-size=4',
  // Also the certificates of the machine: a company's proxy and some virus scanners have their own.
  '--use-system-ca',
  'src/main.ts',
];

/** Something the user has to see to; its message is all that is shown. */
export class SetUpError extends Error {}

/** Debian's packages that hold the engine. */
const ENGINE = ['chromium', 'chromium-sandbox', 'fonts-liberation'];

/** Those that only the tests need: a screen that nobody sees, real keys and clicks, a keyring with its bus. */
const TEST_TOOLS = ['xvfb', 'xdotool', 'gnome-keyring', 'dbus-daemon'];

/** Brings what is missing and nothing else, so a later start passes in a few milliseconds. */
export async function setUp({ engine = true, userInterface = true, tests = false } = {}) {
  await Promise.all([
    arePackagesCurrent() ||
      runQuietly('Installing packages', 'npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error']),
    engine && installFromDebian(tests),
  ]);
  if (userInterface) await bringBuildUpToDate();
}

/** Whether a start would install or build nothing. */
export function isCurrent() {
  return arePackagesCurrent() && isBuildCurrent();
}

/** Whoever loads the built user interface calls this first. Any number of processes may do so at the same time. */
export async function bringBuildUpToDate() {
  if (!isBuildCurrent()) await runQuietly('Building the user interface', packagedNode, ['scripts/build.ts']);
}

/**
 * Runs a program in this terminal and hands signals on to it. Settles with how it ended.
 * @param {string} file
 * @param {string[]} args
 * @param {NodeJS.ProcessEnv} [env]
 * @returns {Promise<{ code: number | null, signal: NodeJS.Signals | null }>}
 */
export function run(file, args, env = process.env) {
  const child = spawn(file, args, { cwd: root, env, stdio: 'inherit', shell: process.platform === 'win32' });
  /** @type {NodeJS.Signals[]} */
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'];
  const forward = (/** @type {NodeJS.Signals} */ signal) => void child.kill(signal);
  for (const signal of signals) process.on(signal, forward);
  // npm hands a termination signal only to the shell between itself and this process.
  const parent = process.ppid;
  const watch = setInterval(() => {
    if (!process.env.npm_lifecycle_event || process.ppid === parent) return;
    clearInterval(watch); // a second signal would cut the program's end short
    child.kill();
  }, 300);
  return new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', (code, signal) => {
      for (const name of signals) process.off(name, forward);
      clearInterval(watch);
      resolve({ code, signal });
    });
  });
}

/** @param {string} title @param {string} file @param {string[]} args */
async function runQuietly(title, file, args) {
  console.error(`${title} …`);
  const child = spawn(file, args, {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe'],
    shell: process.platform === 'win32',
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data));
  const code = await new Promise((resolve) => {
    child.once('error', () => resolve(null));
    child.once('close', resolve);
  });
  if (code !== 0) throw new SetUpError(`${output}\n${title} did not work. The reason stands above.`);
}

// Contents, not dates: every way of installing touches the two files in another order.
function arePackagesCurrent() {
  const installed = readPackages('node_modules/.package-lock.json');
  const wanted = readPackages('package-lock.json');
  return (
    existsSync(packagedNode) &&
    Object.entries(wanted).every(
      ([path, { version, optional }]) =>
        path === '' || (installed[path] ? installed[path].version === version : optional),
    )
  );
}

/** @param {string} file @returns {Record<string, { version: string, optional?: boolean }>} */
function readPackages(file) {
  try {
    return JSON.parse(readFileSync(join(root, file), 'utf8')).packages;
  } catch {
    return {}; // absent, or left half written
  }
}

/** On other systems the program itself says what to do when there is no engine. */
async function installFromDebian(/** @type {boolean} */ tests) {
  const isDebian = existsSync('/etc/os-release') && /^ID=debian$/m.test(readFileSync('/etc/os-release', 'utf8'));
  if (!isDebian) return;
  const hasEngine = process.env.ZIVRA_CHROMIUM || findChromium();
  const missing = [...(hasEngine ? [] : ENGINE), ...(tests ? notInstalled(TEST_TOOLS) : [])];
  if (missing.length === 0) return;

  const names = missing.join(' ');
  const isRoot = process.getuid?.() === 0;
  if (!isRoot && spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status !== 0) {
    throw new SetUpError(`Something that is needed is not installed. Install it with: sudo apt install ${names}`);
  }
  const install = `apt-get -q update && apt-get -qy -o DPkg::Lock::Timeout=120 install --no-install-recommends ${names}`;
  await runQuietly(`Installing ${names}`, isRoot ? 'sh' : 'sudo', [...(isRoot ? [] : ['-n', 'sh']), '-c', install]);
}

/** @param {string[]} packages */
function notInstalled(packages) {
  // biome-ignore lint/suspicious/noTemplateCurlyInString: the names are those of dpkg
  const format = '--showformat=${db:Status-Status} ${Package}\n';
  const { stdout } = spawnSync('dpkg-query', ['--show', format, ...packages]);
  const lines = String(stdout).split('\n');
  return packages.filter((name) => !lines.includes(`installed ${name}`));
}

/** Written once the build is complete, and dated at its begin. */
export const buildMark = join(root, 'ui/build/.complete');

export function isBuildCurrent() {
  if (!existsSync(buildMark)) return false;
  const began = statSync(buildMark).mtimeMs;
  const sources = ['ui', 'src/shared', 'src/platform/config', 'scripts/app-sdk.ts', 'vite.config.ts'];
  return [...sources, 'package-lock.json'].every((path) => newestIn(join(root, path)) <= began);
}

/** @param {string} path @returns {number} */
function newestIn(path) {
  const stat = statSync(path);
  if (!stat.isDirectory()) return stat.ctimeMs; // a file that is moved here keeps its other date
  const inside = readdirSync(path).filter((name) => name !== 'build' && !name.includes('.test.'));
  return Math.max(0, ...inside.map((name) => newestIn(join(path, name))));
}
