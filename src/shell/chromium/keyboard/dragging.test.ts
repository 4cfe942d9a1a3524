import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { after, before, test } from 'node:test';
import type { Page } from '../../types.ts';
import type { TestDisplay } from '../testing/display.ts';
import { until } from '../testing/engine.ts';
import { evaluate, type TestPages } from '../testing/pages.ts';
import { openTestWindow, type TestWindow } from '../testing/window.ts';
import type { ChromiumView } from '../window/view.ts';

const skip = process.platform !== 'linux';

let window: TestWindow;
let display: TestDisplay;
let shell: TestPages;

before(async () => {
  if (skip) return;
  window = await openTestWindow(answer);
  ({ display, shell } = window);
});
after(() => window?.close());

/** Everything that can be dragged, one below the other in rows of 50 pixels, and a place to drop it. */
function answer(_: IncomingMessage, response: ServerResponse): void {
  response.writeHead(200, { 'content-type': 'text/html' }).end(`<!doctype html>
    <style>
      body { margin: 0; font: 20px/50px monospace }
      body > * { display: block; box-sizing: border-box; width: 280px; height: 50px; margin: 0; font: inherit }
    </style>
    <input id="first" value="dragged">
    <input id="second">
    <img src="data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg' width='280' height='50'/>">
    <a href="/link">link link link link</a>
    <p draggable="true">draggable draggable</p>
    <div id="scroller" style="overflow-y: scroll; height: 100px"><div style="height: 200px"></div></div>
    <input id="slider" type="range" value="0">
    <p id="text">selected selected</p>
    <div id="target">here</div>
    <script>
      dropped = over = '', typed = 0;
      target.ondragover = (event) => event.preventDefault();
      addEventListener('dragover', ({ target }) => (over = target.id));
      target.ondrop = (event) => (event.preventDefault(), dropped = event.dataTransfer.types.join() || 'nothing');
      addEventListener('click', (event) => (isClicked = true, event.preventDefault()));
      addEventListener('keydown', () => typed++);
    </script>`);
}

const open = (partition?: string) => window.open('/', partition);
const click = (view: ChromiumView) => window.click(view, 150, 425);

type Place = readonly [view: ChromiumView, x: number, y: number];

/** A drag that has begun gets there within this time, also on a busy machine. */
const REACH_LIMIT_MS = 10_000;

/**
 * By the user, after `prepare`. It goes on at its end until the page there has noticed it, and for another moment: on a busy
 * machine the engine, also without this program, loses what is let go at the first sign. It seems to pass the page's answer
 * on late. There, a press now and then begins no drag at all, and the user takes hold again.
 */
async function drag(from: Place, to: Place, reached: string, prepare = '0'): Promise<void> {
  const [start, end] = [window.onScreen(...from), window.onScreen(...to)];
  const goOn = () => display.input('mousemove_relative', 1, 0, 'sleep', 0.05, 'mousemove', ...end, 'sleep', 0.05);
  const isReached = async () => {
    await goOn();
    return evaluate(to[0].page, `Boolean(${reached})`);
  };
  for (let attempt = 1; attempt <= 3; attempt++) {
    await evaluate(from[0].page, `${prepare}, 0`);
    await display.input('mousemove', ...start, 'mousedown', 1);
    for (let step = 1; step <= 10; step++) {
      const [x, y] = [0, 1].map((axis) => Math.round(start[axis]! + ((end[axis]! - start[axis]!) * step) / 10));
      await display.input('mousemove', x!, y!, 'sleep', 0.02);
    }
    const deadline = Date.now() + REACH_LIMIT_MS;
    let hasReached = await isReached();
    while (!hasReached && Date.now() < deadline) hasReached = await isReached();
    if (hasReached) await goOn();
    await display.input('mouseup', 1);
    if (hasReached) return;
  }
  assert.fail('the drag never got there');
}

const mouse = (page: Page, type: string, x: number, y: number) =>
  page.debugger.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons: 1, clickCount: 1 });

/** The program clicks and types in the page until `stop`, which makes sure that it has. */
async function work(page: Page): Promise<{ stop(): Promise<void> }> {
  await evaluate(page, 'typed = 0');
  let isOver = false;
  const working = (async () => {
    while (!isOver) {
      await mouse(page, 'mousePressed', 150, 75);
      await mouse(page, 'mouseReleased', 150, 75);
      await page.debugger.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'P', text: 'P' });
      await page.debugger.send('Input.dispatchKeyEvent', { type: 'keyUp', key: 'P' });
    }
  })();
  return {
    async stop() {
      isOver = true;
      await working;
      assert.notEqual(await evaluate(page, 'typed'), 0);
    },
  };
}

