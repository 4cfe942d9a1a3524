/*
 * Creates the main window, lays the user interface's view into it and settles by platform what a
 * close request does. On macOS the window hides and comes back on activation; elsewhere each close
 * is refused until the questions are answered, then issued again. In both cases a flag shared by
 * the handlers lets the final close pass.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { Late } from '../../../shared/late.ts';
import type { AppWindow, Page, Shell, ShellApp, WindowOptions } from '../../../shell/types.ts';
import { BRIDGE_SCRIPT_ENTRY } from '../../ingress/ipc/index.ts';
import { ChromeViewHost } from './chrome-view-host.ts';
import type { NativeUi } from './native-ui.ts';
import type { TabManager } from './tab-manager.ts';
import { uiDevPort } from './ui-address.ts';

export interface ApplicationWindowDeps {
  shell: Pick<Shell, 'app' | 'createWindow' | 'createView' | 'ipc'>;
  nativeUi: Pick<NativeUi, 'confirmQuitDuringFill' | 'confirmLeave'>;
  isDev: boolean;
  testMode: boolean;
  hasActiveBrowserRun(): boolean;
  tabs: Late<TabManager>;
  openExternal(url: string): void;
}

export function createApplicationWindow(deps: ApplicationWindowDeps): { window: AppWindow; host: ChromeViewHost } {
  const { shell, isDev, testMode, openExternal } = deps;
  // Handed over only in development and when the file exists; otherwise the spread of false adds
  // no property.
  const icon = join(shell.app.root, 'build', 'icon.png');
  const window = shell.createWindow({
    width: 1280,
    height: 800,
    minWidth: 900,
    minHeight: 600,
    title: 'ZIVRA▮',
    ...(isDev && existsSync(icon) && { icon }),
    ...frameOf(shell.app.platform),
  });
  const host = new ChromeViewHost(shell, window, {
    isDev,
    testMode,
    devPort: uiDevPort(),
    bridgeScriptPath: BRIDGE_SCRIPT_ENTRY,
    openExternal,
  });
  if (shell.app.platform === 'darwin') hideOnClose(window, shell.app);
  else confirmClose(window, host.page, deps);
  wireChromeNavGuard(host.page, deps.tabs);
  return { window, host };
}

/** On macOS the program and its runs go on without a window; only quitting closes it. */
export function hideOnClose(window: AppWindow, app: ShellApp): void {
  // Once set, close requests pass; without it the handler below would refuse the close that
  // belongs to quitting.
  let isQuitting = false;
  app.on('quit', () => {
    isQuitting = true;
  });
  window.on('close', (request) => {
    if (isQuitting) return;
    request.refuse();
    if (!window.isFullScreen) {
      window.hide();
      return;
    }
    // Hidden while in full screen it would leave an empty space behind.
    const undo = window.on('leaveFullScreen', () => {
      // Removed on first use, or each later exit from full screen would hide the window too.
      undo();
      window.hide();
    });
    window.setFullScreen(false);
  });
  app.on('activate', () => {
    if (!window.isDestroyed) window.show();
  });
}

/** A new document starts with every tab hidden, until its browser screen shows them again. */
export function wireChromeNavGuard(page: Page, tabs: Late<TabManager>): void {
  // A frame loading inside the page leaves the tabs alone. The manager may not be there yet, and
  // then nothing is hidden.
  page.on('navigationStarted', ({ isMainFrame }) => {
    if (isMainFrame) tabs.current?.hideAllViews();
  });
}

function confirmClose(
  window: AppWindow,
  page: Page,
  { nativeUi, hasActiveBrowserRun, tabs }: Pick<ApplicationWindowDeps, 'nativeUi' | 'hasActiveBrowserRun' | 'tabs'>,
): void {
  let isQuitting = false;
  // A second close while a question is open is refused without opening another box.
  let isAsking = false;
  // The tabs are asked only when the page holds nothing unsaved; without a tab manager the answer
  // is false.
  const holdsUnsaved = async () => (await page.holdsUnsaved()) || Boolean(await tabs.current?.holdsUnsaved());
  const ask = async () => {
    isAsking = true;
    try {
      // With a run active and the answer to keep filling, this is false, so the question about
      // unsaved content is skipped and the window stays.
      const isLeft = !hasActiveBrowserRun() || (await nativeUi.confirmQuitDuringFill(window));
      isQuitting = isLeft && (!(await holdsUnsaved()) || (await nativeUi.confirmLeave(window)));
    } finally {
      // Reset even when a question fails, so that the next close can ask again.
      isAsking = false;
    }
    if (isQuitting) setImmediate(() => window.close());
  };
  window.on('close', (request) => {
    if (isQuitting) return;
    request.refuse();
    if (!isAsking) void ask();
  });
}

function frameOf(platform: NodeJS.Platform): Pick<WindowOptions, 'titleBar' | 'frame'> {
  if (platform === 'darwin') return { titleBar: 'hidden', frame: true };
  if (platform === 'win32') {
    return { titleBar: { overlay: { height: 40, color: '#f6f5f4', symbolColor: '#242424' } }, frame: true };
  }
  return { frame: false };
}
