import { createLogger } from '../../../../../platform/logging/index.ts';
import { errorMessage } from '../../../../../shared/error-message.ts';
import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { attributeSelector } from '../css-text.ts';
import type { UploadTarget } from '../form-adapter.ts';
import { findEmptyFileInputsNode, readFileNameNode } from './file-inputs.page.js';

interface FileInput {
  id: string;
  name: string;
  ariaLabel: string;
  label: string;
}

const log = createLogger('scan');

/** The page's inputs that hold no file yet, be they shown or behind a button. */
export async function probeHiddenFileInputs(bridge: BrowserBridge): Promise<UploadTarget[]> {
  try {
    const inputs = ((await bridge.evaluate(findEmptyFileInputsNode)) ?? []) as FileInput[];
    log.debug(`probeHiddenFileInputs: found ${inputs.length} hidden file input(s)`);
    return inputs.map((input) => {
      const css = buildFileInputSelector(input);
      return { refId: '', label: input.label || input.name || input.id || 'file', ...(css && { css }) };
    });
  } catch (error) {
    log.warn('probeHiddenFileInputs failed:', errorMessage(error));
    return [];
  }
}

export async function readFileName(bridge: BrowserBridge, css: string): Promise<string> {
  return ((await bridge.evaluate(readFileNameNode, css)) as string | undefined) ?? '';
}

function buildFileInputSelector({ id, name, ariaLabel }: Omit<FileInput, 'label'>): string | undefined {
  if (/^[a-z_][\w-]*$/i.test(id)) return `#${id}`;
  if (id) return `input${attributeSelector('id', id)}`;
  if (name) return `input${attributeSelector('name', name)}`;
  return ariaLabel ? `input${attributeSelector('aria-label', ariaLabel)}` : undefined;
}
