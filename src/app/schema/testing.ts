import type { DbConnection } from '../../platform/db/index.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { type DatabaseName, type PlatformWiring, wirePlatform } from '../start/platform-wiring.ts';

/** Opens and migrates the three files in a folder, as a start of the program does. */
export function openDatabases(
  userData: string,
  { hasKeyring = true } = {},
): Record<DatabaseName, DbConnection> & Pick<PlatformWiring, 'resolveDbKeyHex'> & Disposable {
  const shell = createMemoryShell({ folders: { userData, temp: userData, crashes: userData } });
  if (!hasKeyring) shell.secrets.state = 'unavailable';
  const { databases, resolveDbKeyHex } = wirePlatform(shell, false);
  const { zivra, chat, apps } = databases;
  const close = () => {
    for (const file of [apps, chat, zivra]) file.close();
  };
  try {
    for (const file of [zivra, chat, apps]) file.get();
  } catch (error) {
    close();
    throw error;
  }
  return { ...databases, resolveDbKeyHex, [Symbol.dispose]: close };
}

// As a process of its own it is a start that a test can kill; it waits for that.
if (import.meta.main) {
  openDatabases(process.argv[2]!);
  process.stdin.resume();
}
