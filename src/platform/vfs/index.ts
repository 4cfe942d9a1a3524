export { mountForPath, mountPath, pathParts } from './internal/paths.ts';
export type { VfsTree } from './internal/types.ts';
export { VirtualFileSystem } from './internal/virtual-file-system.ts';
