import type { LiveView } from '../../capabilities/browser/index.ts';
import type { ChatService } from '../../platform/chat/index.ts';
import type { RemoteAccessSlot } from '../../platform/ingress/remote/index.ts';
import type { WorkspaceEvent } from '../../shared/platform-contracts/workspace.ts';
import { chatWorkspaceKey } from '../../shared/workspace-contracts.ts';
import { TurnCredentialCache } from './turn-credentials.ts';

interface WiringDeps {
  liveView: LiveView;
  listenToWorkspaces(listener: (event: WorkspaceEvent) => void): () => void;
  chat: Pick<ChatService, 'onBeforeSend'>;
  remoteAccess: Pick<RemoteAccessSlot, 'ready' | 'isPaired' | 'onChange' | 'turnCredentials'>;
  /** Of a free server that tells a computer its own address. */
  stunUrl: string | null;
}

/** Has the videos follow the chats' pages, and end with the right to see them. */
export function wireLiveView({
  liveView,
  listenToWorkspaces,
  chat,
  remoteAccess,
  stunUrl,
}: WiringDeps): TurnCredentialCache {
  const turn = new TurnCredentialCache(() => remoteAccess.turnCredentials(), stunUrl);
  remoteAccess.onChange(() => {
    if (remoteAccess.ready()) {
      liveView.endUnless(({ fingerprint }) => remoteAccess.isPaired(fingerprint));
      return;
    }
    turn.clear();
    liveView.close();
  });
  listenToWorkspaces(({ workspaceKey, change }) => {
    if (change.type === 'deleted') liveView.endOwner(workspaceKey, 'tab-closed');
    else liveView.refresh(workspaceKey);
  });
  // Its run needs the page.
  chat.onBeforeSend((conversationId) => liveView.releaseOwner(chatWorkspaceKey(conversationId)));
  return turn;
}
