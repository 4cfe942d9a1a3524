/*
 * Runs `HostBoxes` against a real engine without a screen: keys go to the host page as protocol
 * input, and its DOM tells which box is shown. All tests share one engine, one `HostBoxes` and one
 * gate, so each has to finish its boxes, and the test that kills the engine starts a new one.
 * Answers are indexes into the buttons of `BOX`: 0 is Deny, 1 Maybe, 2 Allow.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Protocol as Devtools } from 'devtools-protocol';
import { Gate } from '../../gate.ts';
import type { AppWindow, MessageBox } from '../../types.ts';
import { startTestEngine, type TestEngine, until } from '../testing/engine.ts';
import { HostBoxes } from './boxes.ts';

const BOX: MessageBox = {
  kind: 'question',
  title: 'Allow access?',
  message: 'Let Notes send message?',
  buttons: ['Deny', 'Maybe', 'Allow'],
  defaultId: 1,
  cancelId: 0,
};
const UNREAD_MS = 450; // a box takes no answer before somebody could have read it

let engine: TestEngine;
let boxes: HostBoxes;
const gate = new Gate();

async function start(): Promise<void> {
  engine = await startTestEngine();
  boxes = new HostBoxes(Promise.resolve(engine.engine), gate);
}
before(start);
after(() => engine.close());

// The keyboard starts on the default button, 1. Four Tabs go to 2, 0, 1 and 2, so Return then
// answers 2; one arrow to the left goes from 1 to 0.
for (const { name, keys, answer } of [
  { name: 'Return presses the default button', keys: ['Enter'], answer: 1 },
  { name: 'Escape cancels', keys: ['Escape'], answer: 0 },
  { name: 'Tab moves on and stays inside', keys: ['Tab', 'Tab', 'Tab', 'Tab', 'Enter'], answer: 2 },
  { name: 'an arrow moves back', keys: ['ArrowLeft', 'Enter'], answer: 0 },
]) {
  test(name, async () => {
    await evaluate('document.activeElement.blur()');
    // Taken before the box is asked for, so that the first Escape below carries a time older than
    // the box. Were it accepted, the first case would answer 0 instead of 1.
    const before = Date.now();
    const answered = boxes.ask(null, BOX);
    await shown('Allow access?');
    await press('Escape', before); // it was meant for what was there then
    await sleep(UNREAD_MS);
    for (const key of keys) await press(key);
    assert.equal(await answered, answer);
    // The cases share one title, so the next one could take this box for its own if it were still
    // there.
    await shown(null);
  });
}

test('boxes wait their turn, a blocking one goes first and stops the messages of pages', async () => {
  const abort = new AbortController();
  const first = boxes.ask(null, { ...BOX, title: 'first', signal: abort.signal });
  const second = boxes.ask(null, { ...BOX, title: 'second' });
  await shown('first');
  // Asked last, yet shown at once: 'first' steps back and returns after the answer, still ahead of
  // 'second'.
  const blocking = boxes.ask(null, { ...BOX, title: 'blocking', blocking: true });
  await shown('blocking');
  assert.equal(gate.isClosed, true);
  await sleep(UNREAD_MS);
  await press('Enter');
  assert.equal(await blocking, 1);
  // `ask` opens the gate again before its promise resolves, so no waiting is needed here.
  assert.equal(gate.isClosed, false);
  await shown('first');
  // Aborting answers with `cancelId`, 0, without any key, and makes room for the next box.
  abort.abort();
  assert.equal(await first, 0);
  await shown('second');
  await sleep(UNREAD_MS);
  await press('Escape');
  assert.equal(await second, 0);
});

test('assistive technology hears what the box asks, and the keyboard returns to where it was', async () => {
  const { protocol, host } = engine;
  const place = engine.openPlace();
  const { sessionId } = await place.open();
  const inView = async (expression: string) =>
    (await protocol.send('Runtime.evaluate', { expression }, sessionId)).result;
  await protocol.send('Page.enable', {}, sessionId);
  await place.watchKeys(sessionId);
  await host.call('showView', place.id, true, 1);
  await inView(`document.body.innerHTML = '<input>'; document.querySelector('input').focus()`);
  const abort = new AbortController();
  const answered = boxes.ask(null, { ...BOX, detail: 'Connection: Work mail', signal: abort.signal });
  await shown('Allow access?');
  const { nodes } = await protocol.send('Accessibility.getFullAXTree', {}, engine.engine.hostTarget.sessionId);
  const dialog = nodes.find((node) => node.role?.value === 'alertdialog');
  // The title serves as the name, and the message together with the detail as the description.
  assert.equal(dialog?.name?.value, 'Allow access?');
  assert.match(dialog?.description?.value, /^Let Notes send message\?\s*Connection: Work mail$/);
  await press('x');
  abort.abort();
  await answered;
  await shown(null);
  await press('y');
  // Exactly 'y': the 'x' pressed while the box was open must not arrive, and the 'y' must,
  // although `press` sends both to the host page's session.
  await until(async () => (await inView('document.querySelector("input").value')).value === 'y');
});

test('the file dialog gives the paths of the chosen files', async () => {
  const { protocol, engine: running } = engine;
  const session = running.hostTarget.sessionId;
  await protocol.send('Page.enable', {}, session);
  // The browser then reports the file dialog as an event instead of opening it, and the test can
  // choose in the user's place.
  await protocol.send('Page.setInterceptFileChooserDialog', { enabled: true }, session);
  // Listens before `openFile` is called, or the event could pass unheard.
  const opened = new Promise<Devtools.Page.FileChooserOpenedEvent>((resolve) => {
    const stop = protocol.listen(session, ({ method, params }) => {
      if (method !== 'Page.fileChooserOpened') return;
      stop();
      resolve(params);
    });
  });
  // An empty object will do, because `openFile` does not use its window.
  const chosen = boxes.openFile({} as AppWindow, { title: 'Open', multiple: true });
  const { mode, backendNodeId } = await opened;
  assert.equal(mode, 'selectMultiple');
  const files = [import.meta.filename, `${import.meta.dirname}/boxes.ts`];
  await protocol.send('DOM.setFileInputFiles', { files, backendNodeId }, session);
  assert.deepEqual(await chosen, files);
});

test('an open box is cancelled when the engine goes', async () => {
  const answered = boxes.ask(null, BOX);
  await shown('Allow access?');
  // The engine gets no chance to say goodbye; the box learns of it from the closed connection and
  // answers with `cancelId`.
  engine.engine.process.kill('SIGKILL');
  assert.equal(await answered, 0);
  await engine.close();
  await start(); // for the other tests
});

async function evaluate(expression: string): Promise<unknown> {
  const params = { expression, returnByValue: true };
  return (await engine.protocol.send('Runtime.evaluate', params, engine.engine.hostTarget.sessionId)).result.value;
}

async function shown(title: string | null): Promise<void> {
  // A missing box gives null, so `shown(null)` waits until none is left.
  await until(async () => (await evaluate('document.querySelector(".box h2")?.textContent ?? null')) === title);
}

/** `at`: when the user pressed it, if the engine hears of it only now. */
async function press(key: string, at = Date.now()): Promise<void> {
  // Return types a carriage return and a single character types itself; Escape, Tab and arrows
  // have no text.
  const text = key === 'Enter' ? '\r' : key.length === 1 ? key : undefined;
  const session = engine.engine.hostTarget.sessionId;
  const params = { key, code: key, text, windowsVirtualKeyCode: { Enter: 13, Escape: 27, Tab: 9 }[key] };
  // The protocol counts time in seconds, `Date.now()` in milliseconds.
  await engine.protocol.send('Input.dispatchKeyEvent', { type: 'keyDown', timestamp: at / 1000, ...params }, session);
  await engine.protocol.send('Input.dispatchKeyEvent', { type: 'keyUp', ...params, text: undefined }, session);
}
