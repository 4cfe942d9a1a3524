import type { AccessBinding } from '../../../platform/registry/index.ts';
import { mountForPath } from '../../../platform/vfs/index.ts';
import { filesystemConnection } from '../connector.ts';

/** A call needs the action on the mount that its path lies in. */
export function mountAccess(action: 'fs.read' | 'fs.write' | 'fs.loadApp'): AccessBinding<{ path: string }> {
  return { action, connection: ({ path }) => filesystemConnection(mountForPath(path)).id };
}
