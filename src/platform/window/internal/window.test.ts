import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, mock, test } from 'node:test';
import type { RailOverlayLabel } from '../../../shared/interface/rail-overlay.ts';
import {
  createMemoryShell,
  type MemoryPage,
  type MemoryShell,
  type MemoryWindow,
} from '../../../shell/memory/index.ts';
import { createTestContext } from '../../context/testing.ts';
import type { EntryRegistry } from '../../registry/index.ts';
import { toChromeUserAgent } from '../user-agent.ts';
import { registerAppProtocol } from './app-protocol.ts';
import type { ChromeViewHost } from './chrome-view-host.ts';
import { install } from './install.ts';
import { NativeUi } from './native-ui.ts';
import { readLogs } from './read-logs.ts';
import { applySessionPolicy } from './session-policy.ts';
import { isUiUrl, uiDevPort } from './ui-address.ts';

let shell: MemoryShell;
let window: MemoryWindow;
let host: ChromeViewHost;
let platform: EntryRegistry;
let isFilling: boolean;
let opened: string[];
let hiddenTabs: number;
let activeTab: MemoryPage | null;
beforeEach(() => start());

function start(os: NodeJS.Platform = 'linux'): void {
  mock.timers.reset();
  shell = createMemoryShell({ platform: os, isPackaged: true });
  isFilling = false;
  opened = [];
  hiddenTabs = 0;
  activeTab = null;
  const ctx = createTestContext('window', { ipc: shell.ipc });
  ({ platform } = ctx.entries);
  ({ host } = install(ctx, {
    shell,
    nativeUi: new NativeUi(shell.boxes, { autoConfirm: false }),
    isDev: false,
    homepageUrl: 'https://home.example/',
    hasActiveBrowserRun: () => isFilling,
    tabs: {
      current: {
        getActiveTabId: () => (activeTab ? 'tab' : null),
        getTabPage: () => activeTab,
        isVisible: () => true,
        holdsUnsaved: async () => false,
        hideAllViews: () => {
          hiddenTabs += 1;
        },
      },
    },
    openExternal: (url) => opened.push(url),
    fileSink: null,
  }));
  window = shell.windows[0]!;
}

const tick = () => new Promise((resolve) => setImmediate(resolve));

test('the user interface fills the window and cannot leave its own pages', async () => {
  const page = shell.page(host.page);
  host.load();
  assert.deepEqual(page.loads, ['app://local/']);
  await tick();
  window.resize(1000, 700);
  assert.deepEqual(host.view.bounds, { x: 0, y: 0, width: 1000, height: 700 });

  assert.equal(await page.navigate('https://a.example/?q=secret'), false);
  assert.equal(await page.navigate('http://localhost:5173/'), false, 'only in development');
  assert.equal(await page.navigate('https://a.example/', { isMainFrame: false }), true);
  const before = hiddenTabs;
  page.navigateWithin('app://local/settings');
  assert.equal(hiddenTabs, before);
  assert.equal(await page.navigate('app://local/index.html'), true);
  assert.equal(hiddenTabs, before + 1);

  for (const url of ['HTTPS://a.example/job', 'file:///etc/passwd', 'javascript:1']) {
    page.openWindow(url);
  }
  assert.deepEqual(opened, ['HTTPS://a.example/job']);
});

test('only a failed load of the user interface is a failure, not one that another of its pages overtakes', async () => {
  const failures = mock.fn();
  const others = process.listeners('unhandledRejection');
  process.removeAllListeners('unhandledRejection').on('unhandledRejection', failures);
  try {
    host.load();
    await shell.page(host.page).navigate('app://local/settings');
    await tick();
    assert.equal(failures.mock.callCount(), 0);
    shell.answers.load = () => 'net::ERR_FAILED';
    host.load();
    await tick();
    assert.equal(failures.mock.callCount(), 1);
  } finally {
    process.removeAllListeners('unhandledRejection');
    for (const it of others) process.on('unhandledRejection', it);
  }
});

test('closing the window during a fill asks first', async () => {
  isFilling = true;
  window.close();
  window.close();
  assert.equal(shell.boxes.asked.length, 1);
  shell.boxes.asked[0]!.answer(0);
  await tick();
  assert.equal(window.isDestroyed, false);
  window.close();
  shell.boxes.asked[1]!.answer(1);
  await tick();
  await tick();
  assert.equal(window.isDestroyed, true);
});

test('closing the window asks first while its page holds something unsaved', async () => {
  shell.page(host.page).isUnsaved = true;
  for (const answer of [0, 1]) {
    window.close();
    window.close();
    await tick();
    assert.equal(shell.boxes.asked.length, answer + 1);
    shell.boxes.asked[answer]!.answer(answer);
    await tick();
    await tick();
    assert.equal(window.isDestroyed, answer === 1);
  }
});

