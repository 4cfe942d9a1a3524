export { deleteWorkspaceData } from './delete-workspace-data.ts';
export { install } from './internal/install.ts';
export { MemoryTabs } from './internal/memory-tabs.ts';
export type { WorkspaceService } from './internal/service.ts';
