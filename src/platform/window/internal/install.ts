/*
 * Puts the window together with what hangs on it: menus, error reports from the page, platform
 * entries and, in test mode, programmed answers. The window and its host come first, since the
 * later steps need them. The application menu emits into one shortcut hub, which is also handed to
 * the platform entries, so a menu command reaches whoever listens there.
 */
import type { Late } from '../../../shared/late.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { AppWindow, Shell } from '../../../shell/types.ts';
import type { ModuleContext, TestModeRegistrar } from '../../context/index.ts';
import { isTrustedSender, type UiOrigin, uiOrigin } from '../../ingress/ipc/index.ts';
import { createLogger, type FileSink, reportRendererError } from '../../logging/index.ts';
import { setupAppMenu } from './app-menu.ts';
import { createApplicationWindow } from './application-window.ts';
import type { ChromeViewHost } from './chrome-view-host.ts';
import { offerEditMenu } from './edit-menu.ts';
import type { NativeUi, NativeUiResponseKey } from './native-ui.ts';
import type { ShortcutHub } from './shortcut-hub.ts';
import type { TabManager } from './tab-manager.ts';
import { uiDevPort } from './ui-address.ts';
import { windowPlatformEntries } from './window-entries.ts';

export interface WindowInstallDeps {
  shell: Shell;
  nativeUi: NativeUi;
  isDev: boolean;
  homepageUrl: string;
  /** Whether an agent drives a browser tab, which closing the window would stop. */
  hasActiveBrowserRun(): boolean;
  tabs: Late<TabManager>;
  openExternal(url: string): void;
  /** Null when the log cannot be kept in a file. */
  fileSink: FileSink | null;
}

export function install(ctx: ModuleContext, deps: WindowInstallDeps): { window: AppWindow; host: ChromeViewHost } {
  const { shell, nativeUi, isDev, hasActiveBrowserRun, tabs } = deps;
  // The context carries a registrar only in test mode, so its presence is the switch.
  const testMode = ctx.testMode !== null;
  const { window, host } = createApplicationWindow({ ...deps, testMode });
  const shortcuts: ShortcutHub = new Listeners();
  setupAppMenu({
    shell,
    // The prefix is cut from the start of the channel: 'shortcut:find' is emitted with the name
    // 'find'. Payload fields are spread last and would replace a name set here.
    sendEvent: (channel, payload) => shortcuts.emit({ name: channel.replace(/^shortcut:/, ''), ...payload }),
    anyTabFilling: hasActiveBrowserRun,
    tabs,
    chromePage: host.page,
    window,
    homepageUrl: deps.homepageUrl,
  });
  offerEditMenu(shell, window, host.page);
  // The expected origin depends on the mode and the development port, and reports are checked
  // against it.
  setupShellIPC(ctx, host, uiOrigin(isDev, uiDevPort()));
  ctx.entries.platform.register(
    windowPlatformEntries({
      app: shell.app,
      nativeUi,
      window,
      fileSink: deps.fileSink,
      testMode,
      shortcuts,
      railOverlay: host.railOverlay,
    }),
  );
  if (ctx.testMode) setupWindowTestMode(ctx.testMode, nativeUi);
  return { window, host };
}

/** The user interface's own errors, reported before any of its code runs. */
function setupShellIPC({ ipc }: ModuleContext, { page }: ChromeViewHost, origin: UiOrigin): void {
  ipc.on('renderer:error', (sender, report) => {
    // The null check is needed because typeof null is 'object', and taking fields from null would
    // throw.
    if (!isTrustedSender(sender, page, origin) || typeof report !== 'object' || report === null) return;
    const { message, stack, source } = report as Record<string, unknown>;
    // A missing message becomes the text 'undefined'; stack and source are left out unless they
    // are strings.
    reportRendererError({
      message: String(message),
      ...(typeof stack === 'string' && { stack }),
      ...(typeof source === 'string' && { source }),
    });
  });
}

function setupWindowTestMode(testMode: TestModeRegistrar, nativeUi: NativeUi): void {
  const log = createLogger('window');
  testMode.handle('set_native_ui_response', (_sender, key, value) => {
    log.debug(`native UI response (${key}=${value})`);
    // Kept under its key until the next reset, so one answer serves repeated questions. Storing it
    // does not switch NativeUi into test mode; that is a separate call.
    nativeUi.setNativeUiResponse(key as NativeUiResponseKey, value);
  });
  testMode.handle('test:get_external_opens', () => nativeUi.externalOpens());
  // Clears both the recorded addresses and the answers, so neither carries over past a reset.
  testMode.onReset(() => {
    nativeUi.forgetExternalOpens();
    nativeUi.resetNativeUiResponses();
  });
}
