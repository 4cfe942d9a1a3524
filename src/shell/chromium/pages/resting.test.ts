/*
 * Checks that a page and its frame of another site stop drawing while nobody sees them, and that
 * they wake when needed. Both run the same script, which counts drawn pictures and timer ticks;
 * the tests read the counters twice and compare. They share one view and depend on their order:
 * the first leaves it hidden, which is where the second begins.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../testing/engine.ts';
import { evaluate, startTestPages, type TestPages } from '../testing/pages.ts';
import type { ChromiumView } from '../window/view.ts';

/**
 * A page cannot read the variables of a frame from another site, so the frame is asked by message
 * and sends its counters back. That answer also reaches `onmessage` here, which ignores it because
 * it is not `look`.
 */
const MOVING = `<!doctype html><script>
  drawn = ticks = 0;
  (function draw() { drawn++; requestAnimationFrame(draw); })();
  setInterval(() => ticks++, 10);
  look = () => [document.visibilityState, drawn, ticks];
  onmessage = ({ data, source }) => data === 'look' && source.postMessage(look(), '*');
  lookInFrame = () => new Promise((resolve) => {
    addEventListener('message', ({ data }) => resolve(data), { once: true });
    frames[0].postMessage('look', '*');
  });
  onmousemove = () => { isTouched = true; };
</script>`;

let shell: TestPages;
let view: ChromiumView;

// The frame is added for `/` alone, or `/inner` would contain another. Loading by `localhost`
// matters, as `other.` can be put before that name but not before an IP address.
before(async () => {
  shell = await startTestPages(({ url, headers }, response) => {
    const frame = url === '/' ? `<iframe src="http://other.${headers.host}/inner"></iframe>` : '';
    response.writeHead(200, { 'content-type': 'text/html' }).end(MOVING + frame);
  });
  view = shell.openView();
  view.setBounds({ x: 0, y: 0, width: 800, height: 600 });
  await view.page.load(shell.site.replace('127.0.0.1', 'localhost'));
});
after(() => shell.close());

/** Of the page and its frame of another site: whether it is visible, how often it has drawn, how often its timer came. */
const look = () => evaluate(view.page, 'lookInFrame().then((inner) => [look(), inner])') as Promise<Look[]>;
type Look = ['visible' | 'hidden', number, number];

const drawn = async () => (await look()).map(([, count]) => count);
const ticks = async () => (await look()).map(([, , count]) => count);

async function becomes(state: 'visible' | 'hidden'): Promise<void> {
  await until(async () => (await look()).every(([it]) => it === state));
}

// The steps build on each other, so their order counts.
test('a page rests with its frames while nobody sees it, unless it is wanted awake', async () => {
  const steps: { name: string; step?: () => void; isAwake: boolean }[] = [
    { name: 'not shown yet', isAwake: false },
    { name: 'wanted awake', step: () => view.page.setThrottling(false), isAwake: true },
    { name: 'no longer wanted', step: () => view.page.setThrottling(true), isAwake: false },
    { name: 'shown', step: () => view.setOrder(1), isAwake: true },
    { name: 'hidden again', step: () => view.setVisible(false), isAwake: false },
  ];
  for (const { name, step, isAwake } of steps) {
    step?.();
    await becomes(isAwake ? 'visible' : 'hidden');
    const before = await drawn();
    const hasDrawn = async () => (await drawn()).every((count, index) => count > before[index]!);
    if (isAwake) await until(hasDrawn);
    else {
      // At rest the counters must be exactly equal after 300 ms, for page and frame alike.
      await sleep(300);
      assert.deepEqual(await drawn(), before, name);
    }
  }
  // The engine slows timers down after a while.
  await until(async () => {
    // Awake, a timer of 10 ms would come about 50 times in 500 ms; at most 2 more show that it is
    // slowed.
    const before = await ticks();
    await sleep(500);
    return (await ticks()).every((count, index) => count <= before[index]! + 2);
  });
});

test('a page at rest wakes for a picture and for an input', async () => {
  await becomes('hidden');
  const picture = await view.page.capture();
  // A PNG holds its width at byte 16 and its height at byte 20, so the picture must have the full
  // size of the view.
  assert.deepEqual([picture.readUInt32BE(16), picture.readUInt32BE(20)], [800, 600]);
  await becomes('hidden');
  // The point lies outside the small frame, so the outer page hears the move. `isTouched` does not
  // exist before that.
  await view.page.debugger.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 400, y: 300 });
  assert.equal(await evaluate(view.page, 'isTouched'), true);
  await becomes('hidden');
});
