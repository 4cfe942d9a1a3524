import { readFile } from 'node:fs/promises';
import { relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Session } from '../../../shell/types.ts';

/** Lets the pages of test mode lie on the disk, in this folder alone. The engine itself recognises what each file is. */
export function serveFiles(session: Session, folder: string): void {
  session.handleScheme('file', async ({ url }) => {
    try {
      const path = fileURLToPath(url);
      if (relative(folder, path).split(sep)[0] === '..') return { status: 404 };
      return { status: 200, body: await readFile(path) };
    } catch {
      return { status: 404 };
    }
  });
}
