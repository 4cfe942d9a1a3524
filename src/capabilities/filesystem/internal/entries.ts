import {
  callingApp,
  type Entry,
  type EntryCaller,
  EntryError,
  entryFactory,
  requireUserInterface,
} from '../../../platform/registry/index.ts';
import { mountForPath, type VirtualFileSystem } from '../../../platform/vfs/index.ts';
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { vfsContracts } from '../../../shared/platform-contracts/filesystem.ts';
import { type CapEntries, filesystemContracts as contracts } from '../../../shared/sdk/index.ts';
import { filesystemConnection } from '../connector.ts';
import { mountAccess } from './mount-access.ts';
import type { Mounts } from './mounts.ts';
import { searchFiles } from './search-files.ts';

const capEntry = entryFactory<CapEntries>();
const platformEntry = entryFactory<PlatformEntries>();
const base = { owner: 'filesystem', sandbox: ['app-view', 'app-script'] } as const;

/** The disk as apps and agents use it. Access control decides anew for each mount. */
export function fileEntries(service: VirtualFileSystem): Entry[] {
  return [
    capEntry('fs.search', {
      ...base,
      ...contracts['fs.search'],
      kind: 'read',
      access: mountAccess('fs.read'),
      read(args, caller) {
        callingApp(caller);
        return searchFiles(service, args);
      },
    }),
    capEntry('fs.stat', {
      ...base,
      ...contracts['fs.stat'],
      kind: 'read',
      access: mountAccess('fs.read'),
      read({ path }, caller) {
        callingApp(caller);
        return { entry: service.stat(path) };
      },
    }),
    capEntry('fs.list', {
      ...base,
      ...contracts['fs.list'],
      kind: 'read',
      access: mountAccess('fs.read'),
      read(args, caller) {
        callingApp(caller);
        return service.list(args);
      },
    }),
    capEntry('fs.read', {
      ...base,
      ...contracts['fs.read'],
      kind: 'read',
      access: mountAccess('fs.read'),
      read(args, caller) {
        callingApp(caller);
        return service.read(args);
      },
    }),
    capEntry('fs.write', {
      ...base,
      ...contracts['fs.write'],
      kind: 'mutate',
      access: mountAccess('fs.write'),
      run: (args, caller) => service.write(receiptCaller(caller), args),
    }),
    capEntry('fs.mkdir', {
      ...base,
      ...contracts['fs.mkdir'],
      kind: 'mutate',
      access: mountAccess('fs.write'),
      run: (args, caller) => service.mkdir(receiptCaller(caller), args),
    }),
    capEntry('fs.rename', {
      ...base,
      ...contracts['fs.rename'],
      kind: 'mutate',
      access: { action: 'fs.write', connection: mountOfMove },
      run: (args, caller) => service.rename(receiptCaller(caller), args),
    }),
    capEntry('fs.remove', {
      ...base,
      ...contracts['fs.remove'],
      kind: 'mutate',
      access: mountAccess('fs.write'),
      run: (args, caller) => service.remove(receiptCaller(caller), args),
    }),
  ];
}

/** Only the user lists and adds mounts, never an app. */
export function mountEntries(service: VirtualFileSystem, mounts: Mounts): Entry[] {
  return [
    platformEntry('vfs.mounts', {
      owner: 'filesystem',
      ...vfsContracts['vfs.mounts'],
      kind: 'read',
      read(_args, caller) {
        requireUserInterface(caller);
        return { mounts: service.mounts() };
      },
    }),
    platformEntry('vfs.mount', {
      owner: 'filesystem',
      ...vfsContracts['vfs.mount'],
      kind: 'mutate',
      run({ path, readOnly }, caller) {
        requireUserInterface(caller);
        return mounts.add(path, readOnly);
      },
    }),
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
