/*
 * Opens web pages from a small local server in the program's workspace and checks that they show,
 * take the user's clicks, survive a reload of the interface and close. The tests stand in for the
 * interface's pane: they attach a resource, claim the place for it and collect the change events
 * in globals of the interface's page. Whether a tab is really on top is found out by clicking into
 * the middle of that place and asking the page whether it noticed. The server notes its requests
 * in a list that both tests share.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { openTestDisplay } from '../src/shell/chromium/testing/display.ts';
import { startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';

const KEY = 'chat/one';
/**
 * Its middle, where all clicks go, is at 800, 350.
 */
const PANE = { x: 500, y: 100, width: 600, height: 500 };
/** A new page may need a new process, for which a busy machine takes seconds. */
const PAGE_LIMIT_MS = 40_000;

/**
 * One line for each request: path, Sec-Fetch-Site and cookie. A header that was not sent appears
 * as the word undefined.
 */
const visits: string[] = [];
/**
 * The browser asks for the icon on its own account, so that request is not noted. Paths without a
 * page of their own get their path as the title, which the tests wait for.
 */
const site = createServer(({ url = '', headers }, response) => {
  if (url !== '/favicon.ico') visits.push(`${url} ${headers['sec-fetch-site']} ${headers.cookie}`);
  response.setHeader('content-type', 'text/html');
  response.setHeader('set-cookie', 'strict=1; SameSite=Strict');
  response.end(PAGES[url] ?? `<title>${url}</title> ${LINKS}`);
});
const LINKS = '<a href="/next">On</a> <a href="/beside" target="_blank">Beside</a>';
/**
 * The sign-in is on another host than the page, which makes it cross-site. The button works once,
 * so repeated clicks cannot open a second window, and the message from there becomes the title.
 */
const ACCOUNT = `<button style="position: fixed; inset: 0">Sign in</button> <script>
  const signIn = () => open('http://id.localhost:' + location.port + '/sign-in', '', 'width=400');
  document.querySelector('button').addEventListener('click', signIn, { once: true });
  onmessage = ({ data }) => document.title = data;
</script>`;
/**
 * The message goes out before the window closes itself. The star lets it reach an opener of
 * another origin.
 */
const SIGN_IN = `<script>opener.postMessage('signed in', '*'), close()</script>`;
const PAGES: Record<string, string> = { '/account': ACCOUNT, '/sign-in': SIGN_IN };
let address: string;
before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
});
after(() => site.close());

test('a page opens in a workspace, goes on, outlives a reload of the interface and closes', async () => {
  await using app = await startApp({ mode: 'start' });
  const window = await app.window();
  const ui = await app.view('app://local/');

  const resource = { kind: 'browser', url: `${address}/first` };
  const { resourceId } = await call(ui, 'workspace.attach', { key: KEY, resource });
  await showInPane(ui, resourceId);
  const page = await app.view(address);
  await getsClicksInPane(window, page);
  await page.click('a', 'On');
  await ui.waitFor(`shown.url === "${address}/next" && shown.title === "/next" && !shown.live.loading`, PAGE_LIMIT_MS);
  const { tabId } = await ui.evaluate<{ tabId: string }>('shown.live');
  const addresses = ['/changed-my-mind', '/next'].map((path) => `${address}${path}`);
  // Both navigations start together, so one may overtake or cancel the other. Each must still
  // answer without an error, which call checks.
  await Promise.all(addresses.map((url) => call(ui, 'browser.navigate', { tabId, url })));

  // The mark is lost if the page loads again, so finding it after the reload of the interface
  // proves that the tab lived on untouched.
  await page.evaluate('globalThis.isSame = true');
  // The interface gets the opposite mark: its absence shows that the new document is there.
  await ui.evaluate('void (globalThis.isOld = true, location.reload())');
  await ui.waitFor('!globalThis.isOld && document.querySelector("h1")', PAGE_LIMIT_MS);
  await getsClicksInPane(window, ui); // no tab covers the new document until it asks for one
  // The reload has wiped the watch and the collected globals, so the pane has to be claimed anew.
  await showInPane(ui, resourceId);
  await getsClicksInPane(window, page);
  assert.equal(await page.evaluate('isSame'), true);

  await page.click('a', 'Beside');
  // The link opens a resource of its own, which names the first one as the place it came from.
  await ui.waitFor(`shown.url === "${address}/beside" && shown.contextResourceId === "${resourceId}"`, PAGE_LIMIT_MS);
  await call(ui, 'workspace.close', { key: KEY, resourceId });
  await ui.waitFor(`!known["${resourceId}"].live`);
  assert.doesNotMatch(app.log(), /"level":"error"/);
  assert.equal(await app.stop(), 0);
});

