import { setTimeout as sleep } from 'node:timers/promises';
import type { BrowserBridge, CheckStatus } from '../../browser-bridge.port.ts';
import { readCheckedNode } from './checkable.page.js';

const TAKE_MS = 1_000;
const POLL_MS = 50;

/** A click turns most controls off again, so one that is as wanted stays alone. */
export async function pickOption(bridge: BrowserBridge, backendId: number, checked = true): Promise<CheckStatus> {
  if ((await bridge.callOnRef(backendId, readCheckedNode)) === checked) return 'noop';
  const status = await bridge.checkByBackendId(backendId, checked);
  if (status === 'failed') return status;
  for (const deadline = Date.now() + TAKE_MS; ; await sleep(POLL_MS)) {
    const state = await bridge.callOnRef(backendId, readCheckedNode);
    if (typeof state !== 'boolean' || state === checked) return status;
    if (Date.now() > deadline) return 'failed';
  }
}

export async function readChecked(bridge: BrowserBridge, backendId: number): Promise<boolean> {
  return (await bridge.callOnRef(backendId, readCheckedNode)) === true;
}
