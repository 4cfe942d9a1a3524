import { useState } from 'react';

/** What holds only on the path where it was set: the next change of the path takes it away. */
export function usePathState<Value>(pathname: string): [Value | null, (value: Value | null) => void] {
  const [state, setState] = useState<{ pathname: string; value: Value | null }>({ pathname, value: null });
  const isStale = state.pathname !== pathname;
  if (isStale) setState({ pathname, value: null }); // or the way back would bring it again
  return [isStale ? null : state.value, (value) => setState({ pathname, value })];
}
