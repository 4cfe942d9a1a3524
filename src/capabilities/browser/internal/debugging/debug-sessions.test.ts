/*
 * Tests debugging sessions against real pages in a running engine, and their limits against a
 * shell in memory with mocked time. One engine with its tabs serves the whole file, while every
 * test gets fresh access and a fresh `DebugSessions`. The helpers `open` and `evaluate` go through
 * the public methods, so the checks of ownership and policy run in each test. After each one, no
 * tab may be left.
 */
import assert from 'node:assert/strict';
import { after, afterEach, before, beforeEach, test } from 'node:test';
import type { AccessService } from '../../../../platform/access/index.ts';
import type { EntryCaller } from '../../../../platform/registry/index.ts';
import { until } from '../../../../shell/chromium/testing/engine.ts';
import { evaluate as inPage, type TestPages } from '../../../../shell/chromium/testing/pages.ts';
import { createMemoryShell } from '../../../../shell/memory/index.ts';
import { BROWSER_CONNECTION } from '../../connector.ts';
import { TabManager } from '../tab-manager.ts';
import { appCaller, createBrowserAccess, startTestTabs } from '../testing-tabs.ts';
import { DebugSessions } from './debug-sessions.ts';

const PAGES: Record<string, string> = {
  '/': '<p>x',
  '/frames': '<iframe src="OTHER/outer"></iframe>',
  '/outer': '<iframe src="SITE/inner"></iframe>',
  // Frames that are gone before anybody has spoken with them.
  '/flicker': `<body><script>
    let count = 0;
    const timer = setInterval(() => {
      const frame = document.createElement('iframe');
      frame.src = 'OTHER/?' + ++count;
      frame.onload = () => setTimeout(() => frame.remove(), count % 10);
      document.body.append(frame);
      if (count === 40) clearInterval(timer);
    }, 20);
  </script>`,
};

let engine: TestPages;
let tabs: TabManager;
let site: string;
let access: AccessService;
let sessions: DebugSessions;
/**
 * The usual caller. It has a run id, so its sessions are not ended for being idle.
 */
const run = appCaller({ runId: 'run' });

before(async () => {
  ({ engine, tabs } = await startTestTabs(({ url = '' }, response) => {
    // The same server under another host name, which makes a frame from there a frame of another
    // site.
    const other = site.replace('127.0.0.1', 'localhost');
    response.writeHead(200, { 'content-type': 'text/html' });
    // An address that is not in the table, such as `/?1` of the flickering frames, gets an empty
    // page.
    response.end(PAGES[url]?.replaceAll('OTHER', other).replaceAll('SITE', site));
  }));
  // The handler above reads `site` only when a request comes, and none comes before this is set.
  site = engine.site;
});
after(() => engine.close());
beforeEach(() => {
  access = createBrowserAccess();
  sessions = new DebugSessions(tabs, access);
});
afterEach(() => {
  sessions.close();
  // Makes every test also prove that closing the sessions closes their tabs.
  assert.deepEqual(tabs.getAllTabs(), []);
});

const open = async (path = '/', caller = run) => (await sessions.open({ url: site + path }, caller)).sessionId;

async function evaluate(sessionId: string, expression: string, targetSessionId?: string): Promise<unknown> {
  const params = { expression, returnByValue: true };
  const args = { sessionId, method: 'Runtime.evaluate', params, ...(targetSessionId && { targetSessionId }) };
  const { result } = await sessions.command(args, run);
  return (result.result as { value: unknown }).value;
}

