import { useState } from 'react';
import { failureText } from '../bridge/failure-text.ts';

/** One call at a time for one thing of a list. The list itself changes with its stream. */
export function useCallFor(otherwise: string) {
  const [runningId, setRunningId] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);

  async function run(id: string, call: () => Promise<unknown>): Promise<void> {
    setRunningId(id);
    setError(null);
    try {
      await call();
    } catch (failure) {
      setError(failureText(failure, otherwise));
    } finally {
      setRunningId(null);
    }
  }

  return { runningId, error, run };
}
