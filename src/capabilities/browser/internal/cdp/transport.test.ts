/*
 * Checks how holders share one debugger attachment per page, and how commands and events behave
 * when the page detaches, crashes or hangs. Each test opens a page in an in-memory shell, acquires
 * transports on it and then plays the engine's part by emitting `message` events, ending the
 * debugger or steering the answer to each command. Expected rejections are created before the
 * event that causes them and awaited after it, so the command is still waiting when the event
 * arrives.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import { acquireDebugger, BridgeDetachedError } from './transport.ts';

/**
 * `command` decides the answer by method: it may return a value, throw to refuse, or return a
 * promise that stays pending. By default every command succeeds with an empty object.
 */
function openPage(command: (method: string) => unknown = () => ({})) {
  const shell = createMemoryShell();
  shell.answers.command = command;
  return shell.page(shell.createHiddenPage());
}

const detached = (reason: string) => (error: unknown) =>
  error instanceof BridgeDetachedError &&
  error.reason === reason &&
  error.message === `browser bridge detached: ${reason}`;

test('the holders of a page share one attachment, which ends with the last of them', async () => {
  const page = openPage();
  const [first, second] = await Promise.all([acquireDebugger(page), acquireDebugger(page)]);
  first.release();
  // Releasing twice must count once. Otherwise the holder count would fall from 2 to 0 and the
  // debugger would detach under `second`.
  first.release();
  await assert.rejects(first.send('Page.enable'), detached('released'));
  assert.deepEqual([first.attached, second.attached, page.debugger.isAttached], [false, true, true]);
  await second.send('Page.enable', {}, 'frame');
  assert.deepEqual(page.debugger.commands, [{ method: 'Page.enable', params: {}, sessionId: 'frame' }]);

  const reasons: string[] = [];
  second.onDetach((reason) => reasons.push(reason));
  second.release();
  assert.equal(page.debugger.isAttached, false);
  assert.deepEqual(reasons, []); // nobody but the holders ended it
});

test('a page that goes away tells its holders why, and can be attached again', async () => {
  // An empty reason is replaced by `detached`, so holders are told something in either case.
  for (const [reason, told] of [
    ['target closed', 'target closed'],
    ['', 'detached'],
  ] as const) {
    const page = openPage();
    const transport = await acquireDebugger(page);
    const reasons: string[] = [];
    transport.onDetach((it) => reasons.push(it));
    page.debugger.end(reason);
    assert.deepEqual(reasons, [told]);
    const next = await acquireDebugger(page);
    // The old handle is released after its attachment ended, while `next` holds a new one. That
    // must not detach the new one, and the old handle goes on reporting why the page left rather
    // than `released`.
    transport.release();
    await assert.rejects(transport.send('Page.enable'), detached(told));
    assert.deepEqual([transport.attached, next.attached], [false, true]);
  }
});

test('a debugger that somebody else holds is refused, and taken once it is free', async () => {
  const page = openPage();
  // Attaching directly on the page's debugger plays the other client. The refused attachment has
  // to be forgotten, or the later acquire would get the same rejected `ready` again.
  await page.debugger.attach();
  await assert.rejects(acquireDebugger(page), { message: 'another client is attached' });
  page.debugger.detach();
  assert.equal((await acquireDebugger(page)).attached, true);
});

test('every listener hears every event, also after one that fails', async () => {
  const page = openPage();
  const [first, second] = await Promise.all([acquireDebugger(page), acquireDebugger(page)]);
  const heard: unknown[][] = [];
  const listener = (...event: unknown[]) => heard.push(event);
  first.on(() => {
    throw new Error('a fault of one listener');
  });
  const stop = second.on(listener);
  // Listeners are kept in a set shared by all holders, so adding the same function again changes
  // nothing: two events are heard twice, not four times, and one `stop` ends it.
  second.on(listener);
  // An empty session id means the page itself and reaches listeners as undefined.
  page.debugger.events.emit('message', { method: 'Page.loadEventFired', params: {}, sessionId: '' });
  page.debugger.events.emit('message', { method: 'Page.loadEventFired', params: {}, sessionId: 'frame' });
  stop();
  page.debugger.events.emit('message', { method: 'Page.loadEventFired', params: {} });
  const event = { method: 'Page.loadEventFired', params: {} };
  assert.deepEqual(heard, [
    [event, undefined],
    [event, 'frame'],
  ]);
});

test('a command that fails says which and why, unless the page went away', async () => {
  // The second message differs in case from what the transport looks for, yet still has to count
  // as a detachment instead of an ordinary refusal prefixed with the method.
  const refusals: Record<string, string> = {
    'DOM.setFileInputFiles': 'Node is not a file input element',
    'Page.enable': 'Debugger is Not Attached to the target',
  };
  const page = openPage((method) => {
    if (refusals[method]) throw new Error(refusals[method]);
    return new Promise(() => {}); // a page that hangs
  });
  const transport = await acquireDebugger(page);
  const refused = { message: 'DOM.setFileInputFiles: Node is not a file input element' };
  await assert.rejects(transport.send('DOM.setFileInputFiles'), refused);
  await assert.rejects(transport.send('Page.enable'), detached('Debugger is Not Attached to the target'));

  const waiting = assert.rejects(transport.send('Runtime.evaluate'), detached('released'));
  transport.release();
  await waiting;
});

test('a crashed frame answers nothing until it is loaded again', async () => {
  // Only `DOM.enable` hangs, so that a command is pending when the crash is reported.
  const page = openPage((method) => (method === 'DOM.enable' ? new Promise(() => {}) : {}));
  const transport = await acquireDebugger(page);
  const tell = (method: string) => page.debugger.events.emit('message', { method, params: {}, sessionId: 'frame' });
  const crashed = { message: 'DOM.enable: Target crashed' };
  const waiting = assert.rejects(transport.send('DOM.enable', {}, 'frame'), crashed);
  tell('Inspector.targetCrashed');
  await waiting;
  // Sent after the crash, this one fails at once instead of waiting for the time limit.
  await assert.rejects(transport.send('DOM.enable', {}, 'frame'), crashed);
  // Navigation needs no living process, so it passes even in the crashed session; it is also the
  // way to load the frame again. The next command goes to the page's own session, which the
  // frame's crash does not touch.
  await transport.send('Page.navigate', { url: '' }, 'frame');
  await transport.send('Page.enable');
  tell('Inspector.targetReloadedAfterCrash');
  await transport.send('Page.enable', {}, 'frame');
});

test('a page that hangs is waited for once, until it answers again', async ({ mock }) => {
  mock.timers.enable({ apis: ['setTimeout'] });
  let answers = Promise.withResolvers<object>();
  const transport = await acquireDebugger(openPage(() => answers.promise));
  const silent = { message: 'DOM.enable: the page does not answer' };
  // The first unanswered command waits the full 30 s. It marks the session as silent, so the next
  // one gives up after 3 s.
  for (const limitMs of [30_000, 3_000]) {
    const waiting = assert.rejects(transport.send('DOM.enable'), silent);
    mock.timers.tick(limitMs);
    await waiting;
  }
  // This also settles the two commands given up before. Any answer, even a late one, clears the
  // silent mark.
  answers.resolve({});
  await transport.send('DOM.enable');
  answers = Promise.withResolvers();
  const patient = transport.send('DOM.enable');
  // 29 s lies under the full limit of 30 s but far over the short one of 3 s, so `patient`
  // survives only if the full limit applies again.
  mock.timers.tick(29_000);
  answers.resolve({});
  await patient;
});
