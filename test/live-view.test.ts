/*
 * Lets a paired phone watch and steer the page that a chat has open, with the demo program in a
 * real window on a test display and a relay, a TURN server and web pages run locally. A test asks
 * the chat to open a page, opens a viewer for that conversation, waits for the phase `live` and
 * then connects. The number drawn on a page tells which page the picture shows and how many clicks
 * and keys have reached it. The tests share one program and one pairing, which the last test
 * removes, so it has to stay last.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { openTestDisplay, type TestDisplay } from '../src/shell/chromium/testing/display.ts';
import { until } from '../src/shell/chromium/testing/engine.ts';
import { startTestPages, type TestPages } from '../src/shell/chromium/testing/pages.ts';
import { ask } from './ask.ts';
import { type App, startApp } from './driver/index.ts';
import type { DrivenPage } from './driver/page.ts';
import { DirectWay } from './phone-link/direct-way.ts';
import { pairWithDemo } from './phone-link/pair.ts';
import { type RemotePhone, startPhone } from './phone-link/phone-process.ts';
import { Relay } from './phone-link/relay.ts';
import { TurnServer } from './phone-link/turn-server.ts';
import { DRAW_NUMBER, VIEWER, Viewer } from './phone-link/viewer.ts';

/** Shows the number of its address and one more for each click and key, or the time as long as it is at `/busy`. */
const PAGE = `<!doctype html><title>Page</title>
  <canvas width="1200" height="700" style="position: absolute; inset: 0"></canvas> <script>
    const pen = document.querySelector('canvas').getContext('2d');
    let pictures = 0, presses = 0;
    ${DRAW_NUMBER}
    function draw() {
      const isBusy = location.pathname === '/busy';
      drawNumber(pen, isBusy ? Date.now() % 2 ** 24 : +location.pathname.slice(1) + presses);
      pen.clearRect(0, 50, 1200, 650);
      pen.fillStyle = 'black';
      for (let y = 80; y < 680; y += 20) pen.fillText('A line of a page that scrolls. '.repeat(8), 10, y + pictures % 20);
      pictures++;
      if (isBusy) requestAnimationFrame(draw);
    }
    draw();
    onclick = onkeydown = () => draw(presses++);
  </script>`;

/**
 * The first field takes the focus by itself, so the agent's keys land there. The large lower
 * margin makes the page long enough to scroll, and Save leaves its trace in the title.
 */
const FORM = `<!doctype html><title>Form</title>
  <form style="margin: 300px 400px 3000px"><input name="agent" autofocus> <input name="phone">
  <button type="button" onclick="document.title = 'Saved'">Save</button></form>`;
const WORDS = 'the user writes on ';

const skip = process.platform !== 'linux'; // real keys need a display
let display: TestDisplay;
let relay: Relay;
let turn: TurnServer;
let pages: TestPages;
let app: App;
let ui: DrivenPage;
let phone: RemotePhone;
before(async () => {
  // The `skip` option covers the tests but not this hook.
  if (skip) return;
  display = await openTestDisplay();
  relay = await Relay.start();
  turn = await TurnServer.start();
  // Phones and program get the local TURN server this way, so a relayed way exists without any
  // outside service.
  relay.access.issueIce = () => turn.issue();
  pages = await startTestPages(({ url }, response) => {
    response.setHeader('content-type', 'text/html');
    response.end({ '/phone': VIEWER, '/form': FORM }[url!] ?? PAGE);
  });
  const service = { ZIVRA_REMOTE_ENVIRONMENT: 'development', ZIVRA_REMOTE_ACCESS_URL: relay.url, ICE_HOST: turn.host };
  const NODE_OPTIONS = ['scripted-model.ts', 'ice-host.ts']
    .map((name) => `--import=${join(import.meta.dirname, name)}`)
    .join(' ');
  app = await startApp({ mode: 'demo', headless: false, env: { ...service, NODE_OPTIONS, DISPLAY: display.name } });
  ui = await app.view('http://localhost:');
  phone = await startPhone();
  await pairWithDemo(ui, phone, relay);
});
// Setup may have been skipped or have failed halfway, so each part is ended only if it exists. The
// phone and the program go before the servers they talk to, and the display goes last.
after(async () => {
  await phone?.[Symbol.asyncDispose]();
  await app?.stop();
  await pages?.close();
  await relay?.[Symbol.asyncDispose]();
  turn?.close();
  display?.end();
});

/**
 * The message is a tool's name followed by its arguments as JSON. This is a function because
 * `pages` is set only in the `before` hook.
 */
