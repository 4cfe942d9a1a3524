import type { AccessService } from '../../platform/access/index.ts';
import { ZIVRA_HOMEPAGE_URL } from '../../platform/config/index.ts';
import { type Confirm, DesktopDispatcher, setupBridgeIpc, uiOrigin } from '../../platform/ingress/ipc/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { type ChromeViewHost, install as installWindow, uiDevPort } from '../../platform/window/index.ts';
import type { Late } from '../../shared/late.ts';
import type { InstalledApps } from '../apps/install-app-catalog.ts';
import type { Program } from '../start/program.ts';

export interface InterfaceDeps extends Pick<Parameters<typeof installWindow>[1], 'tabs' | 'hasActiveBrowserRun'> {
  access: AccessService;
  apps: Late<InstalledApps>;
}

/** Installs the window with the user interface, and the one door through which pages and runs call the entries. */
export async function installInterface(
  { composition, shell, nativeUi, isDev, entries, openExternal, fileSink }: Program,
  { access, apps, ...deps }: InterfaceDeps,
): Promise<{ host: ChromeViewHost; dispatcher: DesktopDispatcher }> {
  const log = createLogger('main');
  const { window, host } = await composition.install(
    'window',
    (ctx) =>
      installWindow(ctx, {
        ...deps,
        shell,
        nativeUi,
        isDev,
        openExternal,
        fileSink,
        homepageUrl: ZIVRA_HOMEPAGE_URL,
      }),
    {
      start: (installed) => installed.host.load(),
      close(installed) {
        installed.host.page.close();
        installed.window.destroy();
      },
    },
  );
  const confirm: Confirm = (prompt, signal) => nativeUi.confirmAccessAction(window, prompt, signal);
  const dispatcher = new DesktopDispatcher({ ...entries, access, confirm, warn: (text) => log.warn(text) });
  setupBridgeIpc({
    ipc: shell.ipc,
    dispatcher,
    chrome: host.page,
    origin: uiOrigin(isDev, uiDevPort()),
    viewContext: (viewId) => apps.current?.views.context(viewId),
  });
  return { host, dispatcher };
}
