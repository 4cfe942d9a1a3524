/*
 * Renders the bar above a conversation: its title, the number of hidden details, and the buttons
 * for the chat list, the workspace and the maximised view. Layout state lives in the shell's
 * stores, so the buttons change it there and the bar renders again from what the stores say.
 */
import { Maximize2, Minimize2, PanelLeft, PanelRightOpen } from 'lucide-react';
import type { Ref } from 'react';
import { useStore } from 'zustand';
import { chatWorkspaceKey } from '../../src/shared/workspace-contracts.ts';
import { Badge, IconButton } from '../kit/index.ts';
import { ShellLayoutStore, setChatFocus, showWorkspace, usePane } from '../shell/layout-store.ts';
import { counted } from './counted.ts';
import { countHiddenDetails } from './hidden-details.ts';

interface ConversationHeadProps {
  title: string;
  /** Null for a chat that has not been sent yet. */
  conversationId: string | null;
  hiddenTexts: string[];
  /** Null while the list is shown. */
  onShowList: (() => void) | null;
  showButton: Ref<HTMLButtonElement>;
}

export function ConversationHead(props: ConversationHeadProps) {
  const { title, conversationId, hiddenTexts, onShowList, showButton } = props;
  const isMaximised = useStore(ShellLayoutStore, ({ chatFocus }) => chatFocus === 'conversation');
  // Stays null for an unsent chat, which also keeps the workspace button away, as there is no key
  // to open.
  const workspaceKey = conversationId && chatWorkspaceKey(conversationId);
  const pane = usePane(workspaceKey);
  // Counts different placeholders, not mentions: the same one in two messages adds 1. At 0 the
  // badge is left out.
  const hidden = countHiddenDetails(hiddenTexts);

  return (
    <header className="conversation-head">
      {onShowList && <IconButton ref={showButton} label="Show chat list" icon={<PanelLeft />} onClick={onShowList} />}
      {title && (
        <h1 className="ellipsis" title={title}>
          {title}
        </h1>
      )}
      {hidden > 0 && <Badge className="hidden-count">{counted(hidden, 'detail')} hidden</Badge>}
      <span className="space" />
      {workspaceKey && pane.collapsed && !isMaximised && (
        <IconButton label="Open workspace" icon={<PanelRightOpen />} onClick={() => showWorkspace(workspaceKey)} />
      )}
      <IconButton
        label={isMaximised ? 'Restore conversation' : 'Maximize conversation'}
        icon={isMaximised ? <Minimize2 /> : <Maximize2 />}
        onClick={() => setChatFocus(isMaximised ? 'none' : 'conversation')}
      />
    </header>
  );
}
