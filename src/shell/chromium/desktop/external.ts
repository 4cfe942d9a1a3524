import { spawn } from 'node:child_process';
import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';

const SCHEMES = ['http:', 'https:', 'mailto:'];
/** A browser that was not running yet may keep its starter busy as long as it runs. */
const TAKEN_AFTER_MS = 3_000;

/** Opens an address in the default browser. Rejects when nothing took it. */
export async function openExternal(url: string): Promise<void> {
  // Parsed and written anew, it begins with its scheme and holds no blank: no program can read it as an option.
  const { protocol, href } = new URL(url);
  if (!SCHEMES.includes(protocol)) throw new Error(`an address of the scheme ${protocol} is not opened outside`);
  const [program, ...args] = OPENER;
  await start(program, [...args, href]);
}

/** Shows a file or folder selected in its folder. Without a file manager nothing happens. */
export function showInFolder(path: string): void {
  select(resolve(path)).catch(() => {});
}

export function openFolder(path: string): void {
  const program = { darwin: 'open', win32: 'explorer.exe' }[process.platform as string] ?? 'xdg-open';
  start(program, [resolve(path)]).catch(() => {});
}

function select(path: string): Promise<void> {
  if (process.platform === 'darwin') return start('open', ['-R', path]);
  if (process.platform === 'win32') return start('explorer.exe', ['/select,', path]);
  const name = 'org.freedesktop.FileManager1';
  const place = ['--dest', name, '--object-path', '/org/freedesktop/FileManager1'];
  const files = JSON.stringify([pathToFileURL(path).href]);
  const call = start('gdbus', ['call', '--session', ...place, '--method', `${name}.ShowItems`, files, '']);
  return call.catch(() => start('xdg-open', [dirname(path)]));
}

const OPENERS: Partial<Record<NodeJS.Platform, [string, ...string[]]>> = {
  darwin: ['open'],
  win32: ['rundll32.exe', 'url.dll,FileProtocolHandler'],
};
const OPENER = OPENERS[process.platform] ?? ['xdg-open'];

function start(program: string, args: string[]): Promise<void> {
  const child = spawn(program, args, { stdio: 'ignore', detached: true });
  child.unref();
  return new Promise((done, fail) => {
    const taken = setTimeout(done, TAKEN_AFTER_MS);
    child.once('error', (error) => end(error));
    child.once('exit', (code) => end(code === 0 ? null : new Error(`${program} ended with ${code}`)));

    function end(error: Error | null): void {
      clearTimeout(taken);
      if (error) fail(error);
      else done();
    }
  });
}
