import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { clickTypeaheadOptionNode, readTypeaheadOptionsNode, readTypeaheadValueNode } from './typeahead.page.js';

export async function readTypeaheadOptions(bridge: BrowserBridge, backendId: number): Promise<string[]> {
  return ((await bridge.callOnRef(backendId, readTypeaheadOptionsNode)) as string[] | undefined) ?? [];
}

/** `index`: in the list of the function above. */
export async function clickTypeaheadOption(bridge: BrowserBridge, backendId: number, index: number): Promise<boolean> {
  return (await bridge.callOnRef(backendId, clickTypeaheadOptionNode, index)) === true;
}

export async function readTypeaheadValue(bridge: BrowserBridge, backendId: number): Promise<string> {
  return ((await bridge.callOnRef(backendId, readTypeaheadValueNode)) as string | undefined) ?? '';
}
