import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { accessibilityProblems } from './driver/accessibility.ts';
import { startApp } from './driver/index.ts';

test('a new user signs in by the code, does without an AI account for now, and reaches the chat', async () => {
  await using app = await startApp({ mode: 'start' });
  const page = await app.view('app://local/');
  const shows = (text: string) => page.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);
  const isAccessible = async () => assert.deepEqual(await accessibilityProblems(page), []);
  const codes = () => [...app.output.matchAll(/Your Zivra code is (\d{6})/g)].map(([, code]) => code!);

  await page.click('input[type=email]');
  await isAccessible();
  await page.type('ada@example.com');
  await page.press('Enter');
  await shows('We sent a 6-digit code to ada@example.com');
  while (codes().length === 0) await sleep(10);
  const [code = ''] = codes();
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
  await isAccessible();
  await page.click('button', 'Do this later');
  await page.click('button', 'Continue anyway');
  await page.click('button', 'Start chatting');
  await page.waitFor('document.querySelector("textarea[aria-label=Message]")');
  await shows('Connect an AI account.');
});
