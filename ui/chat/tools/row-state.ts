/*
 * Derives the row that is shown from the recorded one and, for script runs and file deliveries,
 * from the live value followed beside it. Each function returns the given row itself when there is
 * nothing to change, and otherwise a copy with a new state and summary, so the recorded row is
 * never altered.
 */
import { isActiveRun } from '../../../src/shared/active-run.ts';
import type { FileSendView } from '../../../src/shared/chat/file-send.ts';
import type { ChatToolRow, ScriptRunView } from '../../../src/shared/sdk/index.ts';
import { parseWebSearchTool } from './parsers.ts';

export const SCRIPT_RUN_CARD_LABELS: Record<ScriptRunView['state'], string> = {
  queued: 'Starting',
  running: 'Running',
  finishing: 'Finishing',
  cancelling: 'Stopping',
  completed: 'Complete',
  cancelled: 'Stopped',
  failed: 'Failed',
  interrupted: 'Interrupted',
};

export const FILE_DELIVERY_STATE_LABELS: Record<FileSendView['state'], string> = {
  failed: 'Failed',
  queued: 'Queued',
  received: 'Received',
};

/** The row as it is shown: a search whose page could not be read has failed, though the call itself ended well. */
export function toolRowState(row: ChatToolRow): ChatToolRow {
  // Rows of other tools parse to null and pass through unchanged.
  const state = parseWebSearchTool(row)?.state;
  const isUnread = state === 'source_changed' || state === 'login_required';
  return isUnread ? { ...row, state: 'failed', summary: 'Could not read search results' } : row;
}

export function scriptRunRow(row: ChatToolRow, run: ScriptRunView | null): ChatToolRow {
  if (!run) return row;
  // A cancelled run is not a failure: it is neither active nor failed, so its row ends as 'done'
  // with the label 'Stopped'.
  const hasFailed = run.state === 'failed' || run.state === 'interrupted';
  return {
    ...row,
    state: isActiveRun(run.state) ? 'running' : hasFailed ? 'failed' : 'done',
    summary: `${SCRIPT_RUN_CARD_LABELS[run.state]} · ${run.script}`,
  };
}

export function fileDeliveryRow(row: ChatToolRow, file: FileSendView | null): ChatToolRow {
  if (!file) return row;
  // A queued file is shown as 'waiting', since the phone has yet to receive it.
  const states = { failed: 'failed', queued: 'waiting', received: 'done' } as const;
  return {
    ...row,
    state: states[file.state],
    summary: `${FILE_DELIVERY_STATE_LABELS[file.state]} · File delivery`,
  };
}
