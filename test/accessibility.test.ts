/*
 * Looks for accessibility problems in the demo app, in the light and the dark theme: on its main
 * screens, in what its buttons open, in a chat answer and in the pending requests. The tests share
 * one page and run in order, so each first brings the page to where it needs it and closes what it
 * opened. Some tests are made from lists, one for each entry.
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
  // What is half faded in has too little contrast.
  const features = [{ name: 'prefers-reduced-motion', value: 'reduce' }];
  await ui.send('Emulation.setEmulatedMedia', { features });
  await ui.waitFor('document.querySelector("textarea")');
});
after(() => app.stop());

/**
 * Gathers the problems of both themes before anything is asserted, so one failure shows them all,
 * each with its theme in front, as in “dark: …”. The page is left in the dark theme.
 */
async function problemsInBothThemes(): Promise<string[]> {
  const problems: string[] = [];
  for (const theme of ['light', 'dark']) {
    await ui.evaluate(`document.documentElement.className = '${theme}'`);
    problems.push(...(await accessibilityProblems(ui)).map((it) => `${theme}: ${it}`));
  }
  return problems;
}

/** Does nothing in a chat, since its page would be drawn anew. */
const openChat = async () => {
  // At /settings this clicks the link, and at /chat/ followed by anything it does not.
  if (await ui.evaluate(`!location.pathname.startsWith('/chat/')`)) await ui.click('nav a', 'Chat');
  await ui.waitFor('document.querySelector("textarea")');
};

const send = async (text: string) => {
  await ui.click('textarea');
  await ui.type(text);
  await ui.press('Enter');
};

/**
 * Each path is the start of the address that the link leads to, so what follows it may vary.
 */
const screens = [
  { link: 'Chat', path: '/chat/' },
  { link: 'Apps', path: '/apps' },
  { link: 'Access', path: '/access/' },
  { link: 'Phone', path: '/remote-access' },
  { link: 'Settings', path: '/settings' },
];
for (const { link, path } of screens) {
  test(`the screen behind “${link}” is accessible`, async () => {
    await ui.click('nav a', link);
    // Both halves are needed: the heading alone could still be that of the screen before, and the
    // address alone says nothing about what is drawn.
    await ui.waitFor(`location.pathname.startsWith('${path}') && document.querySelector('h1')`);
    assert.deepEqual(await problemsInBothThemes(), []);
  });
}

/**
 * These are compared with the start of a button's aria-label, so the label may go on after them.
 */
const popovers = ['Add a source', 'Model and effort', 'New tab'];
for (const name of popovers) {
  test(`what “${name}” opens is accessible`, async () => {
    await openChat();
    await ui.click(`button[aria-label^="${name}"]`);
    await ui.waitFor('document.querySelector(":is(.popover, .menu)")');
    assert.deepEqual(await problemsInBothThemes(), []);
    // Without closing it and waiting for that, the next test's wait would be met by this popover
    // instead of its own.
    await ui.press('Escape');
    await ui.waitFor('!document.querySelector(":is(.popover, .menu)")');
  });
}

test('an answer is accessible with its tool calls opened', async () => {
  await openChat();
  await send('Record the chat plan.');
  await ui.waitFor(`document.body.innerText.includes('Recorded the chat plan.')`);
  // The text can be on the page before the turn is over, so this also waits for the announcement
  // to screen readers.
  await ui.waitFor(`document.querySelector('.sr-only[role="status"]').textContent === 'Zivra has answered.'`);
  // What a closed details element holds is not rendered, so it has to be opened before the check
  // can cover it.
  await ui.click('.tool summary');
  await ui.waitFor(`document.querySelector('.tool[open]')`);
  assert.deepEqual(await problemsInBothThemes(), []);
});

test('requests that wait are answered from the title bar, by keyboard', async () => {
  await openChat();
  await send('Ask a question and save a profile note.');
  await ui.click('button', 'Open pending requests');
  // The focus must have arrived in the panel before any key is pressed, or the key would go to the
  // page behind it.
  await ui.waitFor(`document.activeElement.textContent === 'Close'`);
  assert.deepEqual(await problemsInBothThemes(), []);
  await ui.press('Escape');
  await ui.waitFor(`!document.querySelector('.activity')`);
  await ui.press('Enter'); // the button that opened them has the focus again
  await ui.waitFor(`document.activeElement.textContent === 'Close'`);

  // One Tab leads from Close to the answer field, which is why the wait above has to come first.
  await ui.press('Tab');
  await ui.type('Blue');
  await ui.press('Enter');
  await ui.waitFor(`document.querySelector('.activity').innerText.includes('No pending requests.')`);
  await ui.click('.activity button', 'Close');
  await ui.waitFor(`!document.querySelector('.activity')`);
  assert.deepEqual(await problemsInBothThemes(), []);
});