test('a sign-in in a new window tells the page that has opened it, to which the user returns', {
  skip: process.platform !== 'linux',
}, async () => {
  const display = await openTestDisplay();
  await using app = await startApp({ mode: 'start', headless: false, env: { DISPLAY: display.name } });
  const ui = await app.view('app://local/');
  const resource = { kind: 'browser', url: `${address}/account` };
  const { resourceId } = await call(ui, 'workspace.attach', { key: KEY, resource });
  await showInPane(ui, resourceId);
  const page = await app.view(address);
  // Forgets the load of the account page and whatever the test before has left, so only the
  // sign-in remains to compare.
  visits.length = 0;
  await page.evaluate('globalThis.isClicked = false, void addEventListener("click", () => (isClicked = true))');
  // The first clicks may come before the tab is in its place, so they are repeated until the page
  // has noticed one.
  while (!(await page.evaluate('isClicked'))) {
    await display.input('mousemove', PANE.x + PANE.width / 2, PANE.y + PANE.height / 2, 'click', 1);
  }
  await ui.waitFor(`known["${resourceId}"]?.title === "signed in"`, PAGE_LIMIT_MS);
  // Exactly one request, marked as cross-site and without a cookie.
  assert.deepEqual(visits, ['/sign-in cross-site undefined']);
  // The user is back when the opener is selected again and is the only live resource, so the
  // sign-in window is gone as well.
  const isBack = async () => {
    const { panel, resources } = await call(ui, 'workspace.get', { key: KEY });
    return panel.selectedResourceId === resourceId && resources.filter((it: { live: unknown }) => it.live).length === 1;
  };
  while (!(await isBack())) await sleep(50);
  assert.doesNotMatch(app.log(), /"level":"error"/);
});

/** Does what the interface's pane does, and keeps what was told last of each resource, and of any as `shown`. */
async function showInPane(ui: DrivenPage, visibleResourceId: string): Promise<void> {
  // The watch starts before the place is claimed, so changes that the claim causes are not missed.
  await ui.evaluate(`platform.watch('workspace.events', {}, ({ change }) => {
    if (change?.type !== 'resource') return;
    globalThis.shown = change.resource;
    (globalThis.known ??= {})[shown.id] = shown;
  })`);
  const { hostToken } = await call(ui, 'browser.hostAcquire', { owner: KEY });
  const answer = await call(ui, 'browser.hostUpdate', { hostToken, seq: 1, bounds: PANE, visibleResourceId });
  assert.deepEqual(answer, { accepted: true });
}

/** Waits until the user's clicks into the middle of the pane reach this page. */
async function getsClicksInPane(window: DrivenPage, page: DrivenPage): Promise<void> {
  // Clears the flag first, so a page that has had its click before must get a new one.
  await page.evaluate(`globalThis.isClicked = false;
    addEventListener('click', () => (globalThis.isClicked = true), { once: true })`);
  const deadline = Date.now() + PAGE_LIMIT_MS;
  while (!(await page.evaluate('isClicked'))) {
    // Without this limit of 40 seconds, a tab that lies under another would keep the loop running
    // for ever.
    assert.ok(Date.now() < deadline, 'another page gets the clicks');
    // The click enters through the window and not through the page in question, so whatever lies
    // on top there receives it.
    await window.clickAt(PANE.x + PANE.width / 2, PANE.y + PANE.height / 2);
  }
}

// biome-ignore lint/suspicious/noExplicitAny: what each entry answers is checked where it is used
async function call(ui: DrivenPage, name: string, args: object): Promise<any> {
  const reply = await ui.evaluate<{ ok: boolean; result: unknown }>(
    `platform.call('${name}', ${JSON.stringify(args)})`,
  );
  // A refused call fails the test here with the whole reply as its message, so callers can use the
  // result directly.
  assert.ok(reply.ok, JSON.stringify(reply));
  return reply.result;
}
