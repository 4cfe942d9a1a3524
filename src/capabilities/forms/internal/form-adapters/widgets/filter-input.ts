import type { BrowserBridge } from '../../browser-bridge.port.ts';
import { SELECT_ALL } from './select-common.ts';

/** In an empty filter, Backspace would delete the answer that was chosen before. The control has the focus. */
export async function clearFilterIfPresent(
  bridge: BrowserBridge,
  backendId: number,
  signal?: AbortSignal,
): Promise<void> {
  signal?.throwIfAborted();
  if (!(await bridge.callOnRef(backendId, readFilterValueNode))) return;
  await bridge.keyboardPress(SELECT_ALL);
  await bridge.keyboardPress('Backspace');
}

/** What is typed in the control. It runs in the page. */
export function readFilterValueNode(this: { value?: string }): string {
  return this.value || '';
}
