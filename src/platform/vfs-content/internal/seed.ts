import { randomUUID } from 'node:crypto';
import { createLogger } from '../../logging/index.ts';
import type { VirtualFileSystem } from '../../vfs/index.ts';
import { CONTENT } from './content.ts';

const CALLER = 'host:bundled-content';

const log = createLogger('vfs-content');

/** The guides for app authors and the skills that come with the program. */
export const VFS_CONTENT: readonly { path: string; content: string }[] = CONTENT.map(({ path, lines }) => ({
  path,
  content: lines.map((line) => `${line}\r\n`).join(''),
}));

/** Creates the files that are missing. What stands at a path is the user's, whatever it is. */
export function seedVfsContent(fs: VirtualFileSystem): void {
  let skipped = 0;
  for (const { path, content } of VFS_CONTENT) {
    try {
      if (fs.stat(path)) continue;
      const folder = path.slice(0, path.lastIndexOf('/'));
      fs.mkdir(CALLER, { path: folder, parents: true, requestKey: randomUUID() });
      fs.write(CALLER, { path, content, expectedRevision: null, requestKey: randomUUID() });
    } catch {
      skipped += 1; // a disk that is full or arranged otherwise must not keep the program from starting
    }
  }
  if (skipped > 0) log.warn('Some bundled VFS defaults could not be created.', { skipped });
}
