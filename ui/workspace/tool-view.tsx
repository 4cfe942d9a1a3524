import type { ChatToolRow, MessageView } from '../../src/shared/sdk/index.ts';
import { parseWorkspaceKey } from '../../src/shared/workspace-contracts.ts';
import { useConversation } from '../chat/conversations.ts';
import { type FileChange, fileChangesFromTools } from '../chat/tools/file-changes.ts';
import { ToolDetailsPanel } from '../chat/tools/tool-details-panel.tsx';

interface ToolViewProps {
  workspaceKey: string;
  /** The call as it was when the user opened it. */
  opened: ChatToolRow;
  fileChange: FileChange | undefined;
  /** Told when a search result is open in the workspace. */
  onSourceOpen(): void;
}

/** A tool call of the chat, which may still run or wait for the user. */
export function ToolView({ workspaceKey, opened, fileChange, onSourceOpen }: ToolViewProps) {
  const { view } = useConversation(parseWorkspaceKey(workspaceKey).item);
  const now = callNow(opened, view?.messages ?? []) ?? { row: opened, fileChange };
  return (
    <div className="pane-body">
      <h2>{now.row.summary}</h2>
      <ToolDetailsPanel {...now} workspaceKey={workspaceKey} onSourceOpen={onSourceOpen} />
    </div>
  );
}

function callNow(opened: ChatToolRow, messages: MessageView[]) {
  // An ended call stays as it is, and another answer may have made the same one with another result.
  if (opened.state === 'done' || opened.state === 'failed') return null;
  const { id, details } = opened; // the id is unique only within its answer
  const calls = messages.flatMap((message) => message.tools.map((row) => ({ row, key: `${message.id}:${row.id}` })));
  const call = calls.findLast(
    ({ row }) => row.id === id && row.details?.name === details?.name && row.details?.input === details?.input,
  );
  return call && { row: call.row, fileChange: fileChangesFromTools(messages).get(call.key) };
}
