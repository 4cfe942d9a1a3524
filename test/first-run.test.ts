import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accessibilityProblems } from './driver/accessibility.ts';
import { startApp } from './driver/index.ts';
import { signInCode } from './sign-in-code.ts';

test('a new user without a keyring hears of it, signs in by the code, and reaches the chat', async () => {
  await using app = await startApp({ mode: 'start', env: { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere' } });
  const page = await app.view('app://local/');
  const shows = (text: string) => page.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);
  const isAccessible = async () => assert.deepEqual(await accessibilityProblems(page), []);

  // With large type.
  await page.send('Emulation.setDeviceMetricsOverride', {
    width: 853,
    height: 533,
    deviceScaleFactor: 1.5,
    mobile: false,
  });
  await page.waitFor(`document.querySelector('.intro .wordmark').getBoundingClientRect().height === 22`);
  await page.send('Emulation.clearDeviceMetricsOverride');

  await page.click('input[type=email]');
  await shows('install gnome-keyring');
  await isAccessible();
  await page.type('ada@example.com');
  await page.press('Enter');
  await shows('One of them shows a 6-digit code for ada@example.com');
  const code = await signInCode(app);
  const wrong = code === '000000' ? '111111' : '000000';
  await page.type(wrong);
  await page.press('Enter');
  await shows('That code is not right or has expired.');
  await isAccessible();
  assert.ok(
    await page.evaluate('[...document.querySelectorAll("button")].find((it) => it.innerText === "Continue").disabled'),
  );

  // The last box has the focus: back through all six, then the right code in one go.
  for (let index = 0; index < wrong.length; index++) await page.press('Backspace');
  await page.type(code);
  await page.press('Enter');
  await shows('Signed in as ada@example.com');
  await shows('install gnome-keyring');
  await isAccessible();
  await page.click('button', 'Do this later');
  await page.click('button', 'Go back', 2); // a double click is for the first button alone
  await page.click('button', 'Continue anyway');
  await page.click('button', 'Start chatting');
  await page.waitFor('document.querySelector("textarea[aria-label=Message]")');
  await shows('Connect an AI account.');
});

test('the keyboard alone leads through the first run, and to the page that is chosen at its end', async () => {
  await using app = await startApp({ mode: 'start' });
  const page = await app.view('app://local/');
  const focused = () =>
    page.evaluate<string>(`(({ ariaLabel, id, textContent }) => ariaLabel ?? (
      document.querySelector('label[for="' + id + '"]')?.textContent || textContent))(document.activeElement)`);
  const tabTo = async (name: string) => {
    const passed: string[] = [];
    while ((await focused()) !== name) {
      assert.ok(passed.length < 12, `Tab leads to ${passed.join(', ')}, not to ${name}`);
      await page.tab();
      passed.push(await focused());
    }
  };
  const isAtStep = (heading: string) =>
    page.waitFor(`document.querySelector('main:has(:focus), main:focus')?.innerText.includes('${heading}')`);

  await page.waitFor(`document.querySelector('[type=email]')`);
  await tabTo('Trouble signing in?');
  await page.press('Enter');
  await isAtStep('I did not get the code');
  await tabTo('Back to sign in');
  await page.press('Enter');
  await isAtStep('Sign in to Zivra');
  await tabTo('Email');
  await page.type('ada@example.com');
  await page.press('Enter');
  await isAtStep('Check your notifications');
  await page.type(await signInCode(app));
  await page.press('Enter');

  await isAtStep('Signed in as ada@example.com');
  await tabTo('Add key');
  await page.press('Enter');
  await page.waitFor(`document.querySelector('[role=dialog] :focus')`);
  await page.press('Enter');
  await page.waitFor(`document.querySelector('[type=password]:focus')`);
  await tabTo('Cancel');
  await page.press('Enter');
  await page.waitFor(`document.querySelector('[role=dialog] :focus:not(button)')`); // the form took its button along
  await page.press('Escape');
  await page.waitFor(`!document.querySelector('[role=dialog]')`);
  await tabTo('Do this later');
  await page.press('Enter');
  await isAtStep('Continue without an AI account?');
  await tabTo('Continue anyway');
  await page.press('Enter');
  await isAtStep('You are ready');
  await tabTo('Browse: Get apps');
  await page.send('Emulation.setCPUThrottlingRate', { rate: 10 }); // as slow as it takes to see the shell come first
  await page.press('Enter');
  await page.waitFor(`document.querySelector('main [aria-current]')?.innerText === 'Marketplace'`);
});
