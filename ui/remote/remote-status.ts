import { createStore } from 'zustand/vanilla';
import type { RemoteAccessStatus } from '../../src/shared/platform-contracts/remote-access.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';

const log = UiLogger('remote-access');

interface RemoteStatus {
  /** The last one, also after the stream has ended. */
  status: RemoteAccessStatus | null;
  /** Why there is no stream: a code. */
  problem: string | null;
}

export const RemoteStatusStore = createStore<RemoteStatus>(() => ({ status: null, problem: null }));

let isRunning = false;

/** One watch for the whole window, for as long as its page. Every view that shows the status may call this. */
export function startRemoteStatus(): void {
  if (isRunning || typeof platform === 'undefined') return;
  isRunning = true;
  const onStatus = (status: RemoteAccessStatus) => RemoteStatusStore.setState({ status, problem: null });
  watchPlatform('remote.status', {}, onStatus, (problem) => {
    isRunning = false;
    RemoteStatusStore.setState({ problem });
    log.warn('remote access status unavailable');
  });
}

const REMOTE_ACTIONS = {
  signIn: (email: string) => callPlatform('remote.signIn', { email }),
  cancelSignIn: () => callPlatform('remote.cancelSignIn', {}),
  turnOn: () => callPlatform('remote.turnOn', {}),
  turnOff: () => callPlatform('remote.turnOff', {}),
  forget: () => callPlatform('remote.forget', {}),
  startPairing: () => callPlatform('remote.startPairing', {}),
  cancelPairing: () => callPlatform('remote.cancelPairing', {}),
  removePhone: (id: string) => callPlatform('remote.removePhone', { id }),
  retry: () => callPlatform('remote.retry', {}),
};

/** What came of it stands in the status. */
export async function runRemoteAction(step: (actions: typeof REMOTE_ACTIONS) => Promise<unknown>): Promise<void> {
  try {
    await step(REMOTE_ACTIONS);
  } catch {
    log.warn('remote access action failed');
  }
}
