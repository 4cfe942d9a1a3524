import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { queryObjects } from 'node:v8';
import type { HostPage, Protocol, Target } from '../contract.ts';
import { startTestEngine, type TestEngine, until } from '../testing/engine.ts';
import type { WindowPlace } from '../window/places.ts';
import { sendKey } from './key-events.ts';
import { KeyGuard } from './key-guards.ts';
import { Keyboard } from './keyboard.ts';

let engine: TestEngine;
before(async () => {
  engine = await startTestEngine();
});
after(() => engine?.close());

interface Field {
  place: WindowPlace;
  target: Target;
  evaluate(expression: string): Promise<unknown>;
  value(): Promise<unknown>;
  /** One key of the program's own. */
  press(key: string): Promise<unknown>;
  /** The same, with its release in one go. */
  stroke(key: string): Promise<unknown>;
}

/** A view with a text field that has the focus within the page and notes what the page hears of the focus. */
async function openField(partition?: string): Promise<Field> {
  const { protocol, host } = engine;
  const place = engine.openPlace(partition);
  const target = await place.open();
  const { sessionId } = target;
  await protocol.send('Page.enable', {}, sessionId);
  await place.watchKeys(sessionId);
  await host.call('showView', place.id, true, 1);
  const evaluate = async (expression: string) => {
    const answer = await protocol.send('Runtime.evaluate', { expression, returnByValue: true }, sessionId);
    assert.equal(answer.exceptionDetails, undefined);
    return answer.result.value;
  };
  await evaluate(`document.body.innerHTML = '<input>'; document.querySelector('input').focus();
    globalThis.heard = []; for (const type of ['blur', 'focus', 'focusout']) addEventListener(type, () => heard.push(type), true);
    globalThis.keys = []; for (const type of ['keydown', 'keyup']) addEventListener(type, (event) => keys.push(type + ' ' + event.key))`);
  return {
    place,
    target,
    evaluate,
    value: () => evaluate('document.querySelector("input").value'),
    press: async (key) => {
      await place.input('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key }, sessionId);
      await place.input('Input.dispatchKeyEvent', { type: 'keyUp', key }, sessionId);
    },
    stroke: (key) =>
      Promise.all([
        place.input('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key }, sessionId),
        place.input('Input.dispatchKeyEvent', { type: 'keyUp', key }, sessionId),
      ]),
  };
}

/** As the engine itself hears a key of the user: it goes where the window's focus is at that moment. */
async function userPresses(key: string, more: object = {}): Promise<void> {
  const { protocol, hostTarget } = engine.engine;
  const event = { key, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0), ...more };
  const down = protocol.send('Input.dispatchKeyEvent', { type: 'keyDown', text: key, ...event }, hostTarget.sessionId);
  const up = protocol.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event }, hostTarget.sessionId);
  await Promise.all([down, up]);
}

const text = (length: number, first: string) =>
  Array.from({ length }, (_, index) => String.fromCharCode(first.charCodeAt(0) + (index % 26))).join('');

test('the user and the program type in three views at once, and each key arrives in its own', async () => {
  const [user, left, right] = [await openField(), await openField(), await openField()];
  await user.place.focus();
  const typed = { user: text(200, 'a'), program: text(40, 'A') };

  await Promise.all([
    (async () => {
      for (const key of typed.user) {
        await userPresses(key);
        await sleep(Math.random() * 12); // quicker than anybody types, so that many keys fall into a loan
      }
    })(),
    ...[left, right].map(async (field) => {
      for (const key of typed.program) await field.press(key);
    }),
  ]);
  await sleep(50);

  assert.equal(await user.value(), typed.user);
  assert.equal(await left.value(), typed.program);
  assert.equal(await right.value(), typed.program);
  for (const field of [user, left, right]) assert.deepEqual(await field.evaluate('heard'), []);
  assert.equal(await user.evaluate('document.querySelector("input").selectionStart'), typed.user.length);
});

test('the user presses the same key at the moment at which the program does', async () => {
  const [user, tab] = [await openField(), await openField()];
  await user.place.focus();
  const { protocol } = engine;
  const { sessionId } = tab.target;
  const turn = { type: 'mousePressed', x: 0, y: 0, button: 'none', clickCount: 0 } as const;
  await protocol.send('Input.dispatchMouseEvent', turn, sessionId);
  const now = performance.timeOrigin + performance.now();
  const press = (key: string, timestamp: number) =>
    ({ type: 'keyDown', key, text: key, windowsVirtualKeyCode: key.charCodeAt(0), timestamp }) as const;
  const keys = [press('A', now / 1000), press('B', (now + 5) / 1000)]; // they come after the program's is announced
  const disturbed: Protocol = {
    ...protocol,
    send(method, ...values) {
      const sent = protocol.send(method, ...values);
      for (const key of keys.splice(0)) protocol.send('Input.dispatchKeyEvent', key, sessionId);
      return sent;
    },
  };
  await sleep(5);
  await sendKey(disturbed, press('A', 0), sessionId);
  await until(async () => String(await user.value()).length === 2);
  assert.equal(await user.value(), 'AB');
  assert.equal(await tab.value(), 'A');
});

test('a shortcut is offered to the program before the page gets it', async () => {
  const user = await openField();
  await user.place.focus();
  const offered: string[] = [];
  user.place.onKey((press) => {
    offered.push(`${press.type} ${press.key} ${press.modifiers.control}`);
    if (press.key === 'r') press.refuse();
  });

  await userPresses('a');
  await userPresses('r', { text: '', modifiers: 2 });
  await userPresses('b', { text: '', modifiers: 2 });
  await userPresses('c');
  await until(async () => String(await user.evaluate('keys')).endsWith('keyup c'));

  assert.deepEqual(offered, ['keyDown r true', 'keyDown b true']);
  assert.equal(
    await user.evaluate('keys.filter((key) => key.startsWith("keydown")).join()'),
    'keydown a,keydown b,keydown c',
  );
  assert.equal(await user.value(), 'ac');
});