test('on macOS closing hides the window, out of full screen first, and quitting closes it', () => {
  start('darwin');
  window.setFullScreen(true);
  window.close();
  assert.deepEqual([window.isDestroyed, window.isVisible, window.isFullScreen], [false, false, false]);
  shell.app.events.emit('activate', undefined);
  assert.equal(window.isVisible, true);
  shell.app.events.ask('quit', {});
  window.close();
  assert.equal(window.isDestroyed, true);
});

test('menu shortcuts reach the user interface; those that would take the page away wait for the fill', () => {
  const shortcuts = platform.get('window.shortcuts');
  assert.ok(shortcuts?.kind === 'subscribe');
  const heard: unknown[] = [];
  const stream = shortcuts.open({}, { kind: 'ui', appId: null }, (event) => heard.push(event));
  assert.deepEqual(stream.initial, { name: 'none' });
  isFilling = true;
  for (const key of ['W', 'R', 'L', '[', ']', 'T', '3']) shell.menus.choose(`CmdOrCtrl+${key}`);
  stream.close();
  shell.menus.choose('CmdOrCtrl+T');
  assert.deepEqual(heard, [{ name: 'new-tab' }, { name: 'switch-tab', index: 3 }]);
});

test('keys of browsers have no item; on macOS Alt and the arrows are left to the text', () => {
  const hidden = (os: NodeJS.Platform) => {
    start(os);
    const { submenu } = shell.menus.application.at(-1)!;
    return submenu!.flatMap((item) => (item.hidden && /Arrow|F/.test(item.accelerator!) ? item.accelerator : []));
  };
  const keys = ['CmdOrCtrl+F', 'F3', 'Shift+F3', 'F5'];
  assert.deepEqual(hidden('linux'), [...keys, 'Alt+ArrowLeft', 'Alt+ArrowRight']);
  assert.deepEqual(hidden('darwin'), keys);
});

test('the developer tools open for the active tab, without one for the user interface', () => {
  const chrome = shell.page(host.page);
  const toggled = () => {
    shell.menus.choose('Toggle DevTools');
    return [chrome.hasDeveloperTools, activeTab?.hasDeveloperTools];
  };
  assert.deepEqual(toggled(), [true, undefined]);
  activeTab = shell.createHiddenPage();
  assert.deepEqual(toggled(), [true, true]);
  activeTab.close();
  assert.deepEqual(toggled(), [false, true]);
});

test('only web addresses are handed to the system', async () => {
  const entry = platform.get('window.openExternal');
  assert.ok(entry?.kind === 'mutate');
  for (const url of ['https://a.example/', 'mailto:a@example.com', 'HTTPS://b.example/']) {
    assert.deepEqual(await entry.run({ url }, { kind: 'ui', appId: null }, 'id'), {});
  }
  assert.deepEqual(shell.app.opened, ['https://a.example/']);
});

// ---- The label beside the sidebar

const label = (id: string, rest: Partial<RailOverlayLabel> = {}): RailOverlayLabel => ({
  id,
  label: 'Chat',
  icon: 'chat',
  iconInset: 10,
  bounds: { x: 10, y: 20, width: 200, height: 32 },
  dark: false,
  active: false,
  ...rest,
});

async function showLabel(id: string) {
  host.railOverlay.show(label(id));
  const overlay = shell.pages.at(-1)!;
  await tick();
  await overlay.say('rail-overlay:ready');
  return overlay;
}

test('a label appears above all views once its page has drawn it, scaled like the interface', async () => {
  const events: unknown[] = [];
  host.railOverlay.listen((event) => events.push(event));
  host.page.setZoom(1.25);
  const overlay = await showLabel('a');
  assert.deepEqual(overlay.sent.at(-1)?.values[0], label('a'));
  const view = window.views.at(-1)!;
  assert.equal(view.isVisible, false);
  await shell.page(host.page).say('rail-overlay:event', { id: 'a', action: 'rendered' });
  assert.equal(view.isVisible, false, 'another page says nothing here');
  await overlay.say('rail-overlay:event', { id: 'a', action: 'rendered' });
  assert.deepEqual([view.isVisible, view.bounds, overlay.zoom], [true, { x: 13, y: 25, width: 250, height: 40 }, 1.25]);

  const tab = shell.createView();
  window.addView(tab);
  host.railOverlay.raise();
  assert.equal(window.views.at(-1), view);

  await overlay.say('rail-overlay:event', { id: 'a', action: 'activate' });
  assert.deepEqual(events, [
    { id: 'a', action: 'activate' },
    { id: 'a', action: 'closed' },
  ]);
  assert.equal(shell.page(host.page).hasFocus, true);
  assert.equal(await overlay.navigate('https://a.example/'), false);
});

