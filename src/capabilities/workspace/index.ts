export { deleteWorkspaceData } from './delete-workspace-data.ts';
export { install } from './internal/install.ts';
export type { WorkspaceService } from './internal/service.ts';
export type { TabPort } from './internal/tab-port.ts';
