import { useCallback, useEffect, useState } from 'react';

interface Loaded<Value> {
  /** The last one, also while the next is loading and after a failure. */
  value: Value | undefined;
  isLoading: boolean;
  hasFailed: boolean;
  loadAgain(): void;
}

/** Loads a value, and loads it anew for another key. The key stands for all that `load` uses; null loads nothing. */
export function useLoaded<Value>(key: string | null, load: () => Promise<Value>): Loaded<Value> {
  const [attempt, setAttempt] = useState(0);
  const [last, setLast] = useState<{ of: string; value?: Value; hasFailed: boolean }>({ of: '', hasFailed: false });
  const current = key === null ? '' : `${attempt}:${key}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for all that `load` uses
  useEffect(() => {
    if (!current) return;
    let isCurrent = true;
    load().then(
      (value) => isCurrent && setLast({ of: current, value, hasFailed: false }),
      () => isCurrent && setLast(({ value }) => ({ of: current, ...(value && { value }), hasFailed: true })),
    );
    return () => {
      isCurrent = false;
    };
  }, [current]);

  const isLoading = current !== '' && last.of !== current;
  const loadAgain = useCallback(() => setAttempt((it) => it + 1), []);
  return { value: last.value, isLoading, hasFailed: !isLoading && last.hasFailed, loadAgain };
}
