import type { AccessLevel, AccessState } from '../access-state.ts';
import type { AppSettings } from '../interface/app-settings.ts';
import type { FindRequest, FindResult } from '../interface/find-in-page.ts';
import type { RailOverlayEvent, RailOverlayLabel } from '../interface/rail-overlay.ts';
import type { UpdateStatus } from '../interface/update-status.ts';
import type { platformContracts } from '../platform-contracts/index.ts';
import type { EntryTypes } from '../sdk/index.ts';

type None = Record<string, never>;

/**
 * The entries that serve the desktop's user interface, with the types on both sides of the bridge.
 * Every module adds its own; the schemas of the entries remain the test at run time.
 */
export interface PlatformEntries extends EntryTypes<typeof platformContracts> {
  'access.setDefault': { args: { connectionId: string; expectedVersion: number }; result: { policyVersion: number } };
  'access.setLevel': {
    args: {
      appId: string;
      connectionId: string;
      actionId?: string;
      level: AccessLevel;
      expectedVersion: number;
      requestKey: string;
    };
    result: { policyVersion: number };
  };
  'access.state': { args: None; result: AccessState };
  'browser.find': { args: FindRequest; result: FindResult };
  'data.deleteAll': { args: None; result: None };
  'diagnostics.export': { args: None; result: { text: string } };
  'diagnostics.revealLogs': { args: None; result: None };
  'settings.get': { args: None; result: AppSettings };
  'settings.update': { args: { settings: AppSettings }; result: None };
  'updates.check': { args: None; result: UpdateStatus };
  'updates.install': { args: None; result: UpdateStatus };
  'updates.status': { args: None; result: UpdateStatus };
  'updates.version': { args: None; result: { version: string; isPackaged: boolean } };
  'window.fullscreen': { args: None; result: { fullscreen: boolean } };
  'window.openExternal': { args: { url: string }; result: None };
  'window.railOverlay.events': { args: None; result: RailOverlayEvent | { id: string; action: 'none' } };
  'window.railOverlay.hide': { args: { id: string; delay: boolean }; result: None };
  'window.railOverlay.show': { args: RailOverlayLabel; result: None };
  /** The menu's accelerators, `none` at first. */
  'window.shortcuts': { args: None; result: { name: string; index?: number } };
}

/** The platform entries that must be registered before the application starts. */
export const PLATFORM_ENTRY_NAMES = [
  'nativeSources.state',
  'nativeSources.connect',
  'nativeSources.disconnect',
  'accounts.list',
  'accounts.state',
  'accounts.disconnect',
  'accounts.signInStart',
  'accounts.signInStatus',
  'accounts.signInCancel',
  'app.source.review',
  'app.source.watch',
  'app.source.read',
  'app.source.open',
  'app.source.layout',
  'app.source.stop',
  'app.source.discard',
  'app.source.install',
  'vfs.mounts',
  'vfs.mount',
  'app.list',
  'app.watch',
  'app.get',
  'app.preview',
  'app.install',
  'app.cancelInstall',
  'app.enable',
  'app.disable',
  'app.remove',
  'app.open',
  'scheduleAdmin.targets',
  'scheduleAdmin.models',
  'scheduleAdmin.create',
  'scheduleAdmin.update',
  'scheduleAdmin.remove',
  'scheduleAdmin.list',
  'scheduleAdmin.watch',
  'scheduleAdmin.get',
  'scheduleAdmin.setEnabled',
  'scheduleAdmin.getRun',
  'scheduleAdmin.runNow',
  'app.layout',
  'app.close',
  'marketplace.list',
  'marketplace.download',
  'scriptRuns.run',
  'scriptRuns.get',
  'scriptRuns.list',
  'scriptRuns.watch',
  'scriptRuns.cancel',
  'scriptRuns.active',
  'interactions.pending',
  'interactions.resolve',
  'conversations.watch',
  'conversations.get',
  'conversations.remove',
  'chat.send',
  'chat.cancel',
  'chat.models',
  'chat.fileRequest',
  'chat.retryFile',
  'chat.image',
  'settings.get',
  'settings.update',
  'imageCheck.check',
  'imageCheck.preview',
  'data.deleteAll',
  'window.fullscreen',
  'window.shortcuts',
  'window.railOverlay.show',
  'window.railOverlay.hide',
  'window.railOverlay.events',
  'window.openExternal',
  'diagnostics.revealLogs',
  'diagnostics.export',
  'access.state',
  'access.setLevel',
  'access.setDefault',
  'models.providers',
  'models.dataDir',
  'models.loginStart',
  'models.loginAnswer',
  'models.loginCancel',
  'models.loginMessages',
  'models.saveApiKey',
  'models.disconnect',
  'harness.thinking',
  'harness.setThinking',
  'ui.commands',
  'ui.answer',
  'workspace.get',
  'workspace.attach',
  'workspace.select',
  'workspace.close',
  'workspace.events',
  'browser.hostAcquire',
  'browser.hostUpdate',
  'browser.hostRelease',
  'browser.viewsHide',
  'browser.viewsShow',
  'browser.navigate',
  'browser.back',
  'browser.forward',
  'browser.reload',
  'browser.recaptureMenu',
  'browser.liveState',
  'browser.liveTakeBack',
  'updates.version',
  'updates.check',
  'updates.install',
  'updates.status',
  'remote.status',
  'remote.signIn',
  'remote.cancelSignIn',
  'remote.turnOn',
  'remote.turnOff',
  'remote.forget',
  'remote.startPairing',
  'remote.cancelPairing',
  'remote.removePhone',
  'remote.retry',
  'onboarding.status',
  'onboarding.config',
  'onboarding.complete',
  'zivraAccount.signInState',
  'zivraAccount.startEmailSignIn',
  'zivraAccount.verifyCode',
  'zivraAccount.cancelSignIn',
  'zivraAccount.signOut',
] as const satisfies readonly (keyof PlatformEntries)[];
