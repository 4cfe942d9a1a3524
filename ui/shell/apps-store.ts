import { createStore } from 'zustand/vanilla';
import { onOneLine } from '../../src/shared/plain-characters.ts';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { watchPlatform } from '../bridge/calls.ts';

interface Apps {
  apps: AppSummary[];
  /** Before that, nobody knows whether there are none. */
  hasLoaded: boolean;
  /** For the screens that list the apps. */
  error: string | null;
}

/** The installed apps. */
export const AppsStore = createStore<Apps>(() => ({ apps: [], hasLoaded: false, error: null }));

/** Fills the store until the returned call. */
export function startAppsList(): () => void {
  return watchPlatform(
    'app.watch',
    {},
    ({ apps }) => AppsStore.setState({ apps: apps.map(withCleanName), hasLoaded: true, error: null }),
    () => AppsStore.setState({ error: 'The list of apps is not available.' }),
  );
}

/** Apps from outside choose their names themselves. */
export function withCleanName<App extends { id: string; name: string }>(app: App): App {
  return { ...app, name: onOneLine(app.name) || app.id };
}
