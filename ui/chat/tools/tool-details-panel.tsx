import type { ChatToolRow } from '../../../src/shared/sdk/index.ts';
import type { FileChange } from './file-changes.ts';
import type { FileRequestLoad } from './use-file-request.ts';
import type { ScriptRunLoad } from './use-script-run.ts';

export interface ToolDetailsPanelProps {
  /** As it was recorded. */
  row: ChatToolRow;
  fileChange?: FileChange | undefined;
  /** The live values that the caller follows already. Without them the panel follows them itself. */
  scriptLoad?: ScriptRunLoad;
  fileSendLoad?: FileRequestLoad;
  workspaceKey: string;
  /** Told when a search result is open in the workspace. */
  onSourceOpen?(): void;
}

/** The body of a tool call: the card of a call that is recognised, above what was sent and what came back. */
export function ToolDetailsPanel({ row }: ToolDetailsPanelProps) {
  if (!row.details) return <p className="muted">Details were not recorded for this call.</p>;
  return (
    <dl className="facts">
      <dt>Tool</dt>
      <dd>{row.service}</dd>
    </dl>
  );
}
