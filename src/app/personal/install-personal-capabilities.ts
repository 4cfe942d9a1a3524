/*
 * Installs the personal modules in sequence and returns the accounts service, which the settings
 * and the phone need later. The order follows what each takes: the calendar reads from the native
 * sources, and Google works through the accounts, which in turn need the sealer. Each module is
 * registered with a way to close it.
 */
import { join } from 'node:path';
import { appleNativeSource, install as installCalendar } from '../../capabilities/calendar/index.ts';
import { install as installClipboard } from '../../capabilities/clipboard/index.ts';
import { install as installClock } from '../../capabilities/clock/index.ts';
import { install as installGoogle } from '../../capabilities/google/index.ts';
import { install as installHealth } from '../../capabilities/health/index.ts';
import { install as installNotifications } from '../../capabilities/notifications/index.ts';
import { install as installWeb } from '../../capabilities/web/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import { type Accounts, install as installAccounts } from '../../platform/accounts/index.ts';
import type { AppConfig } from '../../platform/config/index.ts';
import { install as installNativeSources } from '../../platform/native-sources/index.ts';
import type { Program } from '../start/program.ts';
import { accountProtection } from './account-protection.ts';
import { desktopNotifications } from './desktop-notifications.ts';

/**
 * The same closing step for all modules here, as each returns something with a `close` method.
 */
const close = { close: (installed: { close(): void }) => installed.close() };

/** The modules that reach the user's own data: on this computer, on a phone, at a provider, and in public. */
export async function installPersonalCapabilities(
  { composition, shell, remoteAccess }: Program,
  access: AccessService,
  { google }: AppConfig,
): Promise<Accounts> {
  const { platform, root } = shell.app;
  const native = await composition.install(
    'native-sources',
    (ctx) => {
      // In test mode there is no native source, so tests don't touch the calendar of the computer
      // they run on.
      const source = ctx.testMode ? null : appleNativeSource(platform, join(root, 'native/apple.node'));
      return installNativeSources(ctx, access, source);
    },
    close,
  );
  await composition.install('calendar', (ctx) => installCalendar(ctx, native.service), close);
  await composition.install('health', (ctx) => installHealth(ctx, access, remoteAccess.sessions), close);
  const sealer = accountProtection(shell.secrets, platform);
  // Calls the method on `shell.app`, so it keeps its receiver when the accounts call it on its
  // own.
  const openExternal = (url: string) => shell.app.openExternal(url);
  const accounts = await composition.install(
    'accounts',
    (ctx) => installAccounts(ctx, { access, sealer, openExternal }),
    close,
  );
  // Unlike the others, this one also gets its part of the app's configuration, next to the closing
  // step.
  await composition.install('google', (ctx) => installGoogle(ctx, accounts.service), { ...close, config: google });
  await composition.install('clock', (ctx) => installClock(ctx), close);
  await composition.install('web', (ctx) => installWeb(ctx), close);
  await composition.install('clipboard', (ctx) => installClipboard(ctx, shell.clipboard), close);
  await composition.install('notifications', (ctx) => installNotifications(ctx, desktopNotifications(shell)), close);
  return accounts.service;
}
