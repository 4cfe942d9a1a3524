import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import type { Session } from '../../../shell/types.ts';

/** Lets the pages of test mode lie on the disk. The engine itself recognises what each file is. */
export function serveFiles(session: Session): void {
  session.handleScheme('file', async ({ url }) => {
    try {
      return { status: 200, body: await readFile(fileURLToPath(url)) };
    } catch {
      return { status: 404 };
    }
  });
}
