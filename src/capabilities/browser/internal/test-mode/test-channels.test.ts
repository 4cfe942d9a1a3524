/*
 * Drives the test-mode channels end to end, with a real engine showing pages of a small local
 * site. One engine and one tab manager are set up before the tests and shared by them, and the
 * reset after each test closes its tabs. The first test follows tabs from opening to closing, the
 * second clicks in the form and compares the two ways of reading it.
 */
import assert from 'node:assert/strict';
import { after, afterEach, before, test } from 'node:test';
import { createTestContext } from '../../../../platform/context/testing.ts';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import type { TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { createAgentHolds } from '../agent-holds.ts';
import type { TabManager } from '../tab-manager.ts';
import { startTestTabs } from '../testing-tabs.ts';
import { setupBrowserTestMode } from './test-channels.ts';

const PANE = { x: 0, y: 0, width: 800, height: 600 };
/**
 * The controls differ in what names them: a label with for, a wrapping label, an aria-label, a
 * placeholder, a name, or nothing. The hidden paragraph gives a mouse nothing to hit, and the tall
 * div makes the page higher than the 600 pixels of the pane.
 */
const FORM = `<!doctype html><title>Form</title>
  <label for="mail"> Your
    e-mail </label><input id="mail" type="email" value="a@example.com" placeholder="Mail">
  <label>Country <select name="country"><option value="pe">Peru</option></select></label>
  <label><input type="checkbox" name="news" checked> News</label>
  <label>Motive <textarea>Curious</textarea></label>
  <label for="odd:id"></label><input id="odd:id" aria-label="Odd" name="odd">
  <input name="plain" placeholder=" Any  thing "><input type="hidden" name="token"><select></select>
  <button onclick="document.title = 'Sent'">Send it</button>
  <p id="flat" style="display: none" onclick="document.title = 'Flat'"></p>
  <iframe src="/inner"></iframe><div style="height: 2000px"></div>`;

let engine: TestPages;
let tabs: TabManager;
const { testMode, drive, reset } = createTestContext('browser', { isTestMode: true });
// biome-ignore lint/suspicious/noExplicitAny: what each channel answers is checked where it is used
const call = async (channel: string, ...values: unknown[]): Promise<any> => drive(channel, ...values);

before(async () => {
  // Any path but /inner gets the form, whose iframe loads /inner, so the form does not nest itself
  // without end.
  ({ engine, tabs } = await startTestTabs(({ url }, response) => {
    response.writeHead(200, { 'content-type': 'text/html' });
    response.end(url === '/inner' ? '<input name="within" value="deep">' : FORM);
  }));
  tabs.setContentBounds(PANE);
  setupBrowserTestMode(testMode!, { tabs, holds: createAgentHolds({ keepAwake: () => () => {} }) });
});
afterEach(reset);
after(() => engine.close());

test('the driver opens tabs, sees which one is shown, and closes them all', async () => {
  const probes = ['url', 'bounds', 'is_visible', 'nav_type'];
  const active = () => Promise.all(probes.map((name) => call(`__test_active_tab_${name}`)));
  // With no tab open, each probe gives its fallback value instead of failing, while the DOM dump
  // below rejects.
  assert.deepEqual([await active(), await call('get_latest_tab_id')], [[null, null, false, -1], null]);
  await assert.rejects(call('dump_active_tab_dom'), /^Error: \[test\] dump_active_tab_dom: no active tab$/);

  const url = `${engine.site}/`;
  const { tabId } = await call('test:create_browser_tab', url);
  assert.deepEqual(await active(), [url, PANE, true, 0]);
  // Marks the current document. A reload replaces the global object, so the mark's disappearance
  // shows that the new document is there and its navigation type can be read.
  await call('eval_in_tab', tabId, 'void (globalThis.isOld = true)');
  tabs.reload(tabId);
  await until(async () => !(await call('eval_in_tab', tabId, 'globalThis.isOld')));
  assert.equal(await call('__test_active_tab_nav_type'), 1);

  const empty = await call('test:create_browser_tab', 'about:blank');
  assert.equal(await call('get_latest_tab_id'), empty.tabId);
  // The blank tab is created as not visible, yet it becomes the active one and takes the pane's
  // bounds.
  assert.deepEqual((await active()).slice(0, 3), ['about:blank', PANE, false]);
  assert.deepEqual(await call('test_list_tabs'), [
    { id: tabId, url, owner: 'browse' },
    { id: empty.tabId, url: 'about:blank', owner: 'browse' },
  ]);
  await call('test_simulate_restart');
  assert.deepEqual([await call('test_list_tabs'), await call('get_latest_tab_id')], [[], null]);

  // An empty address also opens a hidden tab, and reset must close it just as the simulated
  // restart did above.
  await call('test:create_browser_tab', '');
  await reset();
  assert.deepEqual(await call('test_list_tabs'), []);
});

test('the driver clicks in a page and reads its form', async () => {
  const { tabId } = await call('test:create_browser_tab', `${engine.site}/`);
  const title = () => call('eval_in_tab', tabId, 'document.title');
  await call('click_in_tab', tabId, 'text:send');
  await until(async () => (await title()) === 'Sent');
  await call('click_in_tab', tabId, '#flat'); // has no place where a mouse could click it
  assert.equal(await title(), 'Flat');
  // A CSS selector without a match passes quietly, because the fallback in the page clicks only if
  // it finds an element. A text selector has no such fallback, so the next call rejects.
  await call('click_in_tab', tabId, '#missing');
  await assert.rejects(call('click_in_tab', tabId, 'text:missing'), /no match/);
  await assert.rejects(call('eval_in_tab', tabId, 'missing'), /missing is not defined/);
  await assert.rejects(
    call('click_in_tab', 'tab_99', '#mail'),
    /^Error: \[test\] click_in_tab: no tab found for id tab_99$/,
  );

  // These labels are raw text trimmed only at the ends: the line break in the first one stays, and
  // a wrapping label brings along the text of its control, as in "Country Peru". The empty label
  // of odd:id falls through to its aria-label, and the colon of the id is escaped in the selector.
  assert.deepEqual(await call('dump_active_tab_dom'), {
    fields: [
      { label: 'Your\n    e-mail', type: 'email', value: 'a@example.com', selector: '#mail' },
      { label: 'Country Peru', type: 'select', value: 'Peru', selector: 'select[name="country"]' },
      { label: 'News', type: 'checkbox', value: 'on', checked: true, selector: 'input[name="news"]' },
      { label: 'Motive Curious', type: 'textarea', value: 'Curious', selector: 'textarea' },
      { label: 'Odd', type: 'text', value: '', selector: '#odd\\:id' },
      { label: 'plain', type: 'text', value: '', selector: 'input[name="plain"]' },
      { label: 'token', type: 'hidden', value: '', selector: 'input[name="token"]' },
      { label: '', type: 'select', value: '', selector: 'select' },
    ],
  });
  const { snapshot, domInputs } = await call('get_post_fill_diagnostics', tabId);
  assert.match(snapshot, /- textbox "Your e-mail" .*: a@example\.com/);
  // This reader collapses white space and drops controls from a copy of the wrapping label, so
  // "Motive Curious" becomes "Motive". A label element found by id ends the search even when
  // empty, which leaves odd:id unnamed. The placeholder goes before the name, hence "Any thing"
  // and not "plain". The last row comes from the iframe.
  assert.deepEqual(domInputs, [
    { label: 'Your e-mail', tag: 'input', value: 'a@example.com', valueLength: 13 },
    { label: 'Motive', tag: 'textarea', value: 'Curious', valueLength: 7 },
    { label: '', tag: 'input', value: '', valueLength: 0 },
    { label: 'Any thing', tag: 'input', value: '', valueLength: 0 },
    { label: 'within', tag: 'input', value: 'deep', valueLength: 4 },
  ]);
  const picture = Buffer.from(await call('capture_active_tab_screenshot'), 'base64');
  // A PNG header holds the image height as a big-endian number at byte 20. More than 2000 means
  // that the picture reaches beyond the visible 600 pixels.
  assert.ok(picture.readUInt32BE(20) > 2000, 'the whole page is in the picture');
});
