export { deleteWorkspaceData } from './delete-workspace-data.ts';
