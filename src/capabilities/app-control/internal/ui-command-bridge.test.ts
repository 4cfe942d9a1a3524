import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import type { UiCommand } from '../../../shared/platform-contracts/app-control.ts';
import { UiCommandBridge } from './ui-command-bridge.ts';
import { UiCommandHub } from './ui-command-hub.ts';

const DONE = { ok: true } as const;

let hub: UiCommandHub;
let bridge: UiCommandBridge;

beforeEach(() => {
  hub = new UiCommandHub();
  bridge = new UiCommandBridge((command) => hub.send(command));
});

function openWindow() {
  const commands: UiCommand[] = [];
  const close = hub.open(
    ({ command }) => void commands.push(command),
    (stream) => bridge.targetGone(stream),
  );
  return { commands, close, idOf: (index: number) => commands[index]?.id ?? assert.fail('no such command') };
}

test('commands wait side by side, and the first answer to each settles it', async () => {
  const { commands, idOf } = openWindow();
  const shown = bridge.run('set_app_nav', { visible: true });
  const refused = bridge.run('set_sidebar', { expanded: false });
  const failed = bridge.run('open_item', { app: 'notes', view: 'main' });
  assert.deepEqual(
    commands.map(({ command, args }) => [command, args]),
    [
      ['set_app_nav', { visible: true }],
      ['set_sidebar', { expanded: false }],
      ['open_item', { app: 'notes', view: 'main' }],
    ],
  );
  bridge.answer({ id: idOf(2), ok: false, error: 'No such view' });
  bridge.answer({ id: idOf(1), ok: false });
  bridge.answer({ id: 'unknown', ok: true });
  bridge.answer({ id: idOf(0), ok: true, result: DONE });
  bridge.answer({ id: idOf(0), ok: false, error: 'too late' });
  await assert.rejects(failed, { message: 'No such view' });
  await assert.rejects(refused, { message: 'The app refused the command' });
  assert.equal(await shown, DONE);
});

test('the window that opened last gets the commands, and fails those it leaves unanswered', async () => {
  await assert.rejects(bridge.run('read_screen', {}), { message: "The app is not open to run 'read_screen'" });
  const older = openWindow();
  const newer = openWindow();
  const lost = bridge.run('read_screen', {});
  newer.close();
  await assert.rejects(lost, { message: "The app closed before it answered 'read_screen'" });

  const next = bridge.run('set_sidebar', { expanded: true });
  newer.close();
  bridge.answer({ id: older.idOf(0), ok: true, result: DONE });
  assert.equal(await next, DONE);
  assert.equal(newer.commands.length, 1);
});

test('a window that turns out to be gone fails the command at once', async () => {
  const close = hub.open(
    () => close(),
    (stream) => bridge.targetGone(stream),
  );
  await assert.rejects(bridge.run('read_screen', {}), { message: "The app is not open to run 'read_screen'" });
});

test('a cancelled command fails at once, and is not sent when it was cancelled before', async () => {
  const { commands } = openWindow();
  const cancel = new AbortController();
  const waiting = bridge.run('read_screen', {}, cancel.signal);
  cancel.abort();
  await assert.rejects(waiting, { message: 'Cancelled' });
  await assert.rejects(bridge.run('read_screen', {}, cancel.signal), { message: 'Cancelled' });
  assert.equal(commands.length, 1);
});

test('a command without an answer fails after five seconds', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { idOf } = openWindow();
  const waiting = bridge.run('read_screen', {});
  t.mock.timers.tick(5_000);
  bridge.answer({ id: idOf(0), ok: true });
  await assert.rejects(waiting, { message: "The app did not answer 'read_screen' within 5 s" });
});
