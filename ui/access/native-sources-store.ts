import { createStore } from 'zustand/vanilla';
import type { NativeSourcesState } from '../../src/shared/platform-contracts/native-sources.ts';
import { watchPlatform } from '../bridge/calls.ts';

interface NativeSources {
  snapshot: NativeSourcesState | null;
  error: string | null;
}

/** What this computer's system offers, such as its calendar. */
export const NativeSourcesStore = createStore<NativeSources>(() => ({ snapshot: null, error: null }));

const { setState } = NativeSourcesStore;

/** Keeps the store current until the returned call. */
export function watchNativeSources(): () => void {
  setState({ snapshot: null, error: null });
  return watchPlatform(
    'nativeSources.state',
    {},
    (snapshot) => setState({ snapshot, error: null }),
    () => setState({ snapshot: null, error: 'Native source status could not be read.' }),
  );
}
