import { basename } from 'node:path';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { UploadTarget } from '../form-adapters/form-adapter.ts';
import { createPrivateLogger } from '../private-log.ts';
import type { FieldIndex } from './field-index.ts';
import { type FileMatch, matchHiddenFileInput, wantedFile } from './file-match.ts';
import type { FillRun } from './fill-run.ts';
import { acceptedFilesNode } from './profile-upload.page.js';

interface UploadSummary {
  uploaded: { field: string; kind: FileMatch['kind'] }[];
  skipped: { field: string; reason: string }[];
  advice?: string;
}

const ASK_FOR_FILE = 'Ask the user to attach the missing file to a message in this chat, then call this again.';

const log = createPrivateLogger('fill-tools');

/** Gives each file input the file that belongs there. The summary names no path: it holds the user's name. */
export async function uploadProfileFiles(
  fill: FillRun,
  index: FieldIndex,
  targets: readonly UploadTarget[],
  signal: AbortSignal,
): Promise<UploadSummary> {
  const { bridge, panel } = fill;
  const summary: UploadSummary = { uploaded: [], skipped: [] };
  for (const { label, css } of targets) {
    signal.throwIfAborted();
    const known = index.targets().find((it) => it.action === 'upload' && it.css === css);
    const id = known?.id ?? `upload:${css ?? label}`;
    const report = (row: object) => panel([{ op: 'fields', fields: [{ id, label, ...row }] }]);
    try {
      const kind = css ? wantedFile({ label, css }) : null;
      const path = css && kind && (await fileFor(fill, kind, { label, css }));
      if (!css || !kind || !path) {
        const reason = css ? 'no matching profile file' : 'no css selector';
        const skipReason = css ? 'no_profile_data' : 'unsupported_widget';
        report({ state: 'skipped', skipReason, note: css ? 'No matching profile file' : 'No upload control found' });
        summary.skipped.push({ field: label, reason });
        if (fill.lendFile && kind) summary.advice = ASK_FOR_FILE;
        continue;
      }
      // The user may have taken their time to allow it, and the tab have gone on.
      if (!(await index.isCurrent())) throw new Error('another page is shown now');
      report({ state: 'active', note: 'file' });
      await bridge.uploadByCss(css, [path]);
      report({ state: 'filled', value: basename(path), note: 'file' });
      summary.uploaded.push({ field: label, kind });
    } catch (error) {
      signal.throwIfAborted();
      log.warn(`upload_files: ${label}: ${errorMessage(error)}`);
      report({ state: 'error', value: '', note: 'The file could not be attached' });
      summary.skipped.push({ field: label, reason: errorMessage(error) });
    }
  }
  return summary;
}

/** Its path: from the profile, or else from what the user attached to the chat. */
async function fileFor(
  { bridge, candidate, lendFile }: FillRun,
  kind: FileMatch['kind'],
  input: { label: string; css: string },
): Promise<string | undefined> {
  const match = matchHiddenFileInput(input, candidate.enriched());
  if (match) return match.value;
  return lendFile?.(kind, String((await bridge.evaluate(acceptedFilesNode, input.css)) ?? ''));
}
