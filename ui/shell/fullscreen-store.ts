/*
 * Holds one boolean in a store, `false` until `setFullscreen` replaces it.
 */
import { createStore } from 'zustand/vanilla';

export const FullscreenStore = createStore<boolean>(() => false);

export const setFullscreen = (flag: boolean) => FullscreenStore.setState(flag);
