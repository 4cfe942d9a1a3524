/*
 * Binds the names of the app contracts to calls on the catalog and the views, and keeps no state
 * itself. One factory gives every entry the same admission check, so no handler looks at its
 * caller.
 */
import { installedAppsContracts } from '../../../shared/platform-contracts/apps.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { AppCatalog } from './app-catalog.ts';
import type { AppViews } from './app-views.ts';

const entry = entryFactory(installedAppsContracts, { owner: 'app-host', admit: requireUserInterface });

/** Through these the user interface installs apps, switches them and opens their views. */
export function appEntries(catalog: AppCatalog, views: AppViews): Entry[] {
  return [
    entry('app.list', { read: () => catalog.list() }),
    entry('app.watch', {
      // The list is read and the listener added in one synchronous step, so no change falls
      // between them. Each later change emits the whole list, and closing the watch calls the
      // unsubscribe function from onChange.
      open: (_args, _caller, emit) => ({
        initial: catalog.list(),
        close: catalog.onChange(() => emit(() => catalog.list())),
      }),
    }),
    entry('app.get', { read: ({ appId }) => catalog.get(appId) }),
    entry('app.preview', { run: async () => ({ preview: await catalog.preview() }) }),
    entry('app.install', { run: ({ token, operationId }) => catalog.install(token, operationId) }),
    entry('app.cancelInstall', { run: ({ operationId }) => catalog.cancelInstall(operationId) }),
    entry('app.enable', { run: ({ appId }) => catalog.enable(appId) }),
    entry('app.disable', { run: ({ appId }) => catalog.disable(appId) }),
    entry('app.remove', {
      // Awaits the deletion, so a failed one rejects the call and the empty answer means it is
      // done.
      async run({ appId }) {
        await catalog.remove(appId);
        return {};
      },
    }),
    entry('app.open', { run: ({ appId, view }) => views.open(appId, view) }),
    entry('app.layout', {
      run({ viewId, bounds, visible }) {
        views.layout(viewId, bounds, visible);
        return {};
      },
    }),
    entry('app.close', {
      async run({ viewId }) {
        await views.close(viewId);
        return {};
      },
    }),
  ];
}
