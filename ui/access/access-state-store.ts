import { createStore } from 'zustand/vanilla';
import type { AccessLevel, AccessState } from '../../src/shared/access-state.ts';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';

export const AccessStateStore = createStore<{
  /** Null until a screen has watched it; the last snapshot stays. */
  state: AccessState | null;
  /** Main has ended the stream. */
  hasEnded: boolean;
}>(() => ({ state: null, hasEnded: false }));

/** What the next edit builds on. Main refuses an edit of an older state. */
let highestPolicyVersion = 0;

/** Keeps the store current until the returned call. Several screens may do so at once. */
export function startAccessState(onState?: (state: AccessState) => void, onEnd?: () => void): () => void {
  const take = (state: AccessState) => {
    highestPolicyVersion = state.policyVersion; // also a lower one: all data may have been deleted
    AccessStateStore.setState({ state, hasEnded: false });
    onState?.(state);
  };
  const end = () => {
    AccessStateStore.setState({ hasEnded: true });
    onEnd?.();
  };
  return watchPlatform('access.state', {}, take, end);
}

export interface AccessEdit {
  appId: string;
  connectionId: string;
  actionId?: string;
  level: AccessLevel;
}

export async function setAccessLevel(edit: AccessEdit): Promise<void> {
  raise((await callPlatform('access.setLevel', asRequest(edit))).policyVersion);
}

/** Of a connector that has no connection yet. */
export interface ConnectorOff {
  appId: string;
  connectorId: string;
}

export async function turnOffConnector(edit: ConnectorOff): Promise<void> {
  raise((await callPlatform('access.turnOff', asRequest(edit))).policyVersion);
}

/** `expectedVersion` is that of the snapshot that the user saw. */
export async function setDefaultConnection(connectionId: string, expectedVersion: number): Promise<void> {
  raise((await callPlatform('access.setDefault', { connectionId, expectedVersion })).policyVersion);
}

function asRequest<Edit>(edit: Edit) {
  return { ...edit, expectedVersion: highestPolicyVersion, requestKey: crypto.randomUUID() };
}

function raise(policyVersion: number): void {
  highestPolicyVersion = Math.max(highestPolicyVersion, policyVersion);
}
