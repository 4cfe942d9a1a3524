/*
 * Plays the desktop's notification service on a session bus of the test's own and checks what
 * `SystemNotifications` sends to it and reports back. The engine is a promise that has already
 * failed, so the outcome "no engine" proves that the program turned from the service to the host
 * page. The tests share one bus object, which is stopped after each of them, and they pass its
 * address through the environment before the first notification.
 */
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import { after, afterEach, test } from 'node:test';
import { fileURLToPath } from 'node:url';
import dbus, { type MessageBus } from 'dbus-native';
import type { Notification } from '../../types.ts';
import { until } from '../testing/engine.ts';
import { TestBus } from '../testing/session-bus.ts';
import { NotificationService } from './notification-service.ts';
import { SystemNotifications } from './notifications.ts';

const linux = { skip: process.platform !== 'linux' };
const NAME = 'org.freedesktop.Notifications';
const PATH = '/org/freedesktop/Notifications';

const bus = new TestBus();
afterEach(() => bus.stop());
after(() => bus[Symbol.asyncDispose]());

/** Where no service shows a notification, the engine is asked, and there is none. */
function newNotifications(limitMs?: number): SystemNotifications {
  const engine = Promise.reject(new Error('no engine'));
  engine.catch(() => {}); // whoever asks it hears of it
  return new SystemNotifications(engine, new NotificationService(() => 'Zivra', limitMs));
}

/** The desktop's part. Its first notification has the number 1. */
async function play(abilities: string[], answers = true) {
  const service: MessageBus = dbus.sessionBus({ busAddress: process.env.DBUS_SESSION_BUS_ADDRESS! });
  service.connection.on('error', () => {}); // the bus ends before it
  const notified: unknown[][] = [];
  const closed: number[] = [];
  const methods = {
    GetCapabilities: () => abilities,
    // `push` returns the new length, which serves as the id: 1 for the first notification, 2 for
    // the next. Without answers, the promise never settles and the caller has to run into its time
    // limit.
    Notify: (...values: unknown[]) => (answers ? notified.push(values) : new Promise(() => {})),
    CloseNotification: (id: number) => void closed.push(id),
  };
  service.exportInterface(methods, PATH, {
    name: NAME,
    methods: {
      GetCapabilities: ['', 'as', [], ['abilities']],
      Notify: ['susssasa{sv}i', 'u', [], ['id']],
      CloseNotification: ['u', '', ['id'], []],
    },
  });
  // Asked for last, so that whoever finds the name also finds the methods behind it.
  await service.requestName(NAME, 0);
  return {
    notified,
    closed,
    click: (id: number) => service.sendSignal(PATH, NAME, 'ActionInvoked', 'us', [id, 'default']),
    end: () => service.close(),
  };
}

/**
 * Gives "shown" or the message of the failure, whichever comes first. Call it right after
 * `notify`, which emits nothing before its caller has had the chance to listen.
 */
function outcome(notification: Notification): Promise<string> {
  return new Promise((resolve) => {
    notification.on('show', () => resolve('shown'));
    notification.on('failed', resolve);
  });
}

test(
  "the desktop's service shows a notification as its abilities have it, also one that takes its place",
  linux,
  async () => {
    process.env.DBUS_SESSION_BUS_ADDRESS = await bus.start();
    const notifications = newNotifications();
    const first = await play(['actions', 'body', 'body-markup']);
    const text = { title: '<Notes>', body: 'a < b & <b>c</b>', silent: true };
    const saved = notifications.notify(text);
    let clicks = 0;
    saved.on('click', () => clicks++);
    assert.equal(await outcome(saved), 'shown');
    const [sender, , icon, title, body, actions, hints] = first.notified[0] as string[];
    // Only the body is escaped, since this service announced `body-markup`; the title keeps its
    // angle brackets.
    assert.deepEqual([sender, title, body], ['Zivra', '<Notes>', 'a &lt; b &amp; &lt;b&gt;c&lt;/b&gt;']);
    assert.equal(actions![0], 'default');
    assert.deepEqual(hints, { 'suppress-sound': true });
    assert.ok(existsSync(fileURLToPath(icon!)));
    first.click(1);
    // The signal crosses the bus, so the click arrives some time after it was sent.
    await until(() => clicks === 1);
    saved.close();
    await until(() => first.closed[0] === 1);

    await first.end();
    const second = await play(['body']);
    const other = notifications.notify(text);
    const otherClicked = new Promise((resolve) => other.on('click', resolve));
    assert.equal(await outcome(other), 'shown');
    // Places 4 and 5 are the body and the actions. This service announced neither markup nor
    // actions, so the body arrives unescaped and the list is empty.
    assert.deepEqual(second.notified[0]!.slice(4, 6), [text.body, []]);
    second.click(1);
    await otherClicked;
    // Both services numbered their first notification 1, so the second click must reach `other`
    // and leave the count of `saved` at 1.
    assert.equal(clicks, 1, 'the new service has given the number anew');
    await second.end();
  },
);

test('what the desktop does not show is told, and nothing waits for it for long', linux, async () => {
  const text = { title: 'Notes', body: '' };
  // No socket is there, so the connection fails and the engine is asked.
  process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${bus.home}/none`;
  const notifications = newNotifications(200);
  assert.equal(await outcome(notifications.notify(text)), 'no engine');

  // The command sleeps for 10 s and never takes the name, far beyond the limit of 200 ms.
  process.env.DBUS_SESSION_BUS_ADDRESS = await bus.start({ [NAME]: 'exec sleep 10' });
  assert.equal(await outcome(notifications.notify(text)), 'no engine', 'the service does not start');

  // An empty list of abilities still counts as a service, so the engine is not asked. `Notify`
  // then stays unanswered, and the failure names the limit of 200.
  const silent = await play([], false);
  assert.match(await outcome(notifications.notify(text)), /200/);
  await silent.end();
});
