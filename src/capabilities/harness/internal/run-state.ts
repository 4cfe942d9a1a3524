import type { RunSnapshot } from '../../../shared/sdk/index.ts';

/** The state of an agent run, of an app run, and of the session whose newest run it is. */
export type RunState = RunSnapshot['state'];
export type EndState = Exclude<RunState, 'queued' | 'running'>;

export function active(state: RunState): state is 'queued' | 'running' {
  return state === 'queued' || state === 'running';
}
