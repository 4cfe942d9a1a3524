import type { Entry } from '../../registry/index.ts';
import type { AppCatalog } from './app-catalog.ts';
import type { AppViews } from './app-views.ts';
import { ownerEntry, ownerWatch } from './owner-entries.ts';

/** Through these the user interface installs apps, switches them and opens their views. */
export function appEntries(catalog: AppCatalog, views: AppViews): Entry[] {
  return [
    ownerEntry('app.list', () => catalog.list()),
    ownerWatch('app.watch', catalog),
    ownerEntry('app.get', ({ appId }) => catalog.get(appId)),
    ownerEntry('app.preview', async () => ({ preview: await catalog.preview() })),
    ownerEntry('app.install', ({ token, operationId }) => catalog.install(token, operationId)),
    ownerEntry('app.cancelInstall', ({ operationId }) => catalog.cancelInstall(operationId)),
    ownerEntry('app.enable', ({ appId }) => catalog.enable(appId)),
    ownerEntry('app.disable', ({ appId }) => catalog.disable(appId)),
    ownerEntry('app.remove', async ({ appId }) => {
      await catalog.remove(appId);
      return {};
    }),
    ownerEntry('app.open', ({ appId, view }) => views.open(appId, view)),
    ownerEntry('app.layout', ({ viewId, bounds, visible }) => {
      views.layout(viewId, bounds, visible);
      return {};
    }),
    ownerEntry('app.close', async ({ viewId }) => {
      await views.close(viewId);
      return {};
    }),
  ];
}
