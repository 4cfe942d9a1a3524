const ACTIVE = ['queued', 'running', 'finishing', 'cancelling'] as const;

export type ActiveRunState = (typeof ACTIVE)[number];

/** Whether a run of a script or an agent still goes on. */
export function isActiveRun(state: string): state is ActiveRunState {
  return (ACTIVE as readonly string[]).includes(state);
}