const openPage = (path: string) => `open_page ${JSON.stringify({ url: `${pages.site}/${path}` })}`;
const view = (conversationId: string) => Viewer.open(phone, pages, `${pages.site}/phone`, conversationId);
/** Nothing is left that draws or sends. */
const isUnseen = async () => !(await app.views()).some(({ title }) => title === 'Live view host');

test('a phone sees the page of a chat, busy or at rest, and nothing is drawn once it has gone', { skip }, async () => {
  const { id } = await ask(ui, null, [openPage('busy')]);
  const viewer = await view(id);
  await until(() => viewer.last?.phase === 'live');
  await viewer.connect();
  // The busy page draws the current time, so the age of the newest picture shows that pictures
  // keep coming.
  await until(() => viewer.run('ages.at(-1) < 5000'));
  const busy = viewer.last?.tabs?.find(({ watched }) => watched);
  await ask(ui, id, [openPage('4711')]);
  await viewer.shows(4711); // it follows the agent
  await viewer.call('browser.watch.tab', { tabId: busy?.id });
  await until(() => viewer.run('ages.at(-1) < 5000'));
  await viewer.close();

  // A new viewing starts with the agent's page, not with the busy tab that the phone chose last
  // time. This page draws nothing new by itself, so its picture has to come without a change.
  const next = await view(id);
  await until(() => next.last?.phase === 'live');
  await next.connect();
  await next.shows(4711);
  await until(async () => !(await next.run('isRelayed()'))); // although it could be
  await next.close();
  await until(isUnseen);
});

test('a phone takes the page over in the middle of a run and fills a form while the user types elsewhere', {
  skip,
}, async () => {
  await using typing = await UserWhoTypes.start();
  const { id } = await ask(ui, null, [openPage('form')]);
  const form = await app.view(`${pages.site}/form`);
  const field = (name: string) => form.evaluate<string>(`document.querySelector('[name=${name}]').value`);
  const viewer = await view(id);
  await until(() => viewer.last?.phase === 'live');
  // The run is not awaited yet: its 500 key presses leave time to take control in the middle. More
  // than three letters in the field prove that it is under way, and the field is read for
  // comparison only once the run has ended.
  const run = ask(ui, id, Array(500).fill('press_key {"key":"a"}'));
  await until(async () => (await field('agent')).length > 3);
  assert.deepEqual(await viewer.call('browser.control', { action: 'take' }), { control: 'you' });
  await run;
  const ofAgent = await field('agent');

  // Points are sent in ten-thousandths of the page's width and height, whatever the size of the
  // picture: 420 of 1200 pixels becomes 3500. The added 20 and 10 pixels lead from the corner of
  // the field to its inside.
  const point = await form.evaluate<object>(`(() => {
    const { x, y } = document.querySelector('[name=phone]').getBoundingClientRect();
    return { x: Math.round((x + 20) / innerWidth * 10_000), y: Math.round((y + 10) / innerHeight * 10_000) };
  })()`);
  await viewer.input({ type: 'tap', ...point });
  for (const text of ['Ada ', 'Lovelace', '!']) await viewer.input({ type: 'text', text });
  await viewer.input({ type: 'key', key: 'Backspace' });
  // Scrolling comes after the typing because it moves the field away from the point worked out
  // above.
  await viewer.input({ type: 'scroll', ...point, dx: 0, dy: 500 });
  await form.waitFor('scrollY > 0');
  assert.deepEqual([await field('phone'), await field('agent')], ['Ada Lovelace', ofAgent]);

  // Once the desktop has taken control back, the phone's input is refused. The phone then takes it
  // again, to show that a new run of the agent ends that control as well.
  await ui.evaluate(`platform.call('browser.liveTakeBack', { owner: 'chat/${id}' })`);
  await assert.rejects(viewer.input({ type: 'tap', ...point }), /not-controller/);
  await viewer.call('browser.control', { action: 'take' });
  await ask(ui, id, ['click {"target":"Save"}']); // the agent's run needs the page
  await form.waitFor(`document.title === 'Saved'`);
  assert.equal(viewer.last?.control, 'agent');
  await viewer.close();
  await typing.end();
});

