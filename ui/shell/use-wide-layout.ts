import { useSyncExternalStore } from 'react';

// The style sheet draws the same line.
const wide = () => matchMedia('(width >= 64rem)');

export const isWideLayout = () => wide().matches;

function followWideLayout(onChange: () => void): () => void {
  const query = wide();
  query.addEventListener('change', onChange);
  return () => query.removeEventListener('change', onChange);
}

/** Whether the sidebar stands beside the page. Elsewhere it opens as a drawer. */
export function useWideLayout(): boolean {
  return useSyncExternalStore(followWideLayout, isWideLayout);
}
