import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

/** Where the user expects what was downloaded. On Linux the desktop names it in the user's own language. */
export function downloadsFolder(): string {
  const home = homedir();
  const settings = join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs');
  const named = process.platform === 'linux' && /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(read(settings))?.[1];
  return named ? named.replace(/^\$HOME\b/, home) : join(home, 'Downloads');
}

function read(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return ''; // a desktop without such settings
  }
}
