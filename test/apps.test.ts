/*
 * Takes one app through its life in the running program: imported from a ZIP, updated, imported
 * again, turned off and on, and removed. After each import the access levels are read back, since
 * what the user switched off must outlast the next version. The steps build on one another, as
 * they start from the screen and the focus the last one left. The helpers make the ZIP, hand it to
 * the file input without a dialog, click sooner than a user could, and flatten the access state to
 * one level for each action.
 */
import assert from 'node:assert/strict';
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { testDefinition, testZip } from '../src/platform/app-host/testing.ts';
import type { AccessState } from '../src/shared/access-state.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

test('an app is installed from a ZIP without one of its resources, updated, turned off and removed', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zivra-zips-'));
  try {
    await using app = await startApp({ mode: 'demo' });
    const ui = await app.view('http://localhost:');
    const shows = (text: string) => ui.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);
    // An element without an `aria-label` is known by its text.
    const hasFocus = (name: string) =>
      ui.waitFor(`(document.activeElement.ariaLabel ?? document.activeElement.textContent) === '${name}'`);
    const importVersion = async (name: string) => {
      const path = await writeZip(join(folder, `${name}.zip`), name);
      await chooseFile(app, path, () => ui.click('button', 'Import ZIP'));
    };

    await ui.waitFor('document.querySelector("textarea")'); // the first screen replaces whatever was opened before it
    await ui.click('nav a', 'Apps');
    await importVersion('Notes');
    await shows('Install Notes');
    await ui.click('button', 'Continue');
    await ui.click('[aria-label="Use Public web"]');
    await ui.click('h3'); // which has the focus only to be read out
    await ui.press('Shift+Tab');
    await hasFocus('Install app');
    // Set up before the install starts, so that the page is already watching when the link
    // appears. The installed screen has to show all the same.
    await clickAsSoonAsThere(ui, '.ready-links a'); // it was meant for "Cancel install"
    await ui.click('button', 'Install app');
    await shows('Notes is installed');
    // `web.read` was switched off before the install, while `notifications.show` was left as it
    // came.
    assert.deepEqual(await levelsOf(ui, 'notes'), { 'web.read': 'off', 'notifications.show': 'ask' });
    await ui.press('Escape');
    await hasFocus('Import ZIP');

    await importVersion('Field notes');
    await shows('Update Field notes');
    await ui.click('button', 'Continue');
    // Nothing has touched this box during the update: it shows the choice made at the install.
    await ui.waitFor(`document.querySelector('[aria-label="Use Public web"]')?.checked === false`);
    await ui.click('[aria-label="Use Notifications"]');
    await ui.click('button', 'Update app');
    await shows('Field notes is installed');
    assert.deepEqual(await levelsOf(ui, 'notes'), { 'web.read': 'off', 'notifications.show': 'off' });
    await ui.click('button', 'Close');

    await importVersion('Field notes');
    await shows('Install Field notes');
    await ui.click('button', 'Continue');
    await ui.click('button', 'Install app');
    await shows('Field notes is installed');
    // No switch was touched this time, so both levels are those from before.
    assert.deepEqual(await levelsOf(ui, 'notes'), { 'web.read': 'off', 'notifications.show': 'off' });
    await ui.click('button', 'Close');

    await ui.click('.app a', 'Field notes');
    await ui.click('button', 'Turn off');
    await shows('Disabled');
    await shows('Shown while the app is on.');
    await hasFocus('Turn on');
    await ui.press('Enter');
    await shows('Ready');
    await ui.click('button', 'Remove…');
    // With the focus on this answer, a stray Enter doesn't remove the app.
    await hasFocus('Keep app');
    await ui.click('button', 'Remove app');
    await ui.waitFor(`location.pathname === '/apps' && !document.body.innerText.includes('Field notes')`);
  } finally {
    await rm(folder, { recursive: true });
  }
});

/** Before anyone could have seen it. */
async function clickAsSoonAsThere(ui: DrivenPage, selector: string): Promise<void> {
  // The observer's callback runs after the document has changed and before the next frame is
  // drawn. It disconnects first, so that changes made by the click can't set off a second one. The
  // selector is put between single quotes and so must not contain any.
  await ui.evaluate(`void new MutationObserver((_, observer) => {
    const element = document.querySelector('${selector}');
    if (!element) return;
    observer.disconnect();
    element.dispatchEvent(new MouseEvent('click', { detail: 1, bubbles: true, cancelable: true }));
  }).observe(document.body, { childList: true, subtree: true })`);
}

async function writeZip(path: string, name: string): Promise<string> {
  // The archives of this test differ in the name they pass here. The app is found under the id
  // `notes` with either name, so the second import is an update.
  const definition = testDefinition({ name, actions: ['web.read', 'notifications.show'] });
  const manifest = { name: 'manifest.json', body: JSON.stringify(definition) };
  await writeFile(path, testZip([manifest, { name: 'view.js', body: '// view.js' }]));
  return path;
}

/** Answers the engine's own dialog for files, which no page can reach. */
async function chooseFile(app: App, path: string, open: () => Promise<void>): Promise<void> {
  // The input that would open the dialog is caught instead: its `click` just stores it. This must
  // be in place before `open` runs, and `chooser` starts as null so that the input of an earlier
  // import isn't taken for the new one.
  const window = await app.window();
  await window.evaluate(`{
    globalThis.chooser = null;
    HTMLInputElement.prototype.click = function () { globalThis.chooser = this; };
  }`);
  await open();
  await window.waitFor('chooser');
  // The raw protocol call gives a handle to the element, which the next command needs to find it.
  const { result } = await window.send('Runtime.evaluate', { expression: 'chooser' });
  await window.send('DOM.setFileInputFiles', { files: [path], objectId: result.objectId! });
}

async function levelsOf(ui: DrivenPage, appId: string): Promise<Record<string, string>> {
  const { apps } = await ui.evaluate<AccessState>(
    `new Promise((resolve) => platform.watch('access.state', {}, resolve, () => {}))`,
  );
  // An app that isn't listed gives an empty object. Where rows repeat an action, the last level
  // wins.
  const rows = apps.find(({ id }) => id === appId)?.connectors.flatMap((it) => it.rows) ?? [];
  return Object.fromEntries(rows.flatMap(({ actions }) => actions.map((it) => [it.actionId, it.level])));
}