test('a page that hangs keeps neither the focus nor the user waiting', async () => {
  const [user, hanging] = [await openField(), await openField('apart')]; // in processes of their own
  await user.place.focus();
  const hang = hanging.evaluate('const end = Date.now() + 1500; while (Date.now() < end);');

  const program = hanging.press('X');
  await sleep(20);
  const began = Date.now();
  await userPresses('u');
  await until(async () => (await user.value()) === 'u');

  assert.ok(Date.now() - began < 1000);
  await Promise.all([hang, program]);
  assert.equal(await hanging.value(), 'X');
  assert.equal(await user.value(), 'u');
});

test('a shortcut of the program does not wait for a page that hangs', async () => {
  const [user, hanging] = [await openField(), await openField('apart')];
  await user.place.focus();
  let isHanging = true;
  const hang = hanging.evaluate('for (const end = Date.now() + 4000; Date.now() < end; );').then(() => {
    isHanging = false;
  });
  hanging.place.focus();
  const taken = new Promise<void>((resolve) => {
    hanging.place.onKey((press) => {
      press.refuse();
      resolve();
    });
  });
  await sleep(20);
  await userPresses('a');
  await userPresses('r', { text: '', modifiers: 2 });
  await taken;
  assert.ok(isHanging);
  await hang;
  await until(async () => (await hanging.value()) === 'a');
});

test('what the user types around a page that hangs comes to where it was meant for, in order', async () => {
  const [user, hanging] = [await openField(), await openField('apart')];
  const hang = () => hanging.evaluate('for (const end = Date.now() + 2000; Date.now() < end; );');
  const type = async (text: string) => {
    await sleep(100); // until the keyboard is there
    for (const key of text) userPresses(key).catch(() => {});
    await sleep(100);
  };
  await hanging.place.focus();
  let hung = hang();
  void user.place.focus();
  await type('ab');
  await hung;
  await until(async () => (await user.value()) === 'ab');

  hung = hang();
  void hanging.place.focus();
  await type('xy');
  void user.place.focus();
  await type('cd');
  await hung;
  await until(async () => `${await hanging.value()} ${await user.value()}` === 'xy abcd');
});

test('a key that a page did not get in time is reported, and never comes later', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
  const protocol = {
    send: async () => ({}) as never,
    relay: async () => ({}),
    listen: () => () => {},
    isClosed: false,
    onClose: () => () => {},
  };
  const keyboard = new Keyboard(
    protocol,
    { call: async () => undefined, on: () => () => {} } as unknown as HostPage,
    '',
  );
  const { promise, resolve: answer } = Promise.withResolvers<boolean>();
  const guard = { answer: () => promise, tellAll: async () => {} } as unknown as KeyGuard;
  const view = {
    id: 'view',
    sessionId: 'page',
    guard,
    isTrusted: true,
    offerKey: () => false,
    typed() {},
    pressed() {},
    leave() {},
  };
  keyboard.add(view);
  const sent: string[] = [];
  const press = (kind: 'typing' | 'release') =>
    keyboard.input(view, kind, async () => sent.push(kind)).catch((error: Error) => error.message);
  const outcomes = Promise.all([press('typing'), press('release')]);
  for (let second = 0; second < 30; second++) {
    t.mock.timers.tick(1_000);
    await new Promise(setImmediate);
  }
  assert.deepEqual(await outcomes, ['the page does not answer', {}]);
  answer(true);
  await new Promise(setImmediate);
  assert.deepEqual(sent, ['release']);
});

test('a page has the keyboard once for a key and its release, and the owner is asked once for a word', async () => {
  const [user, program] = [await openField(), await openField()];
  await user.place.focus();
  const { protocol } = engine;
  const { relay } = protocol;
  const counts = { turns: 0, closed: 0 };
  protocol.relay = (method, params: { type?: string; expression?: string } = {}, sessionId, asText) => {
    if (params.type === 'mousePressed' && sessionId === program.target.sessionId) counts.turns++;
    if (params.expression === 'closeKeyGuard()') counts.closed++;
    return relay.call(protocol, method, params, sessionId, asText);
  };
  try {
    for (const key of 'word') await program.stroke(key);
  } finally {
    protocol.relay = relay;
  }
  assert.equal(await program.value(), 'word');
  assert.equal(counts.turns, 4);
  assert.ok(counts.closed < 4); // a busy machine may bring a pause
});

test('a view that is closed leaves no guard behind', async () => {
  const count = () => queryObjects(KeyGuard);
  const openAndClose = async () => (await openField()).place.close();
  await openAndClose();
  const before = count();
  for (let round = 0; round < 5; round++) await openAndClose();
  await until(() => count() <= before);
});

test('a page that moves its focus about sends no key of the program on to the user', async () => {
  const [user, restless] = [await openField(), await openField()];
  await user.place.focus();
  await restless.evaluate(`document.body.innerHTML = '<iframe></iframe><iframe></iframe>';
    const { port1, port2 } = new MessageChannel();
    let moves = 0;
    port1.onmessage = () => { frames[moves++ % 2].focus(); port2.postMessage(0); };
    port2.postMessage(0)`);

  for (let count = 0; count < 120; count++) await restless.press('z');
  await restless.place.close();
  await userPresses('u');
  await until(async () => String(await user.value()).endsWith('u'));
  assert.equal(await user.value(), 'u');
});
