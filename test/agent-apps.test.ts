/*
 * Has the agent build things on request, and uses them: a mini app that is previewed, installed
 * and opened, and a website command that is run and scheduled against a small local shop. Requests
 * go through ask(), and allow() grants beforehand what they need. The tests share one app and
 * build on each other: the second opens the mini app that the first installed.
 */
import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { openChat } from './on-screen.ts';

const PRODUCTS: Record<string, { title: string; price: string }> = {
  alpha: { title: 'Alpha widget', price: '$12.30' },
  beta: { title: 'Beta widget', price: '$4.50' },
};
/** Shows a price. Its button fetches the same as a receipt. */
const pageOf = (item: string) => `<!doctype html>
  <article><h1>${PRODUCTS[item]?.title}</h1><span>${PRODUCTS[item]?.price}</span><button>Receipt</button></article>
  <script>
    document.querySelector('button').onclick = async () => {
      await (await fetch('/receipt' + location.search)).json();
      document.querySelector('article').dataset.receiptReady = '';
    };
  </script>`;

/**
 * Any path but /receipt gives the HTML page. For example, /receipt?item=beta gives
 * {"item":"beta","title":"Beta widget","price":"$4.50"}, and /?item=alpha shows “Alpha widget”
 * with $12.30.
 */
const server = createServer((request, response) => {
  // A request holds only path and query, so URL needs some base to parse them. The host given here
  // is not used.
  const { pathname, searchParams } = new URL(request.url ?? '/', 'http://localhost');
  const item = searchParams.get('item') ?? '';
  const isReceipt = pathname === '/receipt';
  response.setHeader('content-type', isReceipt ? 'application/json' : 'text/html');
  response.end(isReceipt ? JSON.stringify({ item, ...PRODUCTS[item] }) : pageOf(item));
});
let app: App;
let ui: DrivenPage;

before(async () => {
  // Port 0 lets the system pick a free one. It is known only once the server listens, so this is
  // awaited, and the last test reads it from there.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  app = await startApp({ mode: 'demo' });
  ui = await app.view('http://localhost:');
});
after(async () => {
  // The app is undefined if starting it failed, and the server must be closed even then.
  await app?.stop();
  server.close();
});

/** Lets an app do with one resource all that it asks for. */
function allow(appId: string, connectionId: string): Promise<void> {
  // An edit names the policy version it is based on, so the current one is read first, and calls
  // must be awaited one after another since each may change it. A refused edit throws with its
  // details, so the test fails here and not at some later answer.
  return ui.evaluate(`(async () => {
    const { policyVersion } = await new Promise((resolve) => platform.watch('access.state', {}, resolve, resolve));
    const edit = { appId: '${appId}', connectionId: '${connectionId}', level: 'allow' };
    const request = { ...edit, expectedVersion: policyVersion, requestKey: crypto.randomUUID() };
    const reply = await platform.call('access.setLevel', request);
    if (!reply.ok) throw new Error(JSON.stringify([edit, reply]));
  })()`);
}

/** Says this in a chat of its own, and gives the answer. */
function ask(text: string): Promise<string> {
  // A null conversationId starts a new chat, so nothing said earlier carries over, only what the
  // agent has saved or installed. The watch reports each change, and the first state other than
  // “running” settles the promise with the last message's text. Later reports change nothing, as a
  // promise settles once.
  return ui.evaluate(`new Promise(async (resolve) => {
    const message = { conversationId: null, text: ${JSON.stringify(text)}, model: null, requestKey: crypto.randomUUID() };
    const { result } = await platform.call('chat.send', message);
    platform.watch('conversations.get', { conversationId: result.conversationId }, ({ conversation }) => {
      if (conversation.state !== 'running') resolve(conversation.messages.at(-1).text);
    });
  })`);
}

test('the agent writes an app, shows it beside the chat and installs it, and the user opens it', async () => {
  // Comes before the first request, as nothing in this test would answer a question about
  // permission.
  await allow('chat', 'fs:mount:apps');
  assert.equal(await ask('Create a virtual mini app.'), 'App source is ready to preview in Apps.');
  assert.equal(await ask('Open and capture the virtual app preview.'), 'Captured the app preview.');
  assert.equal(await ask('Load the virtual mini app.'), 'Loaded Hello App.');
  await ui.evaluate(`void location.replace('/apps/hello-app/main')`);
  await ui.waitFor('document.querySelector(".app-view:not([hidden])")');
  // The mini app is a page of its own, so its button is reached through this view and not through
  // ui.
  const view = await app.view('zivra-app://');
  await view.click('button', 'Count: 0');
  await view.waitFor('document.querySelector("button").innerText === "Count: 1"');
});

test('an app beside a chat stays as the user left it while they are on another page, until its tab is closed', async () => {
  await openChat(ui);
  await ui.click('button', 'New tab');
  await ui.click('[role=menuitem]', 'Open mini app');
  await ui.click('button', 'Hello App · main');
  const view = await app.view('zivra-app://');
  await view.click('button', 'Count: 0');
  await view.waitFor('document.querySelector("button").innerText === "Count: 1"');
  await ui.click('a', 'Access');
  // Makes sure that the chat page has really gone before the test goes back to it.
  await ui.waitFor('!document.querySelector(".pane")');
  await ui.evaluate('history.back()');
  await ui.waitFor('document.querySelector(".pane .app-view:not([hidden])")');
  // The same view still says 1. Had the app been loaded again, its button would say “Count: 0” and
  // this click would find nothing.
  await view.click('button', 'Count: 1');
  await ui.click('button', 'Close mini app');
  // Closing the tab does not end the view at once, so the list is asked again every 20 ms until no
  // mini app is left.
  while ((await app.views()).some(({ url }) => url.startsWith('zivra-app://'))) await sleep(20);
});

test('the agent writes, installs, runs and schedules a website command', async () => {
  // The cast holds because the server listens on a TCP port, for which address() gives an object
  // with the port.
  const page = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  for (const mount of ['apps', 'skills', 'references']) await allow('chat', `fs:mount:${mount}`);
  await allow('chat', 'browser:workspace');
  assert.equal(await ask(`Create a website command for ${page}`), 'Website command source is ready.');
  assert.equal(await ask('Load the website command.'), 'Website command is installed.');

  // The chat needs leave to run and to schedule the command. The command counts as an app too, so
  // it needs its own leave for the browser, whatever the chat has.
  for (const kind of ['scripts', 'schedules']) await allow('chat', `${kind}:website-price`);
  await allow('website-price', 'browser:workspace');
  const saved = 'Website command installed, tested, and its skill saved.';
  assert.equal(await ask('Run the website command and save its skill.'), saved);
  // A schedule starts out paused, so enabling it is a request of its own.
  assert.equal(await ask('Schedule the website command.'), 'Created a paused website command schedule.');
  assert.equal(await ask('Enable the website command schedule.'), 'Enabled the website command schedule.');
});
