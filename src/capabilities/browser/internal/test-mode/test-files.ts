import { readFile } from 'node:fs/promises';
import { isAbsolute, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Session } from '../../../../shell/types.ts';

/** Lets the pages of test mode lie on the disk, in this folder alone. The engine itself recognises what each file is. */
export function serveFiles(session: Session, folder: string): void {
  session.handleScheme('file', async ({ url }) => {
    try {
      const path = fileURLToPath(url);
      const inside = relative(folder, path);
      if (inside.startsWith('..') || isAbsolute(inside)) return { status: 404 }; // absolute on another drive
      return { status: 200, body: await readFile(path) };
    } catch {
      return { status: 404 };
    }
  });
}
