/*
 * Checks the in-memory shell itself, so that other tests can rely on it. Each test makes a shell
 * of its own, acts as the program through the shell's calls and as the page or the user through
 * the other side, then compares what both have seen. Where something settles later, a turn of the
 * event loop by `setImmediate` lets pending work finish before the check.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { LoadError } from '../types.ts';
import { createMemoryShell } from './index.ts';

const WINDOW = { width: 1280, height: 800, minWidth: 900, minHeight: 600, title: 'test' };

test('views keep order, place and visibility, and adding a present one raises it', () => {
  const shell = createMemoryShell();
  const window = shell.createWindow(WINDOW);
  const [low, high] = [shell.createView(), shell.createView({ partition: 'persist:other' })];
  window.addView(low);
  window.addView(high);
  // Moves the view from the bottom to the top: [low, high] becomes [high, low], with no second
  // entry for `low`.
  window.addView(low);
  low.setBounds({ x: 1, y: 2, width: 3, height: 4 });
  assert.deepEqual(window.views, [high, low]);
  assert.deepEqual(shell.windows[0]?.views.at(-1)?.bounds, { x: 1, y: 2, width: 3, height: 4 });
  assert.equal(shell.session('persist:other'), high.page.session);
});

test('a page can be refused its navigations; the program is not asked for its own', async () => {
  const shell = createMemoryShell();
  const page = shell.createHiddenPage();
  const seen: string[] = [];
  page.on('navigationRequested', (request) => {
    // Refusing does not end the listener, so the refused address is still noted as requested, but
    // never as started.
    if (request.url.includes('bad')) request.refuse();
    seen.push(`requested ${request.url}`);
  });
  page.on('navigationStarted', ({ url }) => seen.push(`started ${url}`));
  page.on('navigationCommitted', ({ url }) => seen.push(`committed ${url}`));

  await page.load('https://a.example/');
  assert.equal(await page.navigate('https://bad.example/'), false);
  assert.equal(await page.navigate('https://b.example/'), true);
  assert.deepEqual(seen, [
    'started https://a.example/',
    'committed https://a.example/',
    'requested https://bad.example/',
    'requested https://b.example/',
    'started https://b.example/',
    'committed https://b.example/',
  ]);
  // Goes from b straight to a, which also shows that the refused address left no entry in the
  // history between them.
  page.goBack();
  await new Promise(setImmediate);
  assert.equal(page.url, 'https://a.example/');
  assert.equal(page.canGoForward, true);
});

test('a load can fail, and a later one aborts it', async () => {
  const shell = createMemoryShell();
  const page = shell.createHiddenPage();
  const first = page.load('https://a.example/');
  // Starts before the first load is awaited, so that one is still under way and gets aborted.
  const second = page.load('https://b.example/');
  await assert.rejects(first, (error) => error instanceof LoadError && error.aborted);
  await second;
  // Pages share the `answers` object of their shell, so replacing a function in it also reaches a
  // page made earlier.
  shell.answers.load = () => 'net::ERR_FAILED';
  await assert.rejects(page.load('https://c.example/'), (error) => error instanceof LoadError && !error.aborted);
  // The failed load leaves the page at the last address that was committed.
  assert.equal(page.url, 'https://b.example/');
  assert.equal(page.isLoading, false);
});

test('a request names its sender, carries copies and rejects without a text', async () => {
  const shell = createMemoryShell();
  const page = shell.createHiddenPage();
  await page.load('app://local/');
  shell.ipc.handle('echo', (sender, value) => {
    if (!sender.frame.isMainFrame) throw new Error('a secret');
    return [sender.frame.origin, value];
  });
  const bytes = new Uint8Array([1, 2]);
  // Shows what becomes of the values: the bytes arrive as bytes, the undefined property is
  // dropped, and the date turns into its ISO text.
  assert.deepEqual(await page.invoke('echo', { bytes, gone: undefined, when: new Date(0) }), [
    'app://local',
    { bytes, when: '1970-01-01T00:00:00.000Z' },
  ]);
  // The request comes from a subframe, so the handler throws. `ShellIpc.call` lets that error
  // through as it is, so its text has to be withheld on the way back to the page.
  await assert.rejects(page.frame('https://a.example/').invoke('echo'), (error) => !String(error).includes('secret'));
  await assert.rejects(page.invoke('unknown'));
});

test('no message is served while a blocking box is open; an abort closes a box', async () => {
  const shell = createMemoryShell();
  const page = shell.createHiddenPage();
  shell.ipc.handle('ping', () => 'pong');
  const box = { kind: 'question', title: '', message: '', buttons: ['No', 'Yes'], defaultId: 0, cancelId: 0 } as const;
  // Not awaited yet: the box stays open, and the gate closed, until `answer(1)` below.
  const answer = shell.boxes.ask(null, { ...box, buttons: [...box.buttons], blocking: true });
  let served = false;
  const call = page.invoke('ping').then(() => {
    served = true;
  });
  // Time enough for an ungated request to be served, so `served` being false means that the gate
  // held it.
  await new Promise(setImmediate);
  assert.equal(served, false);
  shell.boxes.asked[0]?.answer(1);
  assert.equal(await answer, 1);
  await call;

  const abort = new AbortController();
  const aborted = shell.boxes.ask(null, { ...box, buttons: [...box.buttons], signal: abort.signal });
  abort.abort();
  // An aborted box settles with 0, the `cancelId`, instead of rejecting.
  assert.equal(await aborted, 0);
});

test('ports hold messages until the other end starts, and close with their owner', async () => {
  const shell = createMemoryShell();
  const page = shell.createHiddenPage();
  const [ours, theirs] = shell.createChannel();
  page.postPort('port', theirs, 'hello');
  // Both messages are posted before the page's end listens or starts, so they have to be held, and
  // in order.
  ours.post(1);
  ours.post(2);
  const heard: unknown[] = [];
  page.ports[0]?.port.on('message', (value) => heard.push(value));
  page.ports[0]?.port.start();
  ours.on('close', () => heard.push('closed'));
  await new Promise(setImmediate);
  // Only the page is closed, not the port: `ours` hears of it because the page owned the other
  // end. The turn before lets 1 and 2 arrive first.
  page.close();
  await new Promise(setImmediate);
  assert.deepEqual(heard, [1, 2, 'closed']);
});

test('secrets can be taken away, and a context menu closes before its item is clicked', async () => {
  const shell = createMemoryShell();
  // The text has letters beyond ASCII, so a wrong encoding on either way would show.
  const sealed = shell.secrets.encrypt('grüße');
  assert.equal(shell.secrets.decrypt(sealed), 'grüße');
  shell.secrets.state = 'unavailable';
  assert.equal(shell.secrets.isAvailable(), false);
  assert.throws(() => shell.secrets.decrypt(sealed));

  const order: string[] = [];
  const window = shell.createWindow(WINDOW);
  const closed = shell.popupMenu(window, [{ id: 'copy', label: 'Copy', click: () => order.push('click') }]);
  shell.menus.popups[0]?.choose('copy');
  // If the click ran within `choose()`, it would come first in `order`. It has to wait until the
  // caller knows that the menu is closed.
  order.push(`closed with ${await closed}`);
  await new Promise(setImmediate);
  assert.deepEqual(order, ['closed with copy', 'click']);
});

test('a page that is cut off stays and reaches main by its ports only; its partition is made as new', async () => {
  const shell = createMemoryShell();
  const session = shell.session('box');
  session.cutOff();
  const page = shell.createHiddenPage({ partition: 'box', hasOnlyPorts: true });
  shell.ipc.handle('echo', () => 'reached');
  await page.load('zivra-app://one/');
  assert.equal(await page.navigate('https://a.example/'), false);
  // With `hasOnlyPorts` the page gets a `ShellIpc` of its own, so the handler on `shell.ipc` is
  // out of its reach.
  await assert.rejects(page.invoke('echo'));
  const renewing = Promise.withResolvers<void>();
  // Holds the renewal open, so the state in the middle can be checked.
  session.renewing = () => renewing.promise;
  const renewed = session.renew();
  // The page is gone as soon as `renew()` is called, while the renewal counts only once the held
  // promise has resolved.
  assert.deepEqual([page.isDestroyed, session.renewals], [true, 0]);
  renewing.resolve();
  await renewed;
  assert.equal(session.renewals, 1);
});
