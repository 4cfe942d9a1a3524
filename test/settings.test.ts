/*
 * Signs in as one user, leaves a draft and a dark theme behind, deletes everything through the
 * Settings screen, and checks that a second user begins with default settings and an empty text
 * box.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startApp } from './driver/index.ts';
import { signInCode } from './sign-in-code.ts';

test('after everything was deleted, the first run says so and the program begins anew', async () => {
  await using app = await startApp({ mode: 'start' });
  const page = await app.view('app://local/');
  const call = (entry: string, args = {}) =>
    page.evaluate<{ result: unknown }>(`platform.call(${JSON.stringify(entry)}, ${JSON.stringify(args)})`);
  await call('zivraAccount.startEmailSignIn', { email: 'ada@example.com' });
  await call('zivraAccount.verifyCode', { code: await signInCode(app) });
  await call('onboarding.complete');

  await page.click('textarea');
  await page.type('Dear Kim');
  await page.click('nav a', 'Settings');
  await page.waitFor(`document.body.innerText.includes('Signed in as ada@example.com')`);
  await page.click('button', 'Dark');
  await page.waitFor(`document.documentElement.className === 'dark'`);
  await page.click('button', 'Delete everything');
  await page.press('Tab'); // from the way out
  await page.press('Enter');

  await page.waitFor(`document.querySelector('.toast')?.innerText === 'All data has been deleted'`);
  await page.waitFor(`document.querySelector('h2')?.innerText === 'Sign in to Zivra'`);
  await page.waitFor(`location.pathname === '/'`);
  // Dark was chosen and shown above, so light in this answer proves that the stored choice went
  // with the rest.
  assert.deepEqual((await call('settings.get')).result, { theme: 'light', keepAwake: true });

  await call('zivraAccount.startEmailSignIn', { email: 'kim@example.com' });
  // The output still holds the first user's code. Asking for two waits until the second is told,
  // and so never sends the old one again.
  await call('zivraAccount.verifyCode', { code: await signInCode(app, 2) });
  await call('onboarding.complete');
  await page.waitFor(`document.querySelector('textarea')`);
  assert.equal(await page.evaluate(`document.querySelector('textarea').value`), '');
});
