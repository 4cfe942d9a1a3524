export { decodeFileContent } from './internal/file-content.ts';
export { mountForPath, mountPath, pathParts } from './internal/paths.ts';
export {
  type FileEncoding,
  MAX_DISK,
  MAX_FILE,
  type VfsFileSnapshot,
  type VfsListArgs,
  type VfsListPage,
  type VfsMkdirArgs,
  type VfsMutationResult,
  type VfsReadArgs,
  type VfsReadResult,
  type VfsRemoveArgs,
  type VfsRenameArgs,
  type VfsTree,
  type VfsWriteArgs,
} from './internal/types.ts';
export { VirtualFileSystem } from './internal/virtual-file-system.ts';
