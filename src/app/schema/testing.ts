import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createDbConnection, type DbConnection, resolveDbKeyHex } from '../../platform/db/index.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { APPS_SCHEMA, CHAT_SCHEMA, migrator, ZIVRA_SCHEMA } from './index.ts';

const SCHEMAS = { zivra: ZIVRA_SCHEMA, chat: CHAT_SCHEMA, apps: APPS_SCHEMA };

/** Opens and migrates the three files in a folder, as a start of the program does. */
export function openDatabases(userData: string): Record<keyof typeof SCHEMAS, DbConnection> & Disposable {
  mkdirSync(join(userData, 'data'), { recursive: true });
  const { secrets } = createMemoryShell();
  const open = (name: keyof typeof SCHEMAS) => {
    const file = createDbConnection({
      path: () => join(userData, 'data', `${name}.db`),
      resolveKeyHex: () => resolveDbKeyHex({ testMode: false, secrets, userData }),
      migrate: migrator(SCHEMAS[name]),
    });
    file.get();
    return file;
  };
  const files = { zivra: open('zivra'), chat: open('chat'), apps: open('apps') };
  return {
    ...files,
    [Symbol.dispose]() {
      for (const file of [files.apps, files.chat, files.zivra]) file.close();
    },
  };
}

// As a process of its own it is a start that a test can kill; it waits for that.
if (import.meta.main) {
  openDatabases(process.argv[2]!);
  process.stdin.resume();
}
