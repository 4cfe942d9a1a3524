import { useEffect, useState } from 'react';
import { useStore } from 'zustand';
import { AccessStateStore, startAccessState } from './access-state-store.ts';

export type Access = ReturnType<typeof useAccessState>;

/** What apps can use and may do, kept current while a view shows it. */
export function useAccessState() {
  const access = useStore(AccessStateStore);
  const [attempt, setAttempt] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt opens the stream again
  useEffect(() => startAccessState(), [attempt]);
  return { ...access, watchAgain: () => setAttempt(attempt + 1) };
}
