/*
 * Drives `followCover` with fake elements on one line and frames drawn by hand, and records each
 * change it tells.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { followCover, hideBrowserViewsUnder, isCovered } from './browser-views-hidden.ts';

/** An element that begins at this place of a line and is ten wide. */
function element(left: number) {
  const box = { left, top: 0, bottom: 10, right: left + 10 };
  return Object.assign({ getBoundingClientRect: () => box } as unknown as Element, {
    moveTo: (to: number) => Object.assign(box, { left: to, right: to + 10 }),
  });
}

test('a native view gives way only while something lies over it, wherever both move', () => {
  let draw = () => {};
  // Only the last requested frame is kept, and `draw` runs it.
  Object.assign(globalThis, { requestAnimationFrame: (run: () => void) => (draw = run), cancelAnimationFrame() {} });
  const [page, menu, dialog] = [element(20), element(0), element(15)];
  const steps: boolean[] = [];
  const stop = followCover(page, () => steps.push(isCovered(page)));

  const closeMenu = hideBrowserViewsUnder(menu);
  menu.moveTo(10); // beside the page, edge to edge
  draw();
  assert.deepEqual(steps, []);
  // The menu now spans 11 to 21 and the page 20 to 30, so they overlap by one.
  menu.moveTo(11);
  draw();
  page.moveTo(30);
  draw();
  assert.deepEqual(steps, [true, false]);

  page.moveTo(20);
  draw();
  // No frame is needed here, as opening and closing look at once. The second `closeMenu` must not
  // uncover the page while the dialog lies over it.
  const closeDialog = hideBrowserViewsUnder(dialog);
  closeMenu();
  closeMenu();
  assert.deepEqual(steps, [true, false, true]);
  closeDialog();
  assert.deepEqual(steps, [true, false, true, false]);
  stop();
});
