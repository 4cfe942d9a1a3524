/*
 * Drives the demo app's Access pages through a real page: first by keyboard alone, then with
 * clicks that land just as the page changes. One app and one page are started before the tests and
 * shared, so a level set in one test is still in force afterwards. The checks read the page by
 * evaluating source text in it, and the chat serves as proof of what a chosen level does.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { accessibilityProblems } from './driver/accessibility.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

let app: App;
let ui: DrivenPage;

before(async () => {
  app = await startApp({ mode: 'demo' });
  ui = await app.view('http://localhost:');
  await ui.waitFor('document.querySelector("textarea")');
});
after(() => app.stop());

/** Waits until the page has a link or control of this name, and goes on with Tab until that has the focus. */
async function tabTo(name: string): Promise<void> {
  // This is source text, not an element. It is looked up anew at each use, so a list that was
  // redrawn meanwhile is still searched correctly. The name goes between single quotes as it is,
  // so it must not contain one. An aria-label wins over the text.
  const target = `[...document.querySelectorAll('main :is(a, [role=radiogroup])')]
    .find(({ ariaLabel, textContent }) => (ariaLabel ?? textContent) === '${name}')`;
  await ui.waitFor(target);
  for (let stops = 0; stops < 60; stops++) {
    await ui.tab();
    // A radio group does not have the focus itself, one of its radios does, hence contains(),
    // which is also true for a link that is itself focused.
    if (await ui.evaluate(`${target}.contains(document.activeElement)`)) return;
  }
  assert.fail(`Tab does not reach “${name}”`);
}

/**
 * Gives the text around the checked radio, or undefined while none is checked.
 */
const chosen = (control: string) =>
  ui.evaluate(`document.querySelector('[aria-label="${control}"] :checked')?.parentElement.textContent`);

/**
 * Returns once the message is sent, without waiting for an answer, so the caller waits for the
 * outcome it expects.
 */
async function ask(text: string): Promise<void> {
  await ui.click('nav a', 'Chat');
  await ui.click('textarea');
  await ui.type(text);
  await ui.press('Enter');
}

test('by keyboard alone an action is turned off, and the chat asks again only once it may', async () => {
  const action = 'Change virtual files';
  await ui.click('nav a', 'Access');
  await tabTo('Access: App permissions');
  // Removing the focused element drops the focus to the body. The observer looks after each batch
  // of changes below main, and ||= keeps a single loss on record, even if the focus is restored
  // later.
  await ui.evaluate(`new MutationObserver(() => (window.hasLostFocus ||= document.activeElement === document.body))
    .observe(document.querySelector('main'), { childList: true, subtree: true })`);
  // Follows the link that tabTo focused. The observer must be in place before this, or the first
  // change of screen goes unwatched.
  await ui.press('Enter');
  for (const link of ['Chat', '/apps']) {
    await tabTo(link);
    await ui.press('Enter');
  }
  await tabTo(action);
  assert.ok(!(await ui.evaluate('window.hasLostFocus')), 'each screen has the focus as soon as it is there');
  assert.equal(await chosen(action), 'Ask');
  // The arrow only moves the focus to the neighbouring radio, here from Ask to the one with the
  // value off, and Space then chooses it.
  await ui.press('ArrowLeft');
  assert.equal(await chosen(action), 'Ask', 'nothing is chosen in passing');
  await ui.press(' ');
  await ui.waitFor(`document.querySelector('[aria-label="${action}"] [value=off]').checked`);
  assert.deepEqual(await accessibilityProblems(ui), []);
  await ask('Create the chat shell note.');
  // With the action off the request fails outright, and no question is put to the user.
  await ui.waitFor(`document.body.innerText.includes('Failed:')`);

  await ui.click('nav a', 'Access');
  await ui.click('a', 'Filesystem');
  await ui.click('a', '/apps');
  // The same message is sent again after this, and now it leads to a question with an “Allow once”
  // button.
  await ui.click('[aria-label="Chat access to /apps"] label', 'Ask');
  await ui.waitFor(`document.querySelector('[aria-label="Chat access to /apps"] [value=ask]').checked`);
  assert.deepEqual(await accessibilityProblems(ui), []);
  await ask('Create the chat shell note.');
  await ui.click('button', 'Allow once');
  await ui.waitFor(`document.body.innerText.includes('Created the chat shell note.\\n')`);
});

test('a double click on a row chooses nothing on the page that it opens', async () => {
  await ui.click('nav a', 'Access');
  await ui.click('a', 'Filesystem');
  await ui.click('a', '/references');
  // Measures where a radio's label lies on the page behind the row. toJSON() turns the rectangle
  // into a plain object, whose x and y can be handed back to the test.
  const { x, y } = await ui.waitFor<{ x: number; y: number }>(
    `document.querySelector('[aria-label="Chat access to /references"] label')?.getBoundingClientRect().toJSON()`,
  );
  await ui.click('a', 'Filesystem');
  await ui.waitFor(`document.querySelector('ul[aria-label=Filesystem]')`);
  // Clicking a label makes the browser send a second click to its radio. Only that one has a radio
  // as its target, so one choice counts as 1.
  await ui.evaluate(
    `globalThis.choices = 0; addEventListener('click', ({ target }) => target.type === 'radio' && choices++)`,
  );
  await ui.clickAt(x + 10, y + 10);
  await ui.waitFor(`document.querySelector('.levels')`);
  // Same spot, but now the new page's label lies there. The 2 makes this the second half of a
  // double click.
  await ui.clickAt(x + 10, y + 10, 2);
  assert.equal(await ui.evaluate('choices'), 0);
  // Shows that the point does hit a radio, without which the 0 above would prove nothing.
  await ui.clickAt(x + 10, y + 10);
  assert.equal(await ui.evaluate('choices'), 1, 'one click does');
});
