import assert from 'node:assert/strict';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import Database from 'better-sqlite3-multiple-ciphers';
import Type from 'typebox';
import { bringBuildUpToDate } from '../scripts/set-up.mjs';
import { ACCESS_REGISTRATION } from '../src/app/access-registration.ts';
import { migrator, ZIVRA_SCHEMA } from '../src/app/schema/index.ts';
import { type AccessService, install as installAccess } from '../src/platform/access/index.ts';
import { createTestContext } from '../src/platform/context/testing.ts';
import { DesktopDispatcher, setupBridgeIpc, uiOrigin } from '../src/platform/ingress/ipc/index.ts';
import { EmptyArgs, type Entry, type Invocation } from '../src/platform/registry/index.ts';
import {
  type ChromeViewHost,
  install as installWindow,
  NativeUi,
  registerAppProtocol,
} from '../src/platform/window/index.ts';
import { createChromiumShell } from '../src/shell/chromium/index.ts';
import type { AppWindow, Shell } from '../src/shell/types.ts';
import type { DrivenPage } from './driver/page.ts';
import { Remote } from './driver/remote.ts';
import { endShell } from './end-shell.ts';

// The real window, bridge and access control around entries of the test's own.

const Text = Type.Object({ text: Type.String() }, { additionalProperties: false });
/** A box takes no answer at first, so that a key meant for the page does not answer it. */
const BOX_GUARD_MS = 450;
const root = join(import.meta.dirname, '..');

let folder: string;
let shell: Shell;
let window: AppWindow;
let host: ChromeViewHost;
let access: AccessService;
let remote: Remote;
let ui: DrivenPage;
let frame: DrivenPage;
let emit: (value: { text: string }) => void = () => {};
let openStreams = 0;
const invocation = Promise.withResolvers<Invocation>();

before(async () => {
  await bringBuildUpToDate();
  folder = await mkdtemp(join(tmpdir(), 'zivra-'));
  process.env.XDG_CONFIG_HOME = folder;
  const driver = join(folder, 'driver.sock');
  shell = createChromiumShell({ root, version: '0.0.0', isPackaged: true, headless: true, driver });
  await shell.app.whenReady();
  registerAppProtocol(shell.session(), join(root, 'ui/build'));

  const db = new Database(':memory:');
  db.pragma('foreign_keys = ON');
  migrator(ZIVRA_SCHEMA)(db);
  const ctx = createTestContext('window', { db: () => db, ipc: shell.ipc });
  const { entries } = ctx;
  access = installAccess(ctx, { registration: ACCESS_REGISTRATION });
  const nativeUi = new NativeUi(shell.boxes, { autoConfirm: false });
  ({ window, host } = installWindow(ctx, {
    shell,
    nativeUi,
    isDev: false,
    homepageUrl: 'https://home.example/',
    hasActiveBrowserRun: () => false,
    tabs: {},
    openExternal: () => {},
    fileSink: null,
  }));
  const confirm = (
    ...question: Parameters<NativeUi['confirmAccessAction']> extends [unknown, ...infer Rest] ? Rest : never
  ) => nativeUi.confirmAccessAction(window, ...question);
  const dispatcher = new DesktopDispatcher({ ...entries, access, confirm, warn: (text) => assert.fail(text) });
  setupBridgeIpc({ ipc: shell.ipc, dispatcher, chrome: host.page, origin: uiOrigin(false, '') });
  entries.platform.register([counter]);
  entries.cap.register([submit, slowRead]);

  host.load();
  remote = await Remote.connect(driver);
  ui = await remote.view('app://local/');
  frame = await remote.window();
});

after(async () => {
  remote?.close();
  window?.destroy();
  if (shell) await endShell(shell);
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
});

const counter: Entry = {
  name: 'test.counter',
  owner: 'test',
  kind: 'subscribe',
  delivery: 'latest',
  args: EmptyArgs,
  result: Text,
  open(_args, _caller, send) {
    emit = send;
    openStreams += 1;
    return {
      initial: { text: '1' },
      close: () => {
        openStreams -= 1;
      },
    };
  },
};
/** Asks before each call: submitting a form does. */
const submit: Entry = {
  name: 'test.submit',
  owner: 'test',
  kind: 'mutate',
  args: EmptyArgs,
  result: Text,
  access: { action: 'browser.submit' },
  run: () => ({ text: 'sent' }),
};
const slowRead: Entry = {
  name: 'test.slowRead',
  owner: 'test',
  kind: 'read',
  args: EmptyArgs,
  result: Text,
  access: { action: 'browser.read' },
  read(_args, _caller, given) {
    invocation.resolve(given!);
    return new Promise<never>(() => {});
  },
};

