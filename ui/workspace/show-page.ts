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

/** Brings the page of this address to the front. Settles once it has loaded, though it is shown at once. */
export async function showAddress(key: string, url: string, contextResourceId: string | null = null): Promise<void> {
  const { snapshot } = workspaceStore.getSnapshot();
  const id = await workspaceStore.openPage(key, url, contextResourceId);
  // One that was open already stays in the background. A new one has selected itself, and the user may have gone on since.
  const wasOpen = snapshot?.workspaceKey === key && snapshot.resources.some((it) => it.id === id && it.live);
  if (wasOpen) await workspaceStore.selectResource(key, id);
}
