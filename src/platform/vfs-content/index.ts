export { seedVfsContent, VFS_CONTENT } from './internal/seed.ts';