test('a page calls entries, and hears the newest value once it is done with the last', async () => {
  const { ok, result } = await ui.evaluate<{ ok: boolean; result: { name: string }[] }>(
    'platform.call("access.setDefault", { connectionId: "x", expectedVersion: 0 })',
  );
  assert.deepEqual([ok, result], [false, undefined]);
  await ui.evaluate(`new Promise((first) => {
    globalThis.heard = [];
    platform.watch('test.counter', {}, ({ text }) => {
      heard.push(text);
      const end = performance.now() + 200;
      while (text === '1' && performance.now() < end); // a slow screen
      first();
    }, () => {});
    setTimeout(first, 5000);
  })`);
  for (const text of ['2', '3', '4']) emit({ text });
  await ui.waitFor('heard.length > 1');
  await sleep(50);
  assert.equal(await ui.evaluate('heard.at(-1)'), '4');
});

/** Presses a key of the box until it has done its work: the keyboard may still be on its way to the box. */
async function pressInBox(key: string, isDone: string): Promise<void> {
  while (!(await frame.evaluate(isDone))) {
    await frame.press(key);
    await sleep(100);
  }
}

test('a call at "ask" opens a box that the keyboard answers', async () => {
  const ask = () => ui.evaluate<{ ok: boolean; code?: string }>('cap.app("chat").call("test.submit", {})');
  const isGone = '!document.querySelector("[role=alertdialog]")';
  const allowed = ask();
  await frame.waitFor('document.querySelector("[role=alertdialog]")?.innerText.includes("Let Chat submit form?")');
  await sleep(BOX_GUARD_MS);
  await pressInBox('Tab', 'document.activeElement.matches(".choice + .choice")');
  await pressInBox('Enter', isGone);
  assert.deepEqual(await allowed, { ok: true, result: { text: 'sent' } });

  const denied = ask();
  await frame.waitFor('document.querySelector("[role=alertdialog]")');
  await sleep(BOX_GUARD_MS);
  await pressInBox('Escape', isGone);
  assert.deepEqual(await denied, { ok: false, code: 'denied' });
});

test('a level lowered while the handler runs ends the call at once', async () => {
  const reply = ui.evaluate('cap.app("chat").call("test.slowRead", {})');
  const { signal } = await invocation.promise;
  access.setLevel('chat', 'browser:workspace', 'browser.read', 'off');
  assert.equal(signal.aborted, true);
  assert.deepEqual(await reply, { ok: false, code: 'unauthorized' });
});

test('the user interface stays on its own pages, and a reload ends its streams', async () => {
  await ui.evaluate('location.href = "https://a.example/"; document.body.append(document.createElement("hr"))');
  await sleep(300);
  assert.equal(await ui.evaluate('document.querySelectorAll("hr").length'), 1);
  assert.equal(openStreams, 1);
  host.page.reload();
  await ui.waitFor('!document.querySelector("hr") && document.querySelector("#root > *")');
  assert.equal(openStreams, 0);
});

test('neither a browser tab nor a frame inside the user interface reaches an entry', async () => {
  const site = createServer((_request, response) =>
    response.setHeader('content-type', 'text/html').end('<title>outside</title>'),
  ).listen(0, '127.0.0.1');
  try {
    await new Promise((resolve) => site.once('listening', resolve));
    const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
    const call = `shell.invoke('registry:call', { bridge: 'platform', name: 'access.setLevel' })`;
    const tab = shell.createView({
      partition: 'persist:browse',
      bridgeScript: `${call}.then((reply) => shell.expose('reply', reply))`,
    });
    window.addView(tab);
    await tab.page.load(url);
    const outside = await remote.view('outside');
    assert.deepEqual(await outside.waitFor('globalThis.reply'), { ok: false, code: 'unauthorized' });

    const bridges = await ui.evaluate(`(async () => {
      const frame = document.createElement('iframe');
      document.body.append(frame);
      return ['platform', 'cap', 'appClient', 'api'].filter((name) => name in frame.contentWindow);
    })()`);
    assert.deepEqual(bridges, []);
  } finally {
    site.close();
  }
});
