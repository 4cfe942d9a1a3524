/**
 * Loaded into the program before anything else, it plays the module that runs mini apps, as far as the interface sees
 * it. The app's revision grows when the page calls `app.enable`, and every other call is printed.
 */
import { registerHooks } from 'node:module';
import { placeholderEntries as refusing } from '../src/app/start/placeholder-entries.ts';
import type { Entry } from '../src/platform/registry/index.ts';
import type { AppSummary } from '../src/shared/platform-contracts/apps.ts';

// Only this exact specifier is sent here. The imports in this module spell a longer path and still
// get the real module, so it does not end up importing itself.
registerHooks({
  resolve: (specifier, context, next) =>
    specifier === './placeholder-entries.ts' ? { url: import.meta.url, shortCircuit: true } : next(specifier, context),
});

export { isPlaceholder } from '../src/app/start/placeholder-entries.ts';

/**
 * Lays the played handlers over the entries of the same name. An entry without one in `played`
 * stays as it was.
 */
export function placeholderEntries(...args: Parameters<typeof refusing>): Entry[] {
  return refusing(...args).map((entry) => ({ ...entry, ...played[entry.name] }) as Entry);
}

const NAMES: Record<string, string> = { profile: 'Profile', notes: 'Notes', schedules: 'Schedules' };
// With the three above, this makes fifteen apps.
for (let number = 1; number <= 12; number++) NAMES[`list-${number}`] = `List ${number}`;

const apps = Object.entries(NAMES).map(
  ([id, name]): AppSummary => ({
    id,
    name,
    source: 'bundled',
    revision: '1',
    desiredState: 'enabled',
    state: 'ready',
    error: null,
    views: [{ name: 'main', runtime: 'sandbox' }],
  }),
);
/**
 * One `emit` for each open `app.watch`. Closing the watch takes it out again.
 */
const watchers = new Set<(value: { apps: AppSummary[] }) => void>();

function print(name: string) {
  return (args: object) => {
    console.log(name, JSON.stringify(args));
    return {};
  };
}

const played: Record<string, object> = {
  'app.watch': {
    open(_args: object, _caller: unknown, emit: (value: { apps: AppSummary[] }) => void) {
      watchers.add(emit);
      return { initial: { apps }, close: () => watchers.delete(emit) };
    },
  },
  'app.enable': {
    run({ appId }: { appId: string }) {
      const app = apps.find(({ id }) => id === appId)!;
      // The summary is changed in place, so `1` becomes `2` for later watchers and for `app.open`
      // too. An id that is not in the list throws here.
      app.revision = String(Number(app.revision) + 1);
      for (const emit of watchers) emit({ apps });
      return app;
    },
  },
  'app.open': {
    run({ appId, view }: { appId: string; view: string }) {
      const { revision } = apps.find(({ id }) => id === appId)!;
      // The id carries the revision: `notes-1` becomes `notes-2` once the app has been enabled.
      const viewId = `${appId}-${revision}`;
      print('app.open')({ viewId });
      return { viewId, appId, revision, view, runtime: 'sandbox', module: null };
    },
  },
  'app.layout': { run: print('app.layout') },
  'app.close': { run: print('app.close') },
};
