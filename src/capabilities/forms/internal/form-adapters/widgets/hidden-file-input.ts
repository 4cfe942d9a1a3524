import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { readFileNameNode } from './file-inputs.page.js';

/** By its selector: sites give such an input a new name with each file. */
export function attach(bridge: BrowserBridge, css: string, paths: readonly string[]): Promise<void> {
  return bridge.uploadByCss(css, paths);
}

export async function readFileName(bridge: BrowserBridge, css: string): Promise<string> {
  return ((await bridge.evaluate(readFileNameNode, css)) as string | undefined) ?? '';
}
