/*
 * Connects accounts in the demo app's Access screen: an AI account that was put off in the first
 * run, and a personal account whose provider later goes away. Scripts set through drive() decide
 * how each sign-in behaves and must be set before it begins, while the clicks and waits follow
 * what the user sees. Both tests share one app and page.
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

/**
 * The values travel as JSON: drive('a', { b: 1 }) runs api.invoke(...["a",{"b":1}]) in the page.
 */
const drive = (...values: unknown[]) => ui.evaluate(`api.invoke(...${JSON.stringify(values)})`);
const shows = (text: string) => ui.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);
/**
 * Gives source text to build a larger expression from. It finds undefined while there is no such
 * row, hence the ?. where it is used.
 */
const rowOf = (name: string) =>
  `[...document.querySelectorAll('[role=dialog] li')].find((it) => it.innerText.startsWith('${name}'))`;

async function isAccessible(): Promise<void> {
  for (const theme of ['light', 'dark']) {
    await ui.evaluate(`document.documentElement.className = '${theme}'`);
    // The theme is the assertion's message, so a failure names it.
    assert.deepEqual(await accessibilityProblems(ui), [], theme);
  }
}

test('who put off the AI account in the first run connects one in Access, and can chat', async () => {
  // The demo has an AI account connected, which has to go before the first run is started over.
  await ui.evaluate(`platform.call('models.disconnect', { connectionId: 'ai:openai-codex:1' })`);
  await drive('test:onboarding_reset');
  await ui.click('input[type=email]');
  await ui.type('ada@example.com');
  await ui.press('Enter');
  await shows('a 6-digit code');
  await ui.type('123456');
  await ui.press('Enter');
  // The order is the path through the app: put the AI account off, leave the first run, then
  // follow the chat's hint to the dialog that adds accounts.
  for (const name of ['Do this later', 'Continue anyway', 'Start chatting', 'Connect an AI account.', 'Add account']) {
    await ui.click('button', name);
  }

  await drive('test:set_provider_login_script', {
    steps: [{ prompt: { type: 'text', message: 'Your workspace' }, expect: 'home' }],
    email: 'ada@example.com',
    plan: 'plus',
  });
  await ui.click('button', 'Connect Codex');
  await shows('Your workspace');
  await isAccessible();
  await ui.type('home');
  await ui.press('Enter');
  await ui.waitFor(`${rowOf('Codex')}?.innerText.includes('1 connected')`);
  await ui.waitFor(`document.activeElement.ariaLabel === 'Add another Codex account'`);
  await isAccessible();

  await ui.press('Escape');
  await shows('ada@example.com · ChatGPT Plus');
  await ui.click('nav a', 'Chat');
  await ui.click('textarea');
  await ui.type('Hello');
  await ui.press('Enter');
  // An echoed message shows that the chat works with the new account.
  await shows('Echo: Hello');
});

test('a personal account is signed in to, and ended after its provider has gone', async () => {
  // With “wait” a sign-in stays open until it is cancelled or test:account_complete ends it. The
  // script is set once and serves both sign-ins below.
  await drive('test:account_script', { outcome: 'wait', subject: 'sam', label: 'sam@example.com' });
  await ui.click('nav a', 'Access');
  // Begun outside the dialog, so the screen itself has to offer the way back to it.
  await ui.evaluate(`platform.call('accounts.signInStart', { providerId: 'example-accounts' })`);
  await ui.click('button', 'View sign-in');
  await isAccessible();
  await ui.click('button', 'Cancel sign-in');
  await ui.waitFor(`!document.querySelector('[role=dialog]') && !document.body.innerText.includes('is waiting.')`);

  await ui.click('button', 'Add account');
  await ui.click('button', 'Sign in to Example accounts');
  await shows('Finish sign-in in your browser, then return here.');
  await drive('test:account_complete');
  await shows('Connected · sam@example.com.');
  // This Escape only leads back to the list of accounts, with the focus on the button for another
  // one. The second Escape closes the dialog.
  await ui.press('Escape');
  await ui.waitFor(`document.activeElement.ariaLabel === 'Add another Example accounts account'`);
  await isAccessible();
  await ui.press('Escape');
  await ui.waitFor(`!document.querySelector('[role=dialog]')`);

  await drive('test:account_remove_provider');
  // With its provider gone, the account is found under a summary that must be opened to reach its
  // button.
  await ui.click('summary');
  await isAccessible();
  await ui.click('button', 'Disconnect account');
  await ui.waitFor(`!document.body.innerText.includes('Saved accounts')`);
});
