/*
 * Chooses the body of one tool call: a card if the call is recognised, with the raw record folded
 * away below it, or the record alone. The parsers decide, since each gives null for a row that is
 * not its own. Deliveries and script runs also need live values, so they pass through small
 * components that use the caller's load or else their own hook.
 */
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import type { FileSendView } from '../../../src/shared/chat/file-send.ts';
import type { ChatToolRow } from '../../../src/shared/sdk/index.ts';
import { isChatWorkspace, parseWorkspaceKey } from '../../../src/shared/workspace-contracts.ts';
import { FileChangeCard } from './file-change-card.tsx';
import type { FileChange } from './file-changes.ts';
import { FileReadCard } from './file-read-card.tsx';
import {
  parseFileReadTool,
  parsePlanTool,
  parseProfileGetTool,
  parseScriptsRunTool,
  parseSendFileTool,
  parseWebSearchTool,
  type ScriptRunTarget,
} from './parsers.ts';
import { PlanCard } from './plan-card.tsx';
import { ProfileReadCard } from './profile-read-card.tsx';
import { ScriptRunCard } from './script-run-card.tsx';
import { SendToPhoneCard } from './send-to-phone-card.tsx';
import { ToolRecord } from './tool-record.tsx';
import { type FileRequestLoad, useFileRequest } from './use-file-request.ts';
import { type ScriptRunLoad, useScriptRun } from './use-script-run.ts';
import { WebSearchCard } from './web-search-card.tsx';

export interface ToolDetailsPanelProps {
  /** As it was recorded. */
  row: ChatToolRow;
  fileChange?: FileChange | undefined;
  /** The live values that the caller follows already. Without them the panel follows them itself. */
  scriptLoad?: ScriptRunLoad;
  fileSendLoad?: FileRequestLoad;
  /**
   * Tells which conversation the panel is in, which a delivery must match, and is passed on to the
   * search card.
   */
  workspaceKey: string;
  /** Told when a search result is open in the workspace. */
  onSourceOpen?(): void;
}

/** The body of a tool call: the card of a call that is recognised, above what was sent and what came back. */
export function ToolDetailsPanel(props: ToolDetailsPanelProps) {
  const { row, fileChange } = props;
  const { details } = row;
  // Without details there is neither a name to recognise nor a text to show, so nothing else is
  // rendered.
  if (!details) return <p className="muted">Details were not recorded for this call.</p>;
  // Called as a plain function, not as an element, so that the result can be tested: an element
  // would be truthy even if it rendered nothing.
  const card = cardOf(props);
  const record = <ToolRecord row={row} details={details} />;
  return (
    <>
      {card}
      {details.name === 'fs_write' && row.state === 'done' && !fileChange && (
        <p className="muted">Complete before and after text was not recorded. Undo is not available for this call.</p>
      )}
      {card ? (
        <details className="thinking">
          <summary>
            <ChevronRight className="turn" />
            Tool details
          </summary>
          {record}
        </details>
      ) : (
        record
      )}
      {row.state === 'waiting' && <p>This tool needs your answer. Use the request in the conversation.</p>}
    </>
  );
}

/** A call is of one tool, so it has one card at most. */
function cardOf({
  row,
  fileChange,
  scriptLoad,
  fileSendLoad,
  workspaceKey,
  onSourceOpen,
}: ToolDetailsPanelProps): ReactNode {
  // Comes first because it is given by the caller and not read from the row. The parsers after it
  // each ask for a different tool name, so their order does not change the result.
  if (fileChange) return <FileChangeCard change={fileChange} />;
  // The conversation is read from the key only in a chat workspace. A delivery recorded for
  // another conversation gets no card, just its record.
  const sent = parseSendFileTool(row, isChatWorkspace(workspaceKey) ? parseWorkspaceKey(workspaceKey).item : '');
  // The key gives each request a fresh component, so state held for one file does not carry over
  // to the next.
  if (sent) return <Delivery key={sent.id} recorded={sent} load={fileSendLoad} />;
  const read = parseFileReadTool(row);
  if (read) return <FileReadCard read={read} />;
  const profile = parseProfileGetTool(row);
  // The parsed value wraps the profile, so a read that returned a null profile still gets its
  // card.
  if (profile) return <ProfileReadCard {...profile} />;
  const plan = parsePlanTool(row);
  if (plan) return <PlanCard plan={plan} />;
  const target = parseScriptsRunTool(row);
  if (target) {
    // A run is told apart by app and run id together, so another run starts with fresh state.
    return (
      <Script key={`${target.appId}:${target.runId}`} target={target} load={scriptLoad} input={row.details?.input} />
    );
  }
  const search = parseWebSearchTool(row);
  // For an unrecognised call this is null, which makes the panel show the record unfolded.
  return search && <WebSearchCard search={search} workspaceKey={workspaceKey} onOpen={onSourceOpen} />;
}

function Delivery({ recorded, load }: { recorded: FileSendView; load: FileRequestLoad | undefined }) {
  // A hook must run on every render, so it is called even when the caller's load is used; its
  // second argument is true only without one. This is also why it sits in a component and not in
  // cardOf, which returns early.
  const own = useFileRequest(recorded, !load);
  return <SendToPhoneCard recorded={recorded} load={load ?? own} />;
}

function Script({
  target,
  load,
  input,
}: {
  target: ScriptRunTarget;
  load: ScriptRunLoad | undefined;
  input: string | undefined;
}) {
  // As with a delivery, the hook is called either way and its value is used only when no load was
  // passed.
  const own = useScriptRun(target, !load);
  return <ScriptRunCard target={target} load={load ?? own} input={input} />;
}
