import type { ReactNode } from 'react';
import type { WorkspaceSnapshot } from '../../src/shared/platform-contracts/workspace.ts';

export interface WorkspacePaneProps {
  workspaceKey: string;
  snapshot: WorkspaceSnapshot;
  /** More controls for the bar of a web page. */
  actions?: ReactNode;
  /** Whether the pane is maximized. */
  focus?: boolean;
  onFocus?: () => void;
  onCollapse?: () => void;
  /** Whether the pane is on screen. */
  visible?: boolean;
}

/** What the agent and the user work on beside the chat, each thing in a tab. */
export function WorkspacePane(_props: WorkspacePaneProps) {
  return <section className="pane" aria-label="Workspace" />;
}