test('an app drives its page and the frames in it, and reads what they tell', async () => {
  const sessionId = await open('/frames');
  const frames = () =>
    sessions.events({ sessionId, limit: 100 }, run).events.filter((it) => it.method === 'Target.attachedToTarget');
  // One frame is announced by the page and the other, inside it, by the first frame. Two events
  // therefore show that frames within frames are attached, too.
  await until(() => frames().length === 2);
  const ids = frames().map((it) => String(it.params.sessionId));
  assert.deepEqual(await Promise.all(ids.map((id) => evaluate(sessionId, 'location.pathname', id))), [
    '/outer',
    '/inner',
  ]);
  assert.equal(await evaluate(sessionId, 'location.pathname'), '/frames');
  assert.equal(await evaluate(sessionId, '[innerWidth, innerHeight].join()'), '1280,900');

  await assert.rejects(evaluate(sessionId, '1', 'other'), {
    code: 'unauthorized',
    userMessage: 'The child target does not belong to this browser session.',
  });
  const command = (method: string, params = {}) => sessions.command({ sessionId, method, params }, run);
  await assert.rejects(command('Runtime.nothing'), {
    code: 'unavailable',
    userMessage: "Runtime.nothing: 'Runtime.nothing' wasn't found",
  });
  await assert.rejects(command('Network.getAllCookies'), { code: 'unauthorized' });
  // 300,000 pairs make 900,000 bytes, which is below the limit. With each "<" written in six bytes
  // the raw answer has about 2.4 million, so it must be judged by its size after parsing.
  await evaluate(sessionId, `'<é'.repeat(3e5)`); // however the engine writes it
  // The first length passes the limit only with the JSON around it and is refused after parsing.
  // The second is beyond six million raw bytes and is refused unparsed.
  for (const length of [1e6, 7e6]) {
    await assert.rejects(evaluate(sessionId, `'x'.repeat(${length})`), {
      userMessage: 'CDP output exceeds 1 MB. Request a smaller result.',
    });
  }
  assert.deepEqual(sessions.closeSession(sessionId, run), {});
  // Closing twice is no error: the id is unknown by then, and the answer is the same.
  assert.deepEqual(sessions.closeSession(sessionId, run), {});
});

test('an app neither types into the pages of the program nor takes pictures of them', async () => {
  const view = engine.openView();
  await view.page.load(site);
  // The field fills the whole view and has the focus, so a key that went astray would leave its
  // letter there.
  await inPage(view.page, `document.body.innerHTML = '<input autofocus style="width: 1280px; height: 900px">'`);
  view.setBounds({ x: 0, y: 0, width: 1280, height: 900 });
  view.setOrder(1);
  view.page.focus();
  const sessionId = await open();
  const command = async (method: string, params = {}) =>
    (await sessions.command({ sessionId, method, params }, run)).result as Record<string, unknown>;

  // The world in which the user's keys are watched.
  const { frameId } = await command('Page.navigate', { url: `${site}/` });
  const { executionContextId: contextId } = await command('Page.createIsolatedWorld', {
    frameId,
    worldName: 'keyboard',
  });
  const caught = { type: 'keydown', key: 'x', code: 'KeyX', keyCode: 88, location: 0, modifiers: {}, text: 'x' };
  // Encoded twice: the inner call makes the message, the outer one turns it into a string literal
  // within the expression.
  const expression = `tellKeyboard(${JSON.stringify(JSON.stringify({ caught, count: 1 }))})`;
  // Without this check, a call that failed would leave the field empty as well, and the test would
  // prove nothing.
  assert.equal((await command('Runtime.evaluate', { expression, contextId })).exceptionDetails, undefined);
  await command('Input.insertText', { text: 'y' }); // comes after it
  assert.equal(await inPage(view.page, `document.querySelector('input').value`), '');

  const { data } = await command('Page.captureScreenshot');
  // Asking for a picture that is not taken from the surface must give the same image as the plain
  // request.
  assert.equal((await command('Page.captureScreenshot', { fromSurface: false })).data, data);
  view.page.close();
});

test('frames that come and go do not end the session', async () => {
  const sessionId = await open('/flicker');
  // The answer itself shows that the session is alive, after all 40 frames have come and gone.
  await until(async () => (await evaluate(sessionId, 'count === 40 && frames.length === 0')) === true);
});

