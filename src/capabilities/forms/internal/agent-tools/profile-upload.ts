import { basename } from 'node:path';
import { errorMessage } from '../../../../shared/error-message.ts';
import type { UploadTarget } from '../form-adapters/form-adapter.ts';
import { createPrivateLogger } from '../private-log.ts';
import type { FieldIndex } from './field-index.ts';
import { type FileMatch, matchHiddenFileInput } from './file-match.ts';
import type { FillRun } from './fill-run.ts';

interface UploadSummary {
  uploaded: { field: string; kind: FileMatch['kind'] }[];
  skipped: { field: string; reason: string }[];
}

const log = createPrivateLogger('fill-tools');

/** Gives each file input the file that belongs there. The summary names no path: it holds the user's name. */
export async function uploadProfileFiles(
  { bridge, candidate, panel }: FillRun,
  index: FieldIndex,
  targets: readonly UploadTarget[],
  signal: AbortSignal,
): Promise<UploadSummary> {
  const summary: UploadSummary = { uploaded: [], skipped: [] };
  for (const { label, css } of targets) {
    signal.throwIfAborted();
    const known = index.targets().find((it) => it.action === 'upload' && it.css === css);
    const id = known?.id ?? `upload:${css ?? label}`;
    const report = (row: object) => panel([{ op: 'fields', fields: [{ id, label, ...row }] }]);
    const match = css ? matchHiddenFileInput({ label, css }, candidate.enriched()) : null;
    if (!css || !match) {
      const reason = css ? 'no matching profile file' : 'no css selector';
      const skipReason = css ? 'no_profile_data' : 'unsupported_widget';
      report({ state: 'skipped', skipReason, note: css ? 'No matching profile file' : 'No upload control found' });
      summary.skipped.push({ field: label, reason });
      continue;
    }
    const { kind, value } = match;
    report({ state: 'active', note: 'file' });
    try {
      await bridge.uploadByCss(css, [value]);
      report({ state: 'filled', value: basename(value), note: 'file' });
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
