import type { VfsMount } from '../../../shared/platform-contracts/filesystem.ts';
import type { EntryTypes, filesystemContracts, VfsEntry } from '../../../shared/sdk/index.ts';

export type { VfsEntry, VfsMount };

type FsTypes = EntryTypes<typeof filesystemContracts>;

export const MAX_FILE = 4 * 1024 * 1024;
/** All file bodies together, over every mount. */
export const MAX_DISK = 256 * 1024 * 1024;

export type FileEncoding = 'utf8' | 'base64';

export type VfsListArgs = FsTypes['fs.list']['args'];
export type VfsListPage = FsTypes['fs.list']['result'];
export type VfsReadArgs = FsTypes['fs.read']['args'];
export type VfsReadResult = FsTypes['fs.read']['result'];
export type VfsWriteArgs = FsTypes['fs.write']['args'];
export type VfsMkdirArgs = FsTypes['fs.mkdir']['args'];
export type VfsRenameArgs = FsTypes['fs.rename']['args'];
export type VfsRemoveArgs = FsTypes['fs.remove']['args'];
/** What a change came to. After a conflict, `entry` is what the path holds now. */
export type VfsMutationResult = FsTypes['fs.write']['result'];

export interface VfsFileSnapshot {
  entry: VfsEntry;
  bytes: Buffer;
}

export interface VfsTree {
  directory: VfsEntry;
  /** `key` is the path below the directory. */
  files: { key: string; body: Buffer }[];
}
