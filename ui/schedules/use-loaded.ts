import { useCallback, useEffect, useRef, useState } from 'react';

interface Loaded<Value> {
  /** The last one, also while the next is loading and after a failure. */
  value: Value | undefined;
  isLoading: boolean;
  hasFailed: boolean;
  loadAgain(): void;
}

interface Answer<Value> {
  call: number;
  of: string;
  value?: Value;
  hasFailed: boolean;
}

/** Loads a value, and loads it anew for another key. The key stands for all that `load` uses; null loads nothing. */
export function useLoaded<Value>(key: string | null, load: () => Promise<Value>): Loaded<Value> {
  const [attempt, setAttempt] = useState(0);
  const [last, setLast] = useState<Answer<Value>>({ call: 0, of: '', hasFailed: false });
  const calls = useRef(0);
  const current = key === null ? '' : `${attempt}:${key}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for all that `load` uses
  useEffect(() => {
    if (!current) return;
    const call = ++calls.current;
    // Keys may change faster than answers come, so each answer counts unless a later one was there first.
    const take = (answer: Partial<Answer<Value>>) =>
      setLast((before) =>
        before.call > call ? before : { ...before, call, of: current, hasFailed: false, ...answer },
      );
    load().then(
      (value) => take({ value }),
      () => take({ hasFailed: true }),
    );
  }, [current]);

  const isLoading = current !== '' && last.of !== current;
  const loadAgain = useCallback(() => setAttempt((it) => it + 1), []);
  return { value: last.value, isLoading, hasFailed: !isLoading && last.hasFailed, loadAgain };
}
