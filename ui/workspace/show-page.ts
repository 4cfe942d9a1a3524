import type { WorkspaceResource } from '../../src/shared/platform-contracts/workspace.ts';
import { workspaceStore } from './workspace-store.ts';

/** Brings a page of the workspace to the front, and opens it again if its tab was closed. */
export async function showPage(
  { workspaceKey, id, url, live }: WorkspaceResource,
  contextResourceId: string | null = null,
): Promise<void> {
  if (live || !url) await workspaceStore.selectResource(workspaceKey, id);
  else await workspaceStore.openPage(workspaceKey, url, contextResourceId);
}
