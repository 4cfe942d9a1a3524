/*
 * Draws one tool call as a details element, with a short chip while closed and a title, badge and
 * body once open. The recorded row is the base: what the two hooks load is laid over it, first the
 * script run and then the file delivery, and the result decides state, tone and icon. The details
 * panel and the workspace pane get the recorded row, not the overlaid one.
 */
import { Check, ChevronRight, CircleAlert, PanelRightOpen, X } from 'lucide-react';
import { memo, useState } from 'react';
import type { ChatToolRow } from '../../src/shared/sdk/index.ts';
import { chatWorkspaceKey } from '../../src/shared/workspace-contracts.ts';
import { Badge, type BadgeTone, Button, classNames, Spinner } from '../kit/index.ts';
import { showWorkspace } from '../shell/layout-store.ts';
import { showInPane } from '../workspace/pane-stores.ts';
import type { FileChange } from './tools/file-changes.ts';
import { parseScriptsRunTool, parseSendFileTool } from './tools/parsers.ts';
import { FILE_DELIVERY_STATE_LABELS, fileDeliveryRow, scriptRunRow, toolRowState } from './tools/row-state.ts';
import { ToolDetailsPanel } from './tools/tool-details-panel.tsx';
import { ToolIcon } from './tools/tool-icon.tsx';
import { useFileRequest } from './tools/use-file-request.ts';
import { useScriptRun } from './tools/use-script-run.ts';

type ToolState = ChatToolRow['state'];

/**
 * Typed as a Record over ToolState, so a state added to the row type fails to compile until it has
 * a label and a tone here.
 */
const TOOL_STATES: Record<ToolState, { label: string; tone: BadgeTone }> = {
  done: { label: 'Done', tone: 'green' },
  running: { label: 'Running', tone: 'accent' },
  waiting: { label: 'Needs your OK', tone: 'amber' },
  failed: { label: 'Failed', tone: 'red' },
};

interface ToolRowProps {
  /** As it was recorded. */
  row: ChatToolRow;
  conversationId: string;
  fileChange: FileChange | undefined;
}

/** One tool call. What it started is followed from the first time that the user opens the row. */
export const ToolRow = memo(function ToolRow({ row, conversationId, fileChange }: ToolRowProps) {
  const [isOpen, setOpen] = useState(false);
  // Goes to true once and stays there, unlike isOpen. Closing the row therefore keeps the body
  // mounted and the hooks' flag set.
  const [wasOpened, setWasOpened] = useState(false);
  const delivery = parseSendFileTool(row, conversationId);
  // Both hooks run on every render, whatever tool the row is for, since React needs the same hooks
  // in the same order.
  const scriptLoad = useScriptRun(parseScriptsRunTool(row), wasOpened);
  const fileSendLoad = useFileRequest(delivery, wasOpened);
  const shown = fileDeliveryRow(scriptRunRow(toolRowState(row), scriptLoad.run), fileSendLoad.file);
  // Only the label may be replaced below. The tone stays that of the state, so a queued file keeps
  // its colour and changes its words.
  const { tone, label: usualLabel } = TOOL_STATES[shown.state];
  // A queued file waits for the phone, not for the user.
  const label = fileSendLoad.file?.state === 'queued' ? FILE_DELIVERY_STATE_LABELS.queued : usualLabel;
  const workspaceKey = chatWorkspaceKey(conversationId);
  // The fixed title for a delivery is used in the open row only; the closed chip shows the
  // summary.
  const title = delivery ? 'Send to your phone' : shown.summary;

  return (
    <details
      className={classNames('tool', shown.state === 'failed' && 'tool-failed')}
      onToggle={(event) => {
        // The toggle event comes after the element has changed, so this reads the new position,
        // not the one before the click.
        setOpen(event.currentTarget.open);
        if (event.currentTarget.open) setWasOpened(true);
      }}
    >
      <summary>
        <ToolIcon row={shown} />
        {isOpen ? (
          <>
            <b className="tool-text ellipsis" title={title}>
              {title}
            </b>
            <Badge tone={tone}>{label}</Badge>
          </>
        ) : (
          <ToolChip {...shown} label={label} />
        )}
        <ChevronRight className="turn" />
      </summary>
      {wasOpened && (
        <div className="tool-body">
          <ToolDetailsPanel
            row={row}
            fileChange={fileChange}
            scriptLoad={scriptLoad}
            fileSendLoad={fileSendLoad}
            workspaceKey={workspaceKey}
          />
          <footer>
            <Button
              variant="ghost"
              size="sm"
              icon={<PanelRightOpen />}
              onClick={() => {
                // The pane gets its content before the workspace is shown, and both calls must use
                // the same key to meet in one workspace.
                showInPane(workspaceKey, { view: 'tool', tool: row, fileChange });
                showWorkspace(workspaceKey);
              }}
            >
              Open in workspace
            </Button>
          </footer>
        </div>
      )}
    </details>
  );
});

interface ToolChipProps extends Pick<ChatToolRow, 'service' | 'summary' | 'state'> {
  /** What the mark stands for. */
  label: string;
}

export function ToolChip({ service, summary, state, label }: ToolChipProps) {
  const Mark = STATE_MARKS[state];
  return (
    <>
      <span className="tool-text ellipsis" title={summary}>
        <b>{service}</b> · {summary}
      </span>
      <Mark className={`state-${state}`} role="img" aria-label={label} />
    </>
  );
}

/**
 * Stands below ToolChip but is read only when a chip renders, by which time the module has loaded.
 */
const STATE_MARKS = { done: Check, running: Spinner, waiting: CircleAlert, failed: X } as const;