test('a phone that loses its direct way comes back by a relayed one, on which the picture is small', {
  skip,
}, async () => {
  const { id } = await ask(ui, null, [openPage('4713')]);
  using way = await DirectWay.open();
  const viewer = await view(id);
  await until(() => viewer.last?.phase === 'live');
  // While the TURN server refuses, the first connection can only be the direct one. It accepts
  // again before that way breaks, so the second connection has a relayed way to use.
  turn.isRefusing = true;
  await viewer.connect(way);
  await viewer.shows(4713);
  turn.isRefusing = false;
  way.break();
  await phone.close();
  await phone.open();
  await viewer.watch(id);
  await until(() => viewer.last?.phase === 'live');
  await viewer.reconnect();
  await viewer.shows(4713);
  await viewer.call('browser.control', { action: 'take' });
  await viewer.input({ type: 'tap', x: 5_000, y: 5_000 });
  await viewer.input({ type: 'key', key: 'Enter' });
  // The page started at 4713, and the tap and the key each add one: 4715 proves that both arrived.
  await viewer.shows(4715);
  await until(() => viewer.run('video.videoWidth === 720'));
  await viewer.close();
});

test('a phone that comes back finds its picture, which ends with the page that sends it, or with the pairing', {
  skip,
}, async () => {
  const { id } = await ask(ui, null, [openPage('4712')]);
  const first = await view(id);
  await until(() => first.last?.phase === 'live');
  await first.connect();
  await first.shows(4712);
  await phone.close();
  await phone.open();
  await first.watch(id);
  await until(() => first.last?.phase === 'live');
  // Only the phone's link was closed and opened. The connection that carries the picture has
  // outlived it, so no second `connect` is needed here.
  assert.equal(await first.run('peer.connectionState'), 'connected');

  const page = await app.view(`${pages.site}/4712`);
  // The crash may take the answer to this command with it, so it is neither awaited nor allowed to
  // fail the test.
  page.send('Page.crash').catch(() => {});
  await until(() => first.last?.phase === 'no-page');
  const tabId = first.last?.tabs?.[0]?.id;
  await ui.evaluate(`platform.call('browser.reload', { tabId: '${tabId}' })`);
  await until(() => first.last?.phase === 'live');
  await first.shows(4712);

  const host = await app.view('Live view host');
  host.send('Page.crash').catch(() => {});
  await until(() => first.last?.endReason === 'error');
  const next = await view(id);
  await until(() => next.last?.phase === 'live');
  await next.connect();
  await next.shows(4712);

  // A watch goes on giving values, but the promise keeps the first one.
  const { result } = await ui.evaluate<{ result: { phones: { id: string }[] } }>(`new Promise((resolve) =>
    platform.watch('remote.status', {}, (result) => resolve({ result })))`);
  await ui.evaluate(`platform.call('remote.removePhone', { id: '${result.phones[0]!.id}' })`);
  await until(isUnseen);
});

/** Types into a field over the interface until the end. */
class UserWhoTypes {
  #isOver = false;
  #typed = '';
  #typing: Promise<void>;

  static async start(): Promise<UserWhoTypes> {
    await ui.evaluate(`globalThis.field = document.body.appendChild(document.createElement('textarea'));
      field.style = 'position: fixed; inset: 0; z-index: 1000'`);
    // The first keys may come before the window or the field has the focus, so click and key are
    // repeated until an x has arrived. Several may have arrived by then, so the field is emptied
    // before the counted typing starts.
    while (!(await ui.evaluate('field.matches(":focus") && document.hasFocus() && field.value'))) {
      await display.input('mousemove', 400, 400, 'click', 1, 'key', 'x');
    }
    await ui.evaluate(`field.value = ''`);
    return new UserWhoTypes();
  }

  private constructor() {
    this.#typing = this.#type();
  }

  /**
   * The end is looked at only between two rounds, so `#typed` holds whole rounds, each added after
   * it was typed.
   */
  async #type(): Promise<void> {
    while (!this.#isOver) {
      await display.input('type', '--delay', 40, WORDS);
      this.#typed += WORDS;
    }
  }

  /**
   * Keys can reach the page later than the display command ends, hence the wait for the length.
   * The comparison then shows that no key of the user was lost and none of the phone's or the
   * agent's came in between.
   */
  async end(): Promise<void> {
    this.#isOver = true;
    await this.#typing;
    await ui.waitFor(`field.value.length >= ${this.#typed.length}`);
    assert.equal(await ui.evaluate('field.value'), this.#typed);
  }

  /**
   * Runs after `end` as well as after a failed test. Waiting for `#typing` a second time does no
   * harm, and the typing must be over before the field goes.
   */
  async [Symbol.asyncDispose](): Promise<void> {
    this.#isOver = true;
    await this.#typing;
    await ui.evaluate('field.remove()');
  }
}
