/*
 * Shows notifications and keeps a reference to each until it is shown, fails or has waited
 * `holdMs`. Closing the port withdraws those still held and leaves the others alone.
 */
import type { DesktopNotificationPort } from '../../capabilities/notifications/index.ts';
import type { Notification, Shell } from '../../shell/types.ts';

const HOLD_MS = 5_000;

/** The system's own notifications. They are held only until they are on screen; then they are the desktop's. */
export function desktopNotifications(shell: Pick<Shell, 'notify'>, holdMs = HOLD_MS): DesktopNotificationPort {
  const held = new Map<Notification, () => void>();
  return {
    supported: () => true,
    show({ appId, title, body, silent }) {
      const notification = shell.notify({ title: `Zivra · ${appId}: ${title}`, body, silent });
      // For a system that reports neither event. Unreferenced, so a waiting alert doesn't keep the
      // process alive.
      const timer = setTimeout(release, holdMs).unref();
      const undo = [notification.on('show', release), notification.on('failed', release)];
      function release(): void {
        held.delete(notification);
        clearTimeout(timer);
        for (const stop of undo) stop();
      }
      held.set(notification, release);
    },
    close() {
      for (const [notification, release] of [...held]) {
        // Drops the timer and the listeners first, so nothing of this alert fires after it is
        // closed.
        release();
        notification.close();
      }
    },
  };
}
