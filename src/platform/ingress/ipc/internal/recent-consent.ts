import type { AccessPrompt, Confirm } from './admission.ts';

const COVERED_MS = 10_000;

/**
 * One Allow covers the further calls of the same app, action and connection that follow closely,
 * such as the pieces of one file. Any change of access ends it. Only for calls of the program's own window.
 */
export function withRecentConsent(
  confirm: Confirm,
  onAccessChange: (listener: () => void) => unknown,
  now: () => number = Date.now,
): Confirm {
  const lastCovered = new Map<string, number>();
  const asking = new Map<string, Promise<boolean>>();
  onAccessChange(() => {
    lastCovered.clear();
    asking.clear();
  });

  return async (prompt, signal) => {
    const key = keyOf(prompt);
    const last = lastCovered.get(key);
    // Either way, so that a clock set back does not lengthen it.
    if (last !== undefined && Math.abs(now() - last) <= COVERED_MS) {
      lastCovered.set(key, now());
      return true;
    }
    lastCovered.delete(key);
    // Calls that come while the question is open wait for its answer.
    const open = asking.get(key);
    if (open) return open;
    const answer = confirm(prompt, signal);
    asking.set(key, answer);
    try {
      const isAllowed = await answer;
      const isCurrent = asking.get(key) === answer;
      if (isAllowed && isCurrent) lastCovered.set(key, now());
      return isAllowed;
    } finally {
      if (asking.get(key) === answer) asking.delete(key);
    }
  };
}

function keyOf({ appId, action, connectionId }: AccessPrompt): string {
  return JSON.stringify([appId, action, connectionId]);
}