const isOver = (id: string) => `over === "${id}"`;
const toTarget = { to: [40, 475], reached: isOver('target'), done: 'dropped' } as const;
const drags: {
  name: string;
  from: readonly [number, number];
  to: readonly [number, number];
  prepare?: string;
  /** Before the button is let go. */
  reached?: string;
  done: string;
}[] = [
  {
    name: 'selected text within its field',
    prepare: 'first.focus(), first.setSelectionRange(0, 3)',
    from: [15, 25],
    to: [200, 25],
    reached: isOver('first'),
    done: 'first.value === "ggeddra"',
  },
  {
    name: 'selected text to another field',
    prepare: 'first.value = "dragged", first.focus(), first.select()',
    from: [40, 25],
    to: [40, 75],
    reached: isOver('second'),
    done: 'second.value === "dragged"',
  },
  { name: 'an image', from: [40, 125], ...toTarget },
  { name: 'a link', from: [40, 175], ...toTarget },
  { name: 'an element that can be dragged', from: [40, 225], ...toTarget },
  { name: 'a scrollbar', from: [273, 285], to: [273, 320], done: 'scroller.scrollTop > 0' },
  { name: 'a slider', from: [8, 375], to: [200, 375], done: 'slider.value > 50' },
  { name: 'over text, which selects it', from: [5, 425], to: [200, 425], done: 'String(getSelection()).length > 5' },
];

test('the user drags whatever can be dragged while the program works elsewhere', { skip }, async (t) => {
  t.after(window.closeViews);
  const [user, tab] = [await open(), await open()];
  await click(user);
  const { stop } = await work(tab.page);
  for (const { name, from, to, prepare = '0', done, reached = done } of drags) {
    await t.test(name, async () => {
      await drag([user, ...from], [user, ...to], reached, `dropped = over = '', ${prepare}`);
      await until(() => evaluate(user.page, `Boolean(${done})`));
      await click(user); // the view goes on
    });
  }
  await stop();
});

test("a drag that the engine takes for the program's does not freeze the view", { skip }, async (t) => {
  t.after(window.closeViews);
  const user = await open();
  await click(user);
  const press = { type: 'mousePressed', x: -1, y: -1, button: 'none', clickCount: 0 } as const;
  await evaluate(user.page, 'begun = false, addEventListener("dragstart", () => (begun = true)), 0');
  const { protocol } = shell.engine;
  const { targetInfos } = await protocol.send('Target.getTargets', { filter: [{}] });
  const { targetId } = targetInfos.find(({ url }) => url.startsWith(shell.site))!;
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  await protocol.send('Input.dispatchMouseEvent', press, sessionId);
  const [x, y] = window.onScreen(user, 40, 175);
  await display.input('mousemove', x, y, 'mousedown', 1, 'mousemove', x + 10, y, 'mousemove', x + 30, y, 'sleep', 0.1);
  await until(() => evaluate(user.page, 'begun'));
  await display.input('mouseup', 1);
  await protocol.send('Input.dispatchMouseEvent', { ...press, type: 'mouseReleased' }, sessionId);
  await click(user);
});

test('the user drags from one view to another', { skip }, async (t) => {
  t.after(window.closeViews);
  const [first, second] = [await open('persist:test'), await open('persist:apart')];
  const { stop } = await work((await open()).page);
  for (const [from, to] of [
    [first, second],
    [second, first],
  ] as const) {
    await click(from);
    await drag([from, 40, 175], [to, ...toTarget.to], toTarget.reached);
    await until(() => evaluate(to.page, 'dropped !== ""'));
    await click(to);
  }
  await stop();
});

test('the program drags while the user has the keyboard elsewhere', { skip }, async (t) => {
  t.after(window.closeViews);
  const [user, { page }] = [await open(), await open()];
  await click(user);
  await evaluate(user.page, 'first.focus(), first.select()');
  for (const { from, to, done, reached = done } of drags.slice(3)) {
    await evaluate(page, 'dropped = over = "", 0');
    await mouse(page, 'mousePressed', ...from);
    for (let step = 1; step <= 10; step++) {
      const [x, y] = [0, 1].map((axis) => from[axis]! + ((to[axis]! - from[axis]!) * step) / 10);
      await mouse(page, 'mouseMoved', x!, y!);
    }
    await until(async () => {
      await mouse(page, 'mouseMoved', ...to);
      return evaluate(page, `Boolean(${reached})`);
    });
    await mouse(page, 'mouseReleased', ...to);
    await until(() => evaluate(page, `Boolean(${done})`));
  }
  await display.input('type', 'typed');
  await until(() => evaluate(user.page, 'first.value === "typed"'));
});
