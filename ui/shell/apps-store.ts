import { createStore } from 'zustand/vanilla';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { watchPlatform } from '../bridge/calls.ts';

interface Apps {
  apps: AppSummary[];
  /** For the screens that list the apps. */
  error: string | null;
}

/** The installed apps. */
export const AppsStore = createStore<Apps>(() => ({ apps: [], error: null }));

/** Fills the store until the returned call. */
export function startAppsList(): () => void {
  return watchPlatform(
    'app.watch',
    {},
    ({ apps }) => AppsStore.setState({ apps, error: null }),
    () => AppsStore.setState({ error: 'The list of apps is not available.' }),
  );
}
