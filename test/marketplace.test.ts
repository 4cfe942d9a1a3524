/*
 * Plays a marketplace on a local port and takes the demo program through a failing category, the
 * list of apps, the review of one and its installation. The listing's hash and length are worked
 * out from the very bytes that the server hands out, so the download agrees with what was
 * announced.
 */
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { testDefinition, testPackage, testZip } from '../src/platform/app-host/testing.ts';
import { accessibilityProblems } from './driver/accessibility.ts';
import { startApp } from './driver/index.ts';

test('an app of the marketplace is installed once the user has seen what it asks for', async (t) => {
  const zip = testZip([
    { name: 'manifest.json', body: JSON.stringify(testDefinition()) },
    { name: 'view.js', body: '// view.js' },
  ]);
  const { revision } = testPackage();
  const notes = {
    id: 'submission',
    appId: 'notes',
    name: 'Notes\n\u202e',
    description: 'Keeps notes.',
    publisherName: 'Larkfield',
    revision,
    zipSha256: createHash('sha256').update(zip).digest('hex'),
    byteLength: zip.length,
    actions: [],
    views: ['main'],
    schedules: [],
    state: 'approved',
    createdAt: 0,
    reviewedAt: 0,
    reviewNote: null,
  };
  // Only addresses with a category fail, so choosing Finance shows the error and going back to all
  // apps recovers from it.
  const server = createServer(({ url }, response) => {
    if (url === '/v1/apps/notes/package') response.end(zip);
    else if (url?.includes('category')) response.writeHead(500).end();
    else response.end(JSON.stringify({ submissions: [notes], nextCursor: null }));
  }).listen(0, '127.0.0.1');
  t.after(() => server.close());
  // Port 0 lets the system choose, so the address is known only once the server listens.
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  await using app = await startApp({ mode: 'demo', env: { ZIVRA_MARKETPLACE_URL: address } });
  const ui = await app.view('http://localhost:');
  const shows = (text: string) => ui.waitFor(`document.body.innerText.includes(${JSON.stringify(text)})`);
  await ui.waitFor('document.querySelector("textarea")');
  await ui.click('nav a', 'Apps');
  await ui.click('.sub-nav a[href="/apps/marketplace"]');
  await ui.click('button', 'Finance');
  await shows('The Marketplace is not available. Try again.');
  await ui.click('button', 'All apps');
  await ui.waitFor(`document.querySelector('.offer h2').textContent === 'Notes'`);
  assert.deepEqual(await accessibilityProblems(ui), []);
  await ui.click('button', 'Get');
  await shows('By Larkfield · Zivra Marketplace');

  // This second download takes the place of the one under review, though it is the same app.
  // Installing must therefore fail and lead back to the review, which is then reached by keyboard
  // from the focused heading.
  const { appId, zipSha256 } = notes;
  const another = JSON.stringify({ appId, revision, zipSha256 });
  await ui.evaluate(`platform.call('marketplace.download', ${another})`); // main keeps only the last one for review
  await ui.click('button', 'Continue');
  await ui.click('button', 'Install app');
  await shows('Review the app again.');
  await ui.waitFor(`document.activeElement.tagName === 'H3'`);
  for (const key of ['Tab', 'Tab', 'Tab', 'Enter']) await ui.press(key);
  await shows('By Larkfield · Zivra Marketplace');
  await ui.click('button', 'Continue');
  await ui.click('button', 'Install app');
  await shows('Notes is installed');
});
