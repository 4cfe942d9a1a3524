import { chatWorkspaceKey } from '../../../src/shared/workspace-contracts.ts';
import { usePseudoTabs } from '../../workspace/pane-stores.ts';
import { type WorkspaceTab, workspaceTabs } from '../../workspace/pane-tabs.ts';
import { useWorkspace } from '../../workspace/workspace-store.ts';

/** The tabs beside this chat that a message can name. A chat that has not started has none. */
export function useOfferedTabs(conversationId: string | undefined): WorkspaceTab[] {
  const key = conversationId === undefined ? null : chatWorkspaceKey(conversationId);
  const { snapshot } = useWorkspace();
  const { file, app } = usePseudoTabs(key);
  if (key === null || snapshot?.workspaceKey !== key) return [];
  const { resources } = snapshot;
  return workspaceTabs({ chat: true, file, app, resources, job: resources.find(({ kind }) => kind === 'job') ?? null });
}
