import {
  callingApp,
  type Entry,
  type EntryCaller,
  EntryError,
  entryFactory,
  requireUserInterface,
} from '../../../platform/registry/index.ts';
import { mountForPath, type VirtualFileSystem } from '../../../platform/vfs/index.ts';
import { isUnfinishedCopy } from '../../../shared/chat/attachments.ts';
import { vfsContracts } from '../../../shared/platform-contracts/filesystem.ts';
import { filesystemContracts } from '../../../shared/sdk/index.ts';
import { filesystemConnection } from '../connector.ts';
import { mountAccess } from './mount-access.ts';
import type { Mounts } from './mounts.ts';
import { searchFiles } from './search-files.ts';

const fileEntry = entryFactory(filesystemContracts, {
  owner: 'filesystem',
  sandbox: ['app-view', 'app-script'],
  admit: callingApp,
});
const mountEntry = entryFactory(vfsContracts, { owner: 'filesystem', admit: requireUserInterface });

/** The disk as apps and agents use it. Access control decides anew for each mount. */
export function fileEntries(service: VirtualFileSystem): Entry[] {
  return [
    fileEntry('fs.search', { access: mountAccess('fs.read'), read: (args) => searchFiles(service, args) }),
    fileEntry('fs.stat', { access: mountAccess('fs.read'), read: ({ path }) => ({ entry: service.stat(path) }) }),
    fileEntry('fs.list', { access: mountAccess('fs.read'), read: (args) => service.list(args) }),
    fileEntry('fs.read', { access: mountAccess('fs.read'), read: (args) => service.read(args) }),
    fileEntry('fs.write', {
      access: mountAccess('fs.write'),
      run: (args, caller) => service.write(receiptCaller(caller), args, isUnfinishedCopy(args.path)),
    }),
    fileEntry('fs.mkdir', {
      access: mountAccess('fs.write'),
      run: (args, caller) => service.mkdir(receiptCaller(caller), args),
    }),
    fileEntry('fs.rename', {
      access: { action: 'fs.write', connection: mountOfMove },
      run: (args, caller) => service.rename(receiptCaller(caller), args),
    }),
    fileEntry('fs.remove', {
      access: mountAccess('fs.write'),
      run: (args, caller) => service.remove(receiptCaller(caller), args),
    }),
  ];
}

/** Only the user lists and adds mounts, never an app. */
export function mountEntries(service: VirtualFileSystem, mounts: Mounts): Entry[] {
  return [
    mountEntry('vfs.mounts', { read: () => ({ mounts: service.mounts() }) }),
    mountEntry('vfs.mount', { run: ({ path, readOnly }) => mounts.add(path, readOnly) }),
  ];
}

/** A move needs the action on one mount, so both paths must lie there. */
function mountOfMove({ path, to }: { path: string; to: string }): string {
  const mount = mountForPath(path);
  if (mountForPath(to) !== mount) throw new EntryError('invalid_args', 'Rename must stay within one mount.');
  return filesystemConnection(mount).id;
}

function receiptCaller(caller: EntryCaller): string {
  return `app:${callingApp(caller)}`;
}
