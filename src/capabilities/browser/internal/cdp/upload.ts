/*
 * Puts local files into a file input of the page. The given element is tried first; if it turns
 * out to be no file input, a function run in the page looks for one nearby and answers with the
 * element or with a CSS selector for it. Each of these ways ends in setFiles, which checks that
 * the files can be read before the browser gets them.
 */
import { access, constants } from 'node:fs/promises';
import { createLogger } from '../../../../platform/logging/index.ts';
import type { ActivePage } from './active-page.ts';
import { FIND_FILE_INPUT_CSS_FN } from './page-functions.page.js';
import { NoFileInputError } from './transport.ts';

const log = createLogger('browser');

/** Gives the files to the input that the element is or, for a button beside one, to the nearest. */
export async function upload(page: ActivePage, backendId: number, paths: readonly string[]): Promise<void> {
  log.debug(`upload: ref=${backendId}, ${paths.length} file(s)`);
  // Resolved before the first try, since the search further down runs on this object.
  const { objectId } = await page.resolveConnected(backendId);
  try {
    await setFiles(page, paths, { backendNodeId: backendId });
    log.debug(`upload: ref=${backendId} succeeded via direct file input`);
    return;
  } catch (error) {
    // Any other failure is final, such as a file that cannot be read: another input would not help
    // there.
    if (!(error instanceof NoFileInputError)) {
      log.error(`upload: ref=${backendId} direct setFileInputFiles failed:`, (error as Error).message);
      throw error;
    }
  }
  log.debug(`upload: ref=${backendId} not a file input, walking DOM for nearest <input type=file>`);
  const command = { objectId, functionDeclaration: FIND_FILE_INPUT_CSS_FN };
  const { result } = await page.active('Runtime.callFunctionOn', command);
  // An element comes back as an objectId and a selector as a plain value. A result with neither
  // means that the search found nothing.
  if (result.objectId) {
    await setFiles(page, paths, { objectId: result.objectId });
  } else if (result.value) {
    log.debug(`upload: ref=${backendId} routing to nearest file input via CSS`);
    await uploadByCss(page, result.value, paths);
  } else {
    const problem = `no <input type="file"> found within 5 ancestor levels; can't upload`;
    log.error(`upload: ref=${backendId} ${problem}`);
    throw new Error(`upload(ref=${backendId}): ${problem}`);
  }
}

export async function uploadByCss(page: ActivePage, css: string, paths: readonly string[]): Promise<void> {
  const { backendNodeId } = await page.querySelectorObjectId(css);
  await setFiles(page, paths, { backendNodeId });
}

async function setFiles(
  page: ActivePage,
  files: readonly string[],
  input: { backendNodeId: number } | { objectId: string },
): Promise<void> {
  // All files are checked before the command is sent, so with one bad path among three the input
  // gets none of them.
  for (const file of files) {
    // The engine would hand over an empty file of this name.
    await access(file, constants.R_OK).catch(() => {
      throw new Error('the file is missing or cannot be read');
    });
  }
  await page.active('DOM.setFileInputFiles', { files: [...files], ...input });
}
