/*
 * Attaches files to the upload fields of a page one after another, tells the panel how each went,
 * and gathers a summary for the caller. For each target it settles the kind of file, then a path,
 * first from the profile and then from what the chat can lend. A target that fails is noted and
 * the loop goes on, while an abort ends the whole run.
 */
import { basename } from 'node:path';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { FieldTarget, UploadTarget } from '../form-adapters/form-adapter.ts';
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
const NOTHING_FOUND =
  'No empty field for a file was found. If the page still asks for one, tell the user that it has no file.';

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
  for (const target of targets) {
    signal.throwIfAborted();
    const { label, css, backendId } = target;
    // The engine's number decides where the target has one, and the selector counts only without
    // it.
    const isSame = (it: FieldTarget) => (backendId === undefined ? it.css === css : it.backendId === backendId);
    const known = index.targets().find((it) => it.action === 'upload' && isSame(it));
    // Reports need a stable id even for a field that the index does not know: number 42 gives
    // "upload:42", a bare selector "#cv" gives "upload:#cv".
    const id = known?.id ?? `upload:${backendId ?? css ?? label}`;
    const report = (row: object) => panel([{ op: 'fields', fields: [{ id, label, ...row }] }]);
    try {
      const isFound = css !== undefined || backendId !== undefined;
      const kind = isFound ? wantedFile(target) : null;
      const path = kind && (await fileFor(fill, kind, target));
      if (!kind || !path) {
        const reason = isFound ? 'no matching profile file' : 'no css selector';
        const skipReason = isFound ? 'no_profile_data' : 'unsupported_widget';
        const note = isFound ? 'No matching profile file' : 'No upload control found';
        report({ state: 'skipped', skipReason, note });
        summary.skipped.push({ field: label, reason });
        // Advice to attach a file helps only where the chat can lend one and the kind is known, so
        // a target without a control does not set it.
        if (fill.lendFile && kind) summary.advice = ASK_FOR_FILE;
        continue;
      }
      // The user may have taken their time to allow it, and the tab have gone on.
      if (!(await index.isCurrent())) throw new Error('another page is shown now');
      report({ state: 'active', note: 'file' });
      await (backendId === undefined ? bridge.uploadByCss(css!, [path]) : bridge.upload(backendId, [path]));
      // The panel gets the bare file name, "cv.pdf" for "/tmp/x/cv.pdf".
      report({ state: 'filled', value: basename(path), note: 'file' });
      summary.uploaded.push({ field: label, kind });
    } catch (error) {
      // An abort during the upload lands here too. It is thrown on, or it would be noted as a
      // failed field and the loop would continue.
      signal.throwIfAborted();
      log.warn(`upload_files: ${label}: ${errorMessage(error)}`);
      report({ state: 'error', value: '', note: 'The file could not be attached' });
      summary.skipped.push({ field: label, reason: errorMessage(error) });
    }
  }
  if (targets.length === 0) summary.advice = NOTHING_FOUND;
  return summary;
}

/** Its path: from the profile, or else from what the user attached to the chat. */
async function fileFor(
  { bridge, candidate, lendFile }: FillRun,
  kind: FileMatch['kind'],
  target: UploadTarget,
): Promise<string | undefined> {
  const match = matchHiddenFileInput(target, candidate.enriched());
  if (match) return match.value;
  const { css, backendId } = target;
  // The page is asked what the input takes only once the profile has no match. With a number the
  // node itself is the receiver, so no selector is passed.
  const accept = await (backendId === undefined
    ? bridge.evaluate(acceptedFilesNode, css)
    : bridge.callOnRef(backendId, acceptedFilesNode));
  return lendFile?.(kind, String(accept ?? ''));
}
