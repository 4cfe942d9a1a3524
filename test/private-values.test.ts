/*
 * Lets a scripted model ask for three tools in turn, each with placeholders for private values in
 * its arguments, and reads the request that the user sees. Each request is declined, and the next
 * message waits until the chat is idle again.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { startApp } from './driver/index.ts';

const LIMIT_MS = 40_000;

test('a private value leaves in an address or a search only when the user allows it, and is a bar until then', async () => {
  const env = {
    ZIVRA_DEMO: '1', // with its made-up profile
    NODE_OPTIONS: `--import=${join(import.meta.dirname, 'scripted-model.ts')}`,
  };
  await using app = await startApp({ mode: 'demo', env });
  const ui = await app.view('http://localhost:');
  const send = async (text: string) => {
    await ui.click('textarea');
    await ui.send('Input.insertText', { text });
    await ui.press('Enter');
  };
  const isIdle = '!document.querySelector(".request") && document.querySelector(`[aria-label="Send message"]`)';
  // Two placeholders stand back to back between other letters, so two bars show that each was
  // found by itself.
  const url = new URL(
    '/fixtures/chat-citation.html?to=x__PII_EMAIL____PII_PHONE__x',
    await ui.evaluate('location.href'),
  );
  for (const { call, bars } of [
    { call: `open_page ${JSON.stringify({ url })}`, bars: 2 },
    { call: `browser_inspect ${JSON.stringify({ url })}`, bars: 2 },
    { call: 'web_search {"query":"where is __PII_FULL_NAME__"}', bars: 1 },
  ]) {
    await send(call);
    const shown = await ui.waitFor<string>('document.querySelector(".request")?.innerText', LIMIT_MS);
    assert.match(shown, /Send the private details hidden below to the internet\./);
    // Neither the real name nor the raw placeholder may be readable while the user decides.
    assert.doesNotMatch(shown, /avery|lindgrove|__PII_/i);
    assert.equal(await ui.evaluate('document.querySelectorAll(".request .hidden-detail").length'), bars, call);
    await ui.click('.request button', "Don't allow");
    await ui.waitFor(isIdle, LIMIT_MS);
  }
});
