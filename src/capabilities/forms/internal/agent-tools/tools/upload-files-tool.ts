/*
 * Attaches the profile's files to the upload fields that the form's adapter finds, and returns the
 * summary of what was uploaded and skipped. When a file went in, the result waits until the page
 * shows no new sign of reading it, for 20 seconds at the longest, so that the fields filled next
 * are not written over.
 */
import { type ToolResult, toolText } from '../../../../../platform/tool-base/index.ts';
import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { poll } from '../../form-adapters/widgets/index.ts';
import type { FillRun } from '../fill-run.ts';
import { readingNotesNode } from '../profile-upload.page.js';
import { uploadProfileFiles } from '../profile-upload.ts';
import { NoParams, PageTool } from './page-tool.ts';

const READING_LIMIT_MS = 20_000;

export class UploadFilesTool extends PageTool<typeof NoParams> {
  readonly name = 'upload_files';
  readonly label = 'Upload profile files';
  readonly description =
    "Attach the user's resume and cover letter where the form asks for them, also those that came with a message in this chat. Use this for every resume, CV or cover letter, never fill_field, and do it before you fill other fields: some pages read the resume and then write over what is there. Returns the fields with the kind of their file, and those that were skipped.";
  readonly parameters = NoParams;

  protected async act(_params: unknown, fill: FillRun, signal: AbortSignal): Promise<ToolResult> {
    signal.throwIfAborted();
    const index = await fill.index();
    await index.ensure();
    const targets = await index.adapter.uploadTargets(fill.bridge);
    // Must come before the upload: whatever the page says by now is the baseline that `untilRead`
    // leaves out.
    const notes = await readingNotes(fill.bridge);
    const summary = await uploadProfileFiles(fill, index, targets, signal);
    if (summary.uploaded.length > 0) {
      index.noteUpload();
      await untilRead(fill.bridge, notes, signal);
    }
    return toolText(summary);
  }
}

/**
 * A page that reads the resume writes over the fields meanwhile. It may begin a moment after it got the file. What it said
 * before is no sign of that.
 */
async function untilRead(bridge: BrowserBridge, before: readonly string[], signal: AbortSignal): Promise<void> {
  const isReading = async () => (await readingNotes(bridge)).some((it) => !before.includes(it));
  // One quiet look is not enough, since the page may not have begun to read. After quiet, reading,
  // quiet, quiet it ends at the fourth look.
  await poll(isReading, (now, last) => !now && last === false, { signal, limitMs: READING_LIMIT_MS });
}

/**
 * A page that gives no value counts as one without notes.
 */
async function readingNotes(bridge: BrowserBridge): Promise<string[]> {
  return ((await bridge.evaluate(readingNotesNode)) ?? []) as string[];
}
