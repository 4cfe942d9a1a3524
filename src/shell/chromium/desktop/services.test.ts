/*
 * Checks the clipboard, notifications, keeping awake and sleep events with one engine that the
 * tests share. The classes get it as a promise, so a rejected one can stand for an engine that did
 * not start. Effects are read back through the same class, its events or the engine's protocol.
 */
import assert from 'node:assert/strict';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { startTestEngine, type TestEngine, until } from '../testing/engine.ts';
import { HostClipboard } from './clipboard.ts';
import { SystemNotifications } from './notifications.ts';
import { SystemPower } from './power.ts';

let engine: TestEngine;
before(async () => {
  engine = await startTestEngine();
});
after(() => engine.close());
const running = () => Promise.resolve(engine.engine);

test('the clipboard keeps a text', async () => {
  const clipboard = new HostClipboard(running());
  await clipboard.writeText('grüße\n"quoted"');
  assert.equal(await clipboard.readText(100), 'grüße\n"quoted"');
  // The limit counts characters, not bytes: these five take seven bytes in UTF-8.
  assert.equal(await clipboard.readText(5), 'grüße');
});

test('a notification is shown, or tells that it was not', async () => {
  const notifications = new SystemNotifications(running(), null);
  const shown = notifications.notify({ title: 'Notes', body: 'Saved' });
  // Whichever event comes first settles the wait, so a failure ends the test with its reason.
  await new Promise((resolve, reject) => {
    shown.on('show', resolve);
    shown.on('failed', reject);
  });
  shown.close();
  const failed = new SystemNotifications(Promise.reject(new Error('no engine')), null).notify({
    title: 'Notes',
    body: '',
  });
  assert.equal(await new Promise((resolve) => failed.on('failed', resolve)), 'no engine');
});

test('the computer is kept awake by a page that goes with the last wish', async () => {
  // A page can be listed a second time as a target of type `tab`; without the filter it could
  // count twice.
  const holders = async () => {
    const { targetInfos } = await engine.protocol.send('Target.getTargets');
    return targetInfos.filter(
      (target: { type: string; url: string }) => target.type !== 'tab' && target.url.endsWith('/ready.js'),
    ).length;
  };
  const undo = new SystemPower(running()).keepAwake();
  await until(async () => (await holders()) === 1);
  undo();
  // Undoing twice must be the same as undoing once.
  undo();
  await until(async () => (await holders()) === 0);
});

test('sleep and waking are told', { skip: process.platform !== 'linux' }, async () => {
  // Stands for the system's tool, since no test can put the machine to sleep.
  const folder = mkdtempSync(join(tmpdir(), 'power-'));
  const line = '/org/freedesktop/login1: org.freedesktop.login1.Manager.PrepareForSleep';
  // Prints one signal for falling asleep and one for waking, then stays alive for five seconds
  // like a tool that goes on listening.
  writeFileSync(join(folder, 'gdbus'), `#!/bin/sh\necho "${line} (true,)"; echo "${line} (false,)"; exec sleep 5\n`);
  chmodSync(join(folder, 'gdbus'), 0o755);
  const path = process.env.PATH;
  // The folder comes first, so this script is found before a real gdbus. That must be so before
  // `SystemPower` starts the tool.
  process.env.PATH = `${folder}:${path}`;
  const told: string[] = [];
  const power = new SystemPower(running());
  power.on('suspend', () => told.push('suspend'));
  power.on('resume', () => told.push('resume'));
  await until(async () => told.length === 2);
  assert.deepEqual(told, ['suspend', 'resume']);
  process.env.PATH = path;
  rmSync(folder, { recursive: true });
});