test('a session belongs to the run that opened it', async () => {
  const sessionId = await open();
  // The same helper with another run, with no run at all, and a caller of another kind.
  const strangers: EntryCaller[] = [appCaller({ runId: 'next' }), appCaller(), { kind: 'ui', appId: 'shop' }];
  for (const stranger of strangers) {
    assert.throws(() => sessions.events({ sessionId }, stranger), {
      code: 'unauthorized',
      userMessage: 'This browser session belongs to another app or run. Open a session in this run.',
    });
    assert.throws(() => sessions.closeSession(sessionId, stranger), { code: 'unauthorized', userMessage: undefined });
  }
  await assert.rejects(open('/', { kind: 'phone', peer: null }), { code: 'unauthorized' });
  // Does not throw, so the refused strangers have not ended the owner's session.
  sessions.events({ sessionId }, run);
});

const ends: { name: string; end: (sessionId: string) => unknown }[] = [
  { name: 'its page goes where no web page is', end: (id) => evaluate(id, `location.href = 'about:blank#x'; 0`) },
  { name: 'its tab is closed', end: () => tabs.closeAllTabs() },
  {
    name: 'its access is taken away, though the page hangs',
    end(id) {
      // The command is on its way before access is withdrawn, so ending the session has to fail
      // it, as the page never answers.
      const hangs = evaluate(id, 'for (;;);');
      access.setLevel('shop', BROWSER_CONNECTION.id, 'browser.debug', 'off');
      return hangs;
    },
  },
];
for (const { name, end } of ends) {
  test(`a session ends when ${name}`, async () => {
    const sessionId = await open();
    // Some of these ways end without an error. Where the pending command does fail, it must be
    // with this message.
    await Promise.resolve(end(sessionId)).catch((error) => {
      const text = 'This browser session ended before the command completed. Open a new session and retry.';
      assert.equal(error.userMessage, text);
    });
    await until(() => tabs.getAllTabs().length === 0);
    const text = 'This browser session is no longer active. Open a new browser session in this run and retry.';
    assert.throws(() => sessions.events({ sessionId }, run), { code: 'unavailable', userMessage: text });
  });
}

test('sessions are few, answer in time, and end when a view forgets them', async (t) => {
  // Comes before the sessions are made, so that their polling and their clock use the mocked time,
  // too.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'] });
  const shell = createMemoryShell();
  const window = shell.createWindow({ width: 1, height: 1, minWidth: 1, minHeight: 1, title: 'Test' });
  const slow = new DebugSessions(new TabManager(shell, window, { openExternal() {} }), access);
  const openFor = async (caller: EntryCaller) => (await slow.open({ url: 'https://a.example' }, caller)).sessionId;
  const view = appCaller();
  const ofView = await openFor(view);
  const ofRun = await openFor(run);
  // Six more after the two above make eight, which is the most allowed, so the next is refused.
  for (let count = 2; count < 8; count++) await openFor(run);
  await assert.rejects(openFor(run), { code: 'rate_limited' });

  // Exactly the idle limit is still allowed, and each reading starts the time anew. Only the
  // longer pause further down ends the view's session, while that of the run outlives all three.
  t.mock.timers.tick(120_000);
  slow.events({ sessionId: ofView }, view);
  t.mock.timers.tick(120_000);
  slow.events({ sessionId: ofView }, view);
  t.mock.timers.tick(120_100);
  assert.throws(() => slow.events({ sessionId: ofView }, view), { code: 'unavailable' });
  slow.events({ sessionId: ofRun }, run);

  // From here on no command is answered, so just a time limit or an end can settle what waits.
  shell.answers.command = () => new Promise(() => {});
  const command = slow.command({ sessionId: ofRun, method: 'Runtime.evaluate' }, run);
  t.mock.timers.tick(20_000);
  await assert.rejects(command, { code: 'unavailable', userMessage: 'Browser debugging command timed out.' });
  assert.throws(() => slow.events({ sessionId: ofRun }, run), { code: 'unavailable' });

  // This opening hangs in its preparation, and `reset` must reach it there and take its view away.
  const opening = openFor(run);
  slow.reset();
  await assert.rejects(opening, { code: 'unavailable' });
  assert.deepEqual(window.views, []);
  slow.close();
  await assert.rejects(openFor(run), { code: 'unauthorized' });
});
