/*
 * Drives a board of controls inside a page of the demo program and checks focus, toasts, reduced
 * motion and accessibility. One program and one page serve all the tests: the board's script is
 * put into the page once, and before each test the board is shown again with motion allowed.
 * Strings given to `evaluate` and `waitFor` run in the page, the rest runs in Node.
 */
import assert from 'node:assert/strict';
import { after, before, beforeEach, test } from 'node:test';
import { buildBoard } from './build-board.ts';
import { accessibilityProblems } from './driver/accessibility.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

let app: App;
let ui: DrivenPage;

before(async () => {
  app = await startApp({ mode: 'demo' });
  ui = await app.view('http://localhost:');
  // The styles are those of the interface around it.
  await ui.evaluate((await buildBoard('kit/testing-board.tsx', 'board')).script);
});
after(() => app.stop());

// The emulated preference stays with the page after a test. Without this reset the tests after the
// one for reduced motion would run without motion too.
beforeEach(async () => {
  await preferReducedMotion(false);
  await ui.evaluate('board.showBoard()');
  await ui.waitFor('document.querySelector("main h1")');
});

/**
 * The label goes before the text, since an input has no text of its own.
 */
const focused = `(document.activeElement.ariaLabel ?? document.activeElement.textContent.trim())`;
const waitForFocus = (name: string) => ui.waitFor(`${focused} === ${JSON.stringify(name)}`);
const areViewsHidden = 'board.isAnythingFloating()';

function preferReducedMotion(isReduced: boolean): Promise<void> {
  const value = isReduced ? 'reduce' : 'no-preference';
  return ui.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-reduced-motion', value }] });
}

test('a dialog keeps the keyboard inside, answers Escape alone and gives the focus back', async () => {
  await ui.click('button', 'Open form');
  await waitForFocus('Answer'); // the button before it is not rendered
  assert.equal(await ui.evaluate(areViewsHidden), true);

  await ui.press('Shift+Tab');
  assert.equal(await ui.evaluate('document.activeElement.value'), 'ask', 'backwards from the first to the last');
  await ui.press('Tab');
  await waitForFocus('Answer');

  await ui.clickAt(5, 5);
  await waitForFocus('Answer');

  // The second dialog lies over the form and has two stops, so two Tabs lead from Cancel to
  // Confirm and back. Escape then closes this one alone, and the focus returns to the button in
  // the form that opened it.
  await ui.click('.modal button', 'Remove');
  await waitForFocus('Cancel');
  await ui.press('Tab');
  await waitForFocus('Confirm');
  await ui.press('Tab');
  await waitForFocus('Cancel');
  await ui.press('Escape');
  await waitForFocus('Remove');
  assert.equal(await ui.evaluate(areViewsHidden), true, 'the form still lies over the page');

  // A disabled button cannot keep the focus. The dialog itself has to take it, so that the next
  // Escape still starts from inside.
  await ui.evaluate('void (document.activeElement.disabled = true)');
  await ui.waitFor('document.activeElement.matches(".dialog")');
  await ui.press('Escape');
  await waitForFocus('Open form');
  assert.equal(await ui.evaluate(areViewsHidden), false);
  await ui.waitFor('!document.querySelector(".modal")');
});

test('a toast shown again starts anew, alone, and stays its whole time', async () => {
  // The whole sequence runs in the page, so the way between Node and the page does not count as
  // time. `toasts` is a live collection: its length changes without a new query.
  const shownFor = await ui.evaluate<number>(`(async () => {
    const button = [...document.querySelectorAll('button')].find((it) => it.textContent === 'Show toast');
    const toasts = document.getElementsByClassName('toast');
    const until = async (isSo) => {
      while (!isSo()) await new Promise(requestAnimationFrame);
    };
    button.click();
    await until(() => toasts.length === 1);
    const [first] = toasts;
    const start = performance.now();
    button.click();
    await until(() => !first.isConnected);
    await until(() => toasts.length === 1);
    await until(() => toasts.length === 0);
    return performance.now() - start;
  })()`);
  assert.ok(shownFor >= 1000, `gone after ${shownFor} ms`);
});

test('with reduced motion everything is there at once', async () => {
  await preferReducedMotion(true);
  // Two nested frames let the page draw once after the clicks. A movement still under way would
  // show as an opacity below 1 or as a mark away from the left edge of its parent.
  const moved = await ui.evaluate(`(async () => {
    const drawn = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
    const click = (name) => [...document.querySelectorAll('button')].find((it) => it.textContent === name).click();
    click('Second');
    click('Open form');
    await drawn();
    const mark = document.querySelector('.motion-selection');
    const { opacity } = getComputedStyle(document.querySelector('.dialog'));
    return { isThere: mark.getBoundingClientRect().x === mark.parentElement.getBoundingClientRect().x, opacity };
  })()`);
  assert.deepEqual(moved, { isThere: true, opacity: '1' });
  await ui.press('Escape');
  await ui.waitFor('!document.querySelector(".modal")');
});

for (const theme of ['light', 'dark']) {
  test(`the controls are accessible in the ${theme} theme`, async () => {
    await ui.evaluate(`document.documentElement.className = '${theme}'`);
    assert.deepEqual(await accessibilityProblems(ui), []);
    await ui.click('button', 'Open form');
    await ui.click('.modal button', 'Remove');
    await waitForFocus('Cancel');
    assert.deepEqual(await accessibilityProblems(ui), []);
  });
}
