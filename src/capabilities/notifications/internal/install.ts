import type { ModuleContext } from '../../../platform/context/index.ts';
import { callingApp, entryFactory } from '../../../platform/registry/index.ts';
import { notificationsContracts } from '../../../shared/sdk/index.ts';
import { NOTIFICATIONS_CONNECTION } from '../connector.ts';
import { type DesktopNotificationPort, Notifications } from './notifications.ts';

const SILENCE: DesktopNotificationPort = { supported: () => true, show() {}, close() {} };

const entry = entryFactory(notificationsContracts, { owner: 'notifications', sandbox: ['app-view', 'app-script'] });

/** A test shows nothing on the user's desktop. */
export function install(ctx: ModuleContext, port: DesktopNotificationPort): { service: Notifications; close(): void } {
  const service = new Notifications(ctx.testMode ? SILENCE : port);
  ctx.testMode?.onReset(() => service.reset());
  const registered = ctx.entries.cap.register([
    entry('notifications.show', {
      access: { action: 'notifications.show', connection: () => NOTIFICATIONS_CONNECTION.id },
      run: (alert, caller) => service.show(callingApp(caller), alert),
    }),
  ]);
  return {
    service,
    close() {
      registered.unregister();
      service.close();
    },
  };
}
