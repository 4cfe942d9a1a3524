import type { StreamSource } from '../../platform/ingress/remote/index.ts';

/**
 * A stream whose every value tells the whole state, made only when it can go. After a value that did not get through,
 * the newest follows. Once `read` gives null, there is nothing more to tell.
 */
export function snapshots<Value>(
  emit: (make: () => Value | null) => void,
  read: () => Value | null,
  listen: (changed: () => void) => () => void,
): StreamSource<Value> {
  let isOver = false;
  const next = () => {
    const value = read();
    isOver = value === null;
    return value;
  };
  const send = () => {
    if (!isOver) emit(next);
  };
  const initial = read();
  if (initial === null) throw new Error('nothing to tell');
  return { initial, close: listen(send), resynced: send };
}

/** Hears of every change of these services. */
export function anyChange(
  ...services: readonly ({ onChange(listener: () => void): () => void } | undefined)[]
): (listener: () => void) => () => void {
  return (listener) => {
    const stops = services.map((service) => service?.onChange(listener));
    return () => {
      for (const stop of stops) stop?.();
    };
  };
}