test('a label stays while the pointer is on it and goes 100 ms after', async () => {
  mock.timers.enable({ apis: ['setTimeout'] });
  const closed: string[] = [];
  host.railOverlay.listen(({ id }) => closed.push(id));
  host.railOverlay.show(label('a'));
  const overlay = shell.pages.at(-1)!;
  await overlay.loads;
  await Promise.resolve();
  await overlay.say('rail-overlay:ready');
  const say = (action: string) =>
    overlay.frame('app://local/rail-overlay.html', true).say('rail-overlay:event', { id: 'a', action });
  host.railOverlay.hide('a', true);
  await say('enter');
  mock.timers.tick(100);
  assert.deepEqual(closed, []);
  await say('leave');
  mock.timers.tick(99);
  assert.deepEqual(closed, []);
  mock.timers.tick(1);
  assert.deepEqual(closed, ['a']);
});

test('a label that was just closed still takes one click, and nothing else', async () => {
  const overlay = await showLabel('a');
  host.railOverlay.hide('a');
  const events: unknown[] = [];
  host.railOverlay.listen((event) => events.push(event));
  for (const action of ['rendered', 'activate', 'activate'])
    await overlay.say('rail-overlay:event', { id: 'a', action });
  assert.deepEqual(events, [{ id: 'a', action: 'activate' }]);
  assert.equal(window.views.at(-1)!.isVisible, false);
});

test('after a failed load or a crash the next label gets a view of its own', async () => {
  shell.answers.load = (url) => (url.endsWith('rail-overlay.html') ? 'net::ERR_FAILED' : undefined);
  host.railOverlay.show(label('a'));
  await tick();
  assert.equal(window.views.length, 1);
  shell.answers.load = () => undefined;
  const overlay = await showLabel('b');
  assert.equal(overlay.sent.length, 1);
  overlay.events.emit('rendererGone', { reason: 'crashed', exitCode: 1 });
  assert.equal(window.views.length, 1);
  assert.equal((await showLabel('c')).sent.length, 1);
});

const closings: { name: string; cause(): unknown }[] = [
  { name: 'the window is resized', cause: () => window.resize(1000, 700) },
  { name: 'another program is used', cause: () => window.events.emit('blur', undefined) },
  { name: 'the user interface reloads', cause: () => shell.page(host.page).navigate('app://local/') },
  { name: 'Escape is pressed', cause: () => shell.page(host.page).press('Escape') },
];
for (const { name, cause } of closings) {
  test(`a label closes when ${name}`, async () => {
    const closed: string[] = [];
    host.railOverlay.listen(({ id }) => closed.push(id));
    await showLabel('a');
    await cause();
    assert.deepEqual(closed, ['a']);
  });
}

// ---- Guards

test('the interface is served from its folder and from nowhere else', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zivra-ui-'));
  try {
    const root = join(folder, 'build');
    mkdirSync(join(root, 'assets'), { recursive: true });
    mkdirSync(join(folder, 'build-secrets'));
    writeFileSync(join(root, 'index.html'), 'main');
    writeFileSync(join(root, 'assets', 'a b.js'), 'script');
    writeFileSync(join(folder, 'build-secrets', 'x'), 'secret');
    const session = shell.session();
    registerAppProtocol(session, root);
    const cases = [
      { path: '', status: 200, body: 'main', type: 'text/html; charset=utf-8' },
      { path: 'settings?x=1', status: 200, body: 'main', type: 'text/html; charset=utf-8' },
      { path: 'assets', status: 200, body: 'main', type: 'text/html; charset=utf-8' },
      { path: 'assets/a%20b.js', status: 200, body: 'script', type: 'text/javascript; charset=utf-8' },
      { path: '%2e%2e%2fbuild-secrets%2fx', status: 403, body: 'Forbidden' },
      { path: '..%2f..%2fetc%2fpasswd', status: 403, body: 'Forbidden' },
      { path: '%ff', status: 400, body: 'Bad Request' },
    ];
    for (const { path, status, body, type } of cases) {
      const answer = await session.fetch(`app://local/${path}`);
      assert.deepEqual([answer.status, answer.body.toString(), answer.headers['content-type']], [status, body, type]);
      assert.equal(answer.headers['content-security-policy']?.includes("connect-src 'self'") ?? false, status === 200);
    }
  } finally {
    rmSync(folder, { recursive: true });
  }
});

