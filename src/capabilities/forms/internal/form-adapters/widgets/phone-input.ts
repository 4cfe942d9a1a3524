import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { blurNode, closeCountryListsNode, readPhoneDigitsNode } from './phone-input.page.js';

/** The widget writes numbers in its own way, so only their digits compare. */
export async function readPhoneDigits(bridge: BrowserBridge, backendId: number): Promise<string> {
  return ((await bridge.callOnRef(backendId, readPhoneDigitsNode)) as string | undefined) ?? '';
}

export async function closeCountryDropdown(bridge: BrowserBridge, backendId: number): Promise<void> {
  await bridge.callOnRef(backendId, closeCountryListsNode);
}

/** Those of all phone fields. */
export async function closeOpenOverlays(bridge: BrowserBridge): Promise<void> {
  await bridge.evaluate(closeCountryListsNode);
}

export async function blurControl(bridge: BrowserBridge, backendId: number): Promise<void> {
  await bridge.callOnRef(backendId, blurNode);
}
