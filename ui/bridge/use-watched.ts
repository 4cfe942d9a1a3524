import { useCallback, useEffect, useState } from 'react';
import type { PlatformEntries } from '../../src/shared/bridge/platform-entries.ts';
import { watchPlatform } from './calls.ts';
import { reuseEqual } from './reuse-equal.ts';

export interface Watched<Value> {
  /** The last one, also after the stream has ended. */
  value: Value | undefined;
  loading: boolean;
  hasEnded: boolean;
  watchAgain(): void;
}

type Open<Value> = (onValue: (value: Value) => void, onEnd: (reason: string) => void) => () => void;

const NOTHING = { watch: '', value: undefined, hasEnded: false };

/**
 * Follows one stream while the view is shown. Another key opens another stream; null opens none. What a new value has
 * in common with the last keeps its identity.
 */
export function useWatched<Value>(key: string | null, open: Open<Value>): Watched<Value> {
  const [attempt, setAttempt] = useState(0);
  const [latest, setLatest] = useState<{ watch: string; value: Value | undefined; hasEnded: boolean }>(NOTHING);
  const watch = key === null ? '' : `${attempt}:${key}`;

  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for all that `open` uses
  useEffect(() => {
    if (!watch) return;
    const onValue = (value: Value) => setLatest((last) => reuseEqual(last, { watch, value, hasEnded: false }));
    return open(onValue, () =>
      setLatest((last) => ({ watch, value: last.watch === watch ? last.value : undefined, hasEnded: true })),
    );
  }, [watch]);

  const watchAgain = useCallback(() => setAttempt((last) => last + 1), []);
  const { value, hasEnded } = latest.watch === watch ? latest : NOTHING;
  return { value, hasEnded, loading: watch !== '' && value === undefined && !hasEnded, watchAgain };
}

/** Follows a platform entry that takes no arguments. */
export function useWatchedEntry<Name extends keyof PlatformEntries>(
  name: Name,
): Watched<PlatformEntries[Name]['result']> {
  return useWatched(name, (onValue, onEnd) => watchPlatform(name, {} as never, onValue as never, onEnd));
}
