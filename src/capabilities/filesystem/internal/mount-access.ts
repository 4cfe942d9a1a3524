import { type AccessBinding, type EntryCaller, EntryError } from '../../../platform/registry/index.ts';
import { mountForPath } from '../../../platform/vfs/index.ts';
import { filesystemConnection } from '../connector.ts';

/** A call needs the action on the mount that its path lies in. */
export function mountAccess(action: 'fs.read' | 'fs.write' | 'fs.loadApp'): AccessBinding<{ path: string }> {
  return { action, connection: ({ path }) => filesystemConnection(mountForPath(path)).id };
}

/** The app that calls. Whoever is no app has no place on the virtual disk. */
export function callingApp(caller: EntryCaller): string {
  if (caller.kind === 'phone' || !caller.appId) throw new EntryError('unauthorized');
  return caller.appId;
}
