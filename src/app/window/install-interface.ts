import type { AccessService } from '../../platform/access/index.ts';
import { ZIVRA_HOMEPAGE_URL } from '../../platform/config/index.ts';
import {
  type Confirm,
  DesktopDispatcher,
  setupBridgeIpc,
  uiOrigin,
  type ViewContext,
} from '../../platform/ingress/ipc/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import type { EntryRegistry } from '../../platform/registry/index.ts';
import { type ChromeViewHost, install as installWindow, uiDevPort } from '../../platform/window/index.ts';
import type { Composition } from '../start/composition.ts';

type WindowDeps = Parameters<typeof installWindow>[1];

export interface InterfaceDeps extends Omit<WindowDeps, 'homepageUrl'> {
  entries: { platform: EntryRegistry; cap: EntryRegistry };
  access: AccessService;
  /** The open view of an app. */
  viewContext(viewId: string): ViewContext | null | undefined;
}

/** Installs the window with the user interface, and the one door through which pages and runs call the entries. */
export async function installInterface(
  composition: Composition,
  { entries, access, viewContext, ...deps }: InterfaceDeps,
): Promise<{ host: ChromeViewHost; dispatcher: DesktopDispatcher }> {
  const { shell, nativeUi, isDev } = deps;
  const log = createLogger('main');
  const { window, host } = await composition.install(
    'window',
    (ctx) => installWindow(ctx, { ...deps, homepageUrl: ZIVRA_HOMEPAGE_URL }),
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
    chrome: () => host.page,
    origin: uiOrigin(isDev, uiDevPort()),
    viewContext,
  });
  return { host, dispatcher };
}
