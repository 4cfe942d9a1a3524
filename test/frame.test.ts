/*
 * Checks the frame around the apps in one demo app that is started once: the weight of the first
 * screen, where addresses lead, the theme and the menu in a small window. The tests share a single
 * page and run in order, and each finds the page as the one before left it. The script size is
 * therefore measured first, while only the first screen has been opened.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { after, test } from 'node:test';
import { gzipSync } from 'node:zlib';
import { startApp } from './driver/index.ts';

const app = await startApp({ mode: 'demo' });
after(() => app.stop());
const ui = await app.view('http://localhost:');

test('the first screen needs less than 400 KB of compressed script', async () => {
  await ui.waitFor('document.querySelector("textarea")');
  // The browser's own list of what it loaded names the scripts, so chunks that wait for another
  // screen do not count.
  const scripts = await ui.evaluate<string[]>(`performance.getEntriesByType('resource')
    .map(({ name }) => new URL(name).pathname)
    .filter((path) => path.endsWith('.js'))`);
  const sizes = scripts.map((path) => gzipSync(readFileSync(new URL(`../ui/build${path}`, import.meta.url))).length);
  const size = sizes.reduce((sum, it) => sum + it, 0);
  // With no script found the sum would be 0 and pass the limit unnoticed, hence the lower bound.
  assert.ok(size > 0 && size < 400_000, `${size} bytes`);
});

test('every address leads to a screen without a step in the history', async () => {
  const chat = /^\/chat\/[\w-]+$/;
  const cases = [
    { from: '/', to: chat },
    { from: '/phone-chat', to: chat },
    { from: '/items/42', to: chat },
    { from: '/no/such/page', to: chat },
    { from: '/profile', to: /^\/apps\/profile\/main$/ },
    { from: '/access', to: /^\/access\/resources$/ },
  ];
  // `location.replace` adds no entry itself, so a greater length at the end means that the app
  // pushed one while redirecting.
  const steps = await ui.evaluate('history.length');
  for (const { from, to } of cases) {
    await ui.evaluate(`void location.replace(${JSON.stringify(from)})`);
    // A regular expression turns into its own literal, so the page runs for example
    // `/^\/access\/resources$/.test(location.pathname)`.
    await ui.waitFor(`${to}.test(location.pathname)`);
  }
  assert.equal(await ui.evaluate('history.length'), steps);
});

test('a page that is chosen while the chats are loading stays', async () => {
  // The click has to happen inside the page, in the frame after the link appears, to fall into the
  // time of loading. The observer stops first, so that it clicks once.
  const source = `new MutationObserver((_, observer) => {
    const link = document.querySelector('nav a[href="/settings"]');
    if (!link) return;
    observer.disconnect();
    requestAnimationFrame(() => link.click());
  }).observe(document, { childList: true, subtree: true })`;
  await ui.send('Page.enable');
  const { identifier } = await ui.send('Page.addScriptToEvaluateOnNewDocument', { source });
  await ui.evaluate(`void location.replace('/chat')`);
  await ui.waitFor(`document.querySelector('h1')?.textContent === 'Settings'`);
  // Otherwise each later load, such as the reloads of the theme test, would jump to the settings
  // too.
  await ui.send('Page.removeScriptToEvaluateOnNewDocument', { identifier });
});

test('the page follows the theme of the system until the user chooses one', async () => {
  const systemTheme = (value: string) =>
    ui.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] });
  const choose = async (theme: string) => {
    await ui.evaluate(`platform.call('settings.update', { settings: { theme: '${theme}', keepAwake: true } })`);
    await ui.evaluate('location.reload()');
    // The reloaded page must have its local copy of the choice before the theme is judged.
    await ui.waitFor(`localStorage.getItem('zivra-theme') === '${theme}'`);
  };
  const showsTheme = (theme: string) => ui.waitFor(`document.documentElement.className === '${theme}'`);

  await systemTheme('dark');
  await choose('system');
  await showsTheme('dark');
  // No reload here: a page that follows the system has to change while it is open. After that, a
  // chosen dark must win over a light system.
  await systemTheme('light');
  await showsTheme('light');
  await choose('dark');
  await showsTheme('dark');
});

test('with large type in a low window, the menu still shows an app', async () => {
  await ui.send('Emulation.setDeviceMetricsOverride', {
    width: 450,
    height: 300,
    deviceScaleFactor: 2,
    mobile: false,
  });
  await ui.click('button', 'Open navigation menu');
  // The link must be what lies on top at its own middle. If it is covered, or scrolled out of the
  // window, the element found there is another or null, and the wait goes on.
  await ui.waitFor(`(() => {
    const app = document.querySelector('.layer-panel .rail-apps a');
    const { x, y, width, height } = app?.getBoundingClientRect() ?? {};
    return app?.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  })()`);
});
