import { createLogger } from '../../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../../shared/error-message.ts';
import type { BrowserBridge } from '../../browser-bridge.port.ts';
import type { UploadTarget } from '../form-adapter.ts';
import { findEmptyFileInputsNode, readFileNameNode } from './file-inputs.page.js';

const log = createLogger('scan');

/** The page's inputs that hold no file yet, be they shown or behind a button. */
export async function probeHiddenFileInputs(bridge: BrowserBridge): Promise<UploadTarget[]> {
  try {
    const inputs = ((await bridge.evaluate(findEmptyFileInputsNode)) ?? []) as { label: string; css: string }[];
    log.debug(`probeHiddenFileInputs: found ${inputs.length} hidden file input(s)`);
    return inputs.map((input) => ({ refId: '', ...input }));
  } catch (error) {
    log.warn('probeHiddenFileInputs failed:', errorMessage(error));
    return [];
  }
}

export async function readFileName(bridge: BrowserBridge, css: string): Promise<string> {
  return ((await bridge.evaluate(readFileNameNode, css)) as string | undefined) ?? '';
}