test('outside pages get no permission', async () => {
  const [browse, main] = [shell.session('persist:browse'), shell.session()];
  const choices: string[][] = [];
  applySessionPolicy({ browse, main }, async (labels) => {
    choices.push(labels);
    return labels.length === 2 ? 1 : -1;
  });
  const page = shell.createHiddenPage({ partition: 'persist:browse' });
  assert.equal(browse.requestPermission({ page, permission: 'media', mediaTypes: [] }), false);
  assert.equal(main.requestPermission({ page, permission: 'clipboard-read' }), false);
  assert.equal(browse.checkPermission({ page, permission: 'media' }), false);

  const account = (credentialId: string, rest = {}) => ({ credentialId, ...rest });
  const choose = (...accounts: ReturnType<typeof account>[]) =>
    browse.requestPasskey({ relyingPartyId: 'a', accounts });
  assert.equal(await choose(account('one')), 'one');
  assert.equal(await choose(account('one', { name: 'Work' }), account('abcdefghij')), 'abcdefghij');
  assert.equal(await choose(account('a'), account('b'), account('c', { displayName: 'Jo' })), null);
  assert.deepEqual(choices, [
    ['Work', 'Passkey abcdefgh'],
    ['Passkey a', 'Passkey b', 'Jo'],
  ]);
});

test('a box asks in full, and an aborted one never allows', async () => {
  const ui = new NativeUi(shell.boxes, { autoConfirm: true });
  const prompt = { appId: 'notes', appName: 'Notes', actionLabel: 'Send Message', connectionName: 'Work mail' };
  const stop = new AbortController();
  const answers = [
    ui.confirmAccessAction(window, prompt, new AbortController().signal),
    ui.confirmAccessAction(window, prompt, stop.signal),
  ];
  const [first, second] = shell.boxes.asked;
  assert.deepEqual([first?.message, first?.detail], ['Let Notes send message?', 'Connection: Work mail']);
  first!.answer(1);
  stop.abort();
  second!.answer(1);
  assert.deepEqual(await Promise.all(answers), [true, false]);
  assert.equal(await ui.confirmRemoteAccessEnable(null), true);
  assert.equal(await ui.confirmRemoteAccessPairing(null, { fingerprint: '' }, stop.signal), false);

  ui.setNativeUiTestMode(true);
  assert.equal(await ui.confirmAccessAction(window, prompt, new AbortController().signal), false);
  assert.equal(await ui.selectPasskeyAccount(['a'], 'site'), -1);
  ui.setNativeUiResponse('accessAction', 'allow');
  ui.setNativeUiResponse('passkeyAccount', 0);
  assert.equal(await ui.confirmAccessAction(window, prompt, new AbortController().signal), true);
  assert.equal(await ui.selectPasskeyAccount(['a'], 'site'), 0);
  assert.equal(shell.boxes.asked.length, 2);
});

test('an app that is refused again and again is no longer asked for, and another one is', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const ui = new NativeUi(shell.boxes, { autoConfirm: false });
  const ask = (appId: string) => {
    const prompt = { appId, appName: appId, actionLabel: 'Read copied text' };
    return ui.confirmAccessAction(window, prompt, new AbortController().signal);
  };
  const answers = Array.from('abcde', () => ask('notes'));
  for (const box of shell.boxes.asked.slice(0, 3)) {
    box.answer(0);
    await tick();
  }
  assert.deepEqual(await Promise.all(answers), [false, false, false, false, false]);
  assert.equal(await ask('notes'), false);
  assert.equal(shell.boxes.asked.length, 5);
  const other = ask('mail');
  shell.boxes.asked.at(-1)!.answer(1);
  assert.equal(await other, true);
  t.mock.timers.tick(60_000);
  const later = ask('notes');
  shell.boxes.asked.at(-1)!.answer(1);
  assert.equal(await later, true);
});

test('addresses of the user interface', () => {
  for (const url of ['app://local/index.html', 'http://localhost:5173', 'http://localhost:5173/x']) {
    assert.ok(isUiUrl(url), url);
  }
  for (const url of ['http://localhost:5173x', 'http://localhost/', 'https://localhost:5173/', 'app://other/']) {
    assert.ok(!isUiUrl(url), url);
  }
  assert.deepEqual(
    [uiDevPort({}), uiDevPort({ ZIVRA_DEV_PORT: '' }), uiDevPort({ ZIVRA_DEV_PORT: '9' })],
    ['5173', '5173', '9'],
  );
});

test('outside pages see a plain Chrome', () => {
  const chrome = 'Mozilla/5.0 (X11) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/156.0.0.0 Safari/537.36';
  assert.equal(toChromeUserAgent(chrome), chrome);
  assert.equal(toChromeUserAgent(chrome.replace('Chrome/', 'ZIVRA/1.0.0 Chrome/')), chrome);
});

test('the exported log begins with the newest file and skips what is missing', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zivra-logs-'));
  try {
    const filePath = join(folder, 'app.log');
    writeFileSync(filePath, 'new\n');
    writeFileSync(`${filePath}.2`, 'old\n');
    const text = readLogs({ filePath });
    renameSync(filePath, `${filePath}.1`); // the log rotates meanwhile
    assert.equal(await text, 'new\nold\n');
    assert.equal(await readLogs(null), '');
  } finally {
    rmSync(folder, { recursive: true });
  }
});
