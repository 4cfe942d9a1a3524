// Plain JavaScript, since the set-up script also calls it, on the machine's own Node.
import { homedir } from 'node:os';
import { isAbsolute, join } from 'node:path';

/** Where each system's programs keep their data. */
export function dataHome() {
  const { XDG_CONFIG_HOME: home, APPDATA: roaming } = process.env;
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support');
  if (process.platform === 'win32') return roaming || join(homedir(), 'AppData', 'Roaming');
  return home && isAbsolute(home) ? home : join(homedir(), '.config');
}
