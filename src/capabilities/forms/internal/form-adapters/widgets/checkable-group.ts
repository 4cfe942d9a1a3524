import type { BrowserBridge, CheckStatus } from '../../browser-bridge.port.ts';
import { holdFormNode, readCheckedNode, readLooksNode, releaseFormNode } from './checkable.page.js';
import { poll } from './select-common.ts';

const TAKE_MS = 1_000;

/** A click turns most controls off again, so one that is as wanted stays alone. */
export async function pickOption(
  bridge: BrowserBridge,
  backendId: number,
  checked: boolean,
  signal?: AbortSignal,
): Promise<CheckStatus> {
  const read = () => checkedState(bridge, backendId);
  const state = await read();
  if (state === checked) return 'noop';
  if (state === null && !checked) return 'failed';
  const isTaken = (it: boolean | null) => it === checked;
  return withoutSending(bridge, backendId, async () => {
    if (state === null) return pickByLook(bridge, backendId, signal);
    const status = await bridge.checkByBackendId(backendId, checked);
    return isTaken(await poll(read, isTaken, { signal, limitMs: TAKE_MS })) ? status : 'failed';
  });
}

export async function readChecked(bridge: BrowserBridge, backendId: number): Promise<boolean> {
  return (await checkedState(bridge, backendId)) === true;
}

/** Null where the control does not tell. */
export async function checkedState(bridge: BrowserBridge, backendId: number): Promise<boolean | null> {
  return ((await bridge.callOnRef(backendId, readCheckedNode)) as boolean | null | undefined) ?? null;
}

/** A button such as "Accept" can be one that sends its form, which is no answer and needs the user's yes. */
async function withoutSending(
  bridge: BrowserBridge,
  backendId: number,
  pick: () => Promise<CheckStatus>,
): Promise<CheckStatus> {
  let isSender: unknown;
  await bridge.callOnRef(backendId, holdFormNode);
  const status = await pick().finally(async () => {
    isSender = await bridge.callOnRef(backendId, releaseFormNode);
  });
  return isSender ? 'failed' : status;
}

interface Looks {
  own: string;
  others: string[];
}

/**
 * A plain button says nothing of its state, but people see it: once it is chosen, it is the one that looks different. All
 * look alike where the click has taken the answer back.
 */
async function pickByLook(bridge: BrowserBridge, backendId: number, signal?: AbortSignal): Promise<CheckStatus> {
  const read = async () => (await bridge.callOnRef(backendId, readLooksNode)) as Looks;
  const press = async () => {
    const status = await bridge.checkByBackendId(backendId, true);
    const isAtRest = (now: Looks, last: Looks | undefined) => JSON.stringify(now) === JSON.stringify(last);
    return { status, looks: await poll(read, isAtRest, { signal, limitMs: TAKE_MS }) };
  };
  const before = await read();
  const first = await press();
  if (isAlone(first.looks)) return first.status;
  if (!isAlone(before)) return 'failed'; // the page shows nothing for a click
  const again = await press();
  return isAlone(again.looks) ? again.status : 'failed';
}

function isAlone({ own, others }: Looks): boolean {
  return !others.includes(own);
}
