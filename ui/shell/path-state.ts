import { useState } from 'react';

/** What holds only on the path where it was set: the next change of the path takes it away. */
export function usePathState<Value>(pathname: string): [Value | null, (value: Value | null) => void] {
  const [state, setState] = useState<{ pathname: string; value: Value | null }>({ pathname, value: null });
  const isStale = state.pathname !== pathname;
  if (isStale) setState({ pathname, value: null }); // or the way back would bring it again
  return [isStale ? null : state.value, (value) => setState({ pathname, value })];
}

/** Something that lies over the screen until the user goes elsewhere or there is room for it beside the page. */
export function useLayer(pathname: string, isNeeded: boolean): [isOpen: boolean, setOpen: (open: boolean) => void] {
  const [isOpen, setOpen] = usePathState<boolean>(pathname);
  if (isOpen && !isNeeded) setOpen(false);
  return [isOpen === true && isNeeded, setOpen];
}
