/*
 * Drives the notification port with a mocked clock and an in-memory shell, and tells from what
 * `close` closes which alerts were still held.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { desktopNotifications } from './desktop-notifications.ts';

test('an alert names its app, and is left to the desktop once it is shown, has failed or says nothing', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const shell = createMemoryShell();
  const port = desktopNotifications(shell);
  const show = () => port.show({ appId: 'reports', title: 'Ready', body: 'a\nb', silent: true });
  show();
  t.mock.timers.tick(4_999);
  for (let n = 0; n < 3; n++) show();
  // The first alert is now 5,000 ms old and released by its timer. The other three are 1 ms old;
  // two are released by their events, so `close` finds the fourth alone.
  t.mock.timers.tick(1);
  const alerts = shell.notifications;
  alerts[1]!.events.emit('show', undefined);
  alerts[2]!.events.emit('failed', 'no bus');
  port.close();
  assert.deepEqual(
    alerts.map(({ isClosed }) => isClosed),
    [false, false, false, true],
  );
  const { title, body, silent } = alerts[0]!;
  assert.deepEqual({ title, body, silent }, { title: 'Zivra · reports: Ready', body: 'a\nb', silent: true });
});
