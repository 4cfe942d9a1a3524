import type { StreamSource } from '../../platform/ingress/remote/index.ts';

/**
 * A stream whose every value tells the whole state, made only when it can go, and sent only when it is another. After
 * a value that did not get through, the newest follows. Once `read` gives null, there is nothing more to tell.
 */
export function snapshots<Value>(
  emit: (make: () => Value | null | undefined) => void,
  read: () => Value | null,
  listen: (changed: () => void) => () => void,
): StreamSource<Value> {
  let isOver = false;
  const initial = read();
  if (initial === null) throw new Error('nothing to tell');
  let last: string | null = JSON.stringify(initial);
  const next = () => {
    const value = read();
    isOver = value === null;
    const text = JSON.stringify(value);
    if (text === last) return undefined;
    last = text;
    return value;
  };
  const send = () => {
    if (!isOver) emit(next);
  };
  return {
    initial,
    close: listen(send),
    resynced() {
      last = null;
      send();
    },
  };
}
