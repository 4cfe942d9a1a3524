/*
 * Plays phones that watch a chat's page against a LiveView on a played desktop, and checks what
 * each phone is told, what stays in use and in which order calls are made. A table of lives covers
 * one phone from opening to its last phase: each row gets a fresh desktop and watch, runs its
 * play, lets queued work settle and compares the outcome. The tests after it cover what needs
 * several phones, repeated offers, moving tabs, control or input. Work is held back through slow
 * and made to fail through failing, both keyed by the text of a call. Since the view works in
 * promise chains, settle has to be awaited before an assertion on what a change led to.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PeerPath } from '../../../../shared/live-view-host.ts';
import type { LiveEvent } from './live-input.ts';
import type { LiveSnapshot, WatchPhone } from './live-watch.ts';
import { OWNER, offer, PlayedLiveView } from './testing-live-view.ts';

/**
 * Differs from OTHER in both parts. A phone with the same installation but another fingerprint
 * counts as a different one too, as a test below shows.
 */
const PHONE = { installationId: 'one', fingerprint: 'one' };
const OTHER = { installationId: 'two', fingerprint: 'two' };
const SECOND = 1_000;
const HOUR = 3_600 * SECOND;

/** A phone that watches the chat's page, with all that it was told. */
async function watch(desktop: PlayedLiveView, { id = 'w', phone = PHONE as WatchPhone, owner = OWNER } = {}) {
  // Starts with the snapshot that open returned, because a listener can be added once the watch
  // exists and hears later changes alone.
  const told = [desktop.view.open({ watchId: id, owner, phone })];
  desktop.view.onChange(id, (snapshot) => told.push(snapshot));
  await desktop.settle();
  return {
    told,
    // A getter, so that each read gives the newest snapshot and not the one from when the phone
    // was set up.
    get last() {
      return told.at(-1)!;
    },
    open: () => desktop.view.open({ watchId: id, owner, phone }),
    connect: (mark = 'first') => desktop.view.connect(phone, id, offer(mark), []),
    connected: (path: PeerPath) => desktop.peerChanged.emit({ peerId: id, state: 'connected', path }),
    disconnected: () => desktop.peerChanged.emit({ peerId: id, state: 'disconnected', path: null }),
    leave: () => desktop.view.detach(id),
    take: () => desktop.view.take(phone, id),
    pin: (tabId: string) => desktop.view.pin(phone, id, tabId),
    // The epoch is read when the input is made, as a phone would send that of the picture before
    // it. Without a tab it falls back to 0, which matches no page shown, since the first one has
    // epoch 1.
    input: (seq: number, event: LiveEvent, epoch = desktop.view.snapshot(id)?.tab?.epoch ?? 0) =>
      desktop.view.input(phone, id, { epoch, seq, event }),
  };
}

/**
 * Derived from the helper, so that a new method there can be used in the table without a second
 * declaration.
 */
type Watch = Awaited<ReturnType<typeof watch>>;

function state({ phase, endReason }: LiveSnapshot): string {
  return endReason ? `${phase}: ${endReason}` : phase;
}

/**
 * The list in use is sorted before it is compared, so the entries of a row have to stand in sorted
 * order: capture, hold, peer.
 */
const SEEN = ['capture a', 'hold a'];
const lives: {
  name: string;
  play(phone: Watch, desktop: PlayedLiveView): unknown;
  becomes: string;
  /** What is in use then. */
  uses?: string[];
}[] = [
  { name: 'sees the page of the agent', play() {}, becomes: 'live', uses: SEEN },
  {
    name: 'whose video never comes is given up after a minute',
    // The minute runs from the opening. The phone is still there when it is over, so the watch
    // ends in an error and does not merely rest.
    play: (_phone, { clock }) => clock.pass(60 * SECOND),
    becomes: 'ended: error',
  },
  {
    name: 'whose video comes in time goes on',
    async play(phone, { clock }) {
      // One second before the limit. The connected report then cancels the timer, so even an hour
      // later nothing has ended.
      clock.pass(59 * SECOND);
      await phone.connect();
      phone.connected('relay');
      clock.pass(HOUR);
    },
    becomes: 'live',
    uses: [...SEEN, 'peer w'],
  },
  {
    name: 'that breaks off for a minute is given up',
    play(phone, { clock }) {
      phone.connected('host');
      clock.pass(HOUR);
      // The report carries no path, so the last known one stays. It also starts a new minute, as
      // the first timer was cancelled when the phone connected.
      phone.disconnected();
      clock.pass(60 * SECOND);
    },
    becomes: 'ended: error',
  },
  {
    name: 'that leaves before it has a way has 15 seconds',
    play(phone, { clock }) {
      // No path is known yet, which counts as not direct, so leaving starts the short limit at
      // once.
      phone.leave();
      // 14 seconds and then one more pin the limit to exactly 15.
      clock.pass(14 * SECOND);
      assert.equal(phone.last.phase, 'grace');
      clock.pass(SECOND);
    },
    becomes: 'ended: stopped',
  },
  {
    name: 'that leaves a relayed way has 15 seconds',
    play(phone, { clock }) {
      // Connecting cancels the one-minute timer, so the end can come from the absence alone.
      phone.connected('relay');
      phone.leave();
      clock.pass(15 * SECOND);
    },
    becomes: 'ended: stopped',
  },
  {
    name: 'that comes back in time goes on',
    play(phone, { clock }) {
      phone.connected('relay');
      phone.leave();
      clock.pass(14 * SECOND);
      // Opening the same watch again cancels the limit with one second left. The hour after it
      // would show a timer that was forgotten.
      phone.open();
      clock.pass(HOUR);
    },
    becomes: 'live',
    uses: SEEN,
  },
  {
    name: 'that leaves a direct way keeps its video',
    play(phone, { clock }) {
      phone.connected('host');
      phone.leave();
      // A direct path has no limit on absence while it stays connected, so capture and hold are
      // still in use after an hour.
      clock.pass(HOUR);
    },
    becomes: 'grace',
    uses: SEEN,
  },
  {
    name: 'that leaves a direct way for a relayed one has 15 seconds from then on',
    play(phone, { clock }) {
      phone.connected('host');
      phone.leave();
      clock.pass(HOUR);
      // The change of path is what starts the 15 seconds. The hour before it does not count.
      phone.connected('relay');
      clock.pass(14 * SECOND);
      assert.equal(phone.last.phase, 'grace');
      clock.pass(SECOND);
    },
    becomes: 'ended: stopped',
  },
  { name: 'that stays away lets go of everything', play: stayAway, becomes: 'grace' },
  {
    name: 'that stayed away and comes back begins anew',
    async play(phone, desktop) {
      await stayAway(phone, desktop);
      // Waking queues a new look at the tab, so the snapshot returned right away cannot be live
      // yet.
      assert.equal(phone.open().phase, 'starting');
      await desktop.settle();
      // The tab is the same as before, but it was let go and taken again, and that counts as a new
      // page: epoch 1 becomes 2.
      assert.equal(phone.last.tab?.epoch, 2);
    },
    becomes: 'live',
    uses: SEEN,
  },
  {
    name: 'that stayed away and connects first begins anew',
    async play(phone, desktop) {
      await stayAway(phone, desktop);
      // No open comes first here: connecting has to wake the watch by itself, or there would be no
      // picture to send.
      await phone.connect();
    },
    becomes: 'live',
    uses: [...SEEN, 'peer w'],
  },
  {
    name: 'follows the agent while it is away',
    async play(phone, desktop) {
      phone.leave();
      // The agent has no page now. A watch that is away but not idle still follows, and its
      // snapshot says grace until the phone is back.
      desktop.current = null;
      desktop.view.refresh(OWNER);
      await desktop.settle();
      assert.equal(phone.last.phase, 'grace');
      phone.open();
    },
    becomes: 'no-page',
  },
  {
    name: 'stops',
    async play(phone, { view }) {
      // Connection, control and input each take something of their own. The row lists nothing in
      // use, so stopping has to let go of all three.
      await phone.connect();
      phone.take();
      await phone.input(1, { type: 'key', key: 'Enter' });
      view.stop('w');
    },
    becomes: 'ended: stopped',
  },
  {
    name: 'ends with its chat',
    // The reason is handed through to the phone as it was given.
    play: (_phone, { view }) => view.endOwner(OWNER, 'tab-closed'),
    becomes: 'ended: tab-closed',
  },
  {
    name: 'sees no page while that has crashed, and the page once it is loaded again',
    async play(phone, desktop) {
      // The tab stays the agent's current one, but a crashed tab counts as no page, so its capture
      // and hold are let go.
      desktop.crashedTabs.add('a');
      desktop.view.refresh(OWNER);
      await desktop.settle();
      assert.deepEqual([phone.last.phase, phone.last.tab, desktop.inUse], ['no-page', null, []]);
      desktop.crashedTabs.clear();
      desktop.view.refresh(OWNER);
    },
    becomes: 'live',
    uses: SEEN,
  },
  {
    name: 'ends with the page that sends videos',
    play: (_phone, { crashed }) => crashed.emit(),
    becomes: 'ended: error',
  },
  {
    name: 'ends when its next page cannot be shown',
    play(_phone, desktop) {
      // The agent is still on b when the capture fails. A second look would find the same tab, so
      // the watch ends.
      desktop.failing.add('capture b');
      desktop.current = 'b';
      desktop.view.refresh(OWNER);
    },
    becomes: 'ended: error',
  },
  {
    name: 'ends when its video stays on a page that it has left',
    async play(phone, desktop) {
      await phone.connect();
      // The capture of b works and the switch of the video does not. Going on would show page a
      // while input went to b, so the watch ends and both captures go.
      desktop.failing.add('switch w to b');
      desktop.current = 'b';
      desktop.view.refresh(OWNER);
    },
    becomes: 'ended: error',
  },
  {
    name: 'ends when it is removed',
    // The test says who may stay. This phone has the fingerprint that it turns down.
    play: (_phone, { view }) => view.endUnless(({ fingerprint }) => fingerprint !== 'one'),
    becomes: 'ended: stopped',
  },
];

/** On a direct way, until nothing is drawn for it any more. */
async function stayAway(phone: Watch, desktop: PlayedLiveView): Promise<void> {
  // The order matters: the direct path must be known before the phone leaves, or the 15-second
  // limit would start and end the watch. The disconnect then starts the minute after which the
  // watch rests.
  await phone.connect();
  phone.connected('host');
  phone.take();
  phone.leave();
  phone.disconnected();
  desktop.clock.pass(60 * SECOND);
  await desktop.settle();
  // Resting also gives the page back to the agent, and an owner whose watches are all idle counts
  // as not watched.
  assert.equal(desktop.view.isUserControlled(OWNER), false);
  assert.equal(desktop.view.ownerState(OWNER), 'none');
  assert.equal(phone.last.tab, null);
}

for (const { name, play, becomes, uses = [] } of lives) {
  test(`a phone ${name}`, async () => {
    const desktop = new PlayedLiveView();
    const phone = await watch(desktop);
    // A play may be plain or async; awaiting covers both.
    await play(phone, desktop);
    await desktop.settle();
    assert.equal(state(phone.last), becomes);
    assert.deepEqual(desktop.inUse.toSorted(), uses);
    if (phone.last.phase !== 'ended') return;
    // The watch itself is gone, while the phone has still been told how it ended.
    assert.equal(desktop.view.snapshot('w'), null);
    assert.equal(desktop.view.ownerState(OWNER), 'none');
    desktop.clock.pass(HOUR); // no timer is left
  });
}

test('two phones watch, a third one only in the place of one that stays away', async () => {
  const desktop = new PlayedLiveView();
  const first = await watch(desktop);
  const second = await watch(desktop, { id: 'v', phone: OTHER });
  const third = { watchId: 'u', owner: OWNER, phone: { installationId: 'three', fingerprint: 'three' } };
  // A refusal for lack of room is a snapshot, not an error, and leaves no watch behind, as the
  // next line checks.
  assert.equal(state(desktop.view.open(third)), 'ended: limit');
  assert.equal(desktop.view.snapshot('u'), null);
  // Both phones look at the same tab and share one capture.
  assert.equal(desktop.calls.filter((it) => it === 'capture a').length, 1);

  await stayAway(first, desktop);
  // The minute that passes in stayAway counts for the second phone as well.
  assert.equal(state(second.last), 'ended: error'); // it never connected
  // Fills the second place again, so that the third phone can get in by replacing the idle watch
  // alone.
  await watch(desktop, { id: 'v', phone: OTHER });
  assert.equal(desktop.view.open(third).phase, 'starting');
  assert.equal(state(first.last), 'ended: stopped');
});

test('a phone watches one chat, which is its own', async () => {
  const desktop = new PlayedLiveView();
  const { view } = desktop;
  const first = await watch(desktop);
  const refused = { code: 'not_found' };
  // The same installation with another fingerprint: not enough to get at the watch of the first.
  const key = { installationId: 'one', fingerprint: 'another' };
  for (const phone of [OTHER, key]) assert.throws(() => view.open({ watchId: 'w', owner: OWNER, phone }), refused);
  // Even the right phone cannot move a watch to another chat under the same id.
  assert.throws(() => view.open({ watchId: 'w', owner: 'chat/other', phone: PHONE }), refused);
  assert.throws(() => view.take(OTHER, 'w'), refused);
  assert.equal(first.last.phase, 'live');
  // A new watch id is another matter: opening it ends the former watch of the same installation,
  // whatever its fingerprint.
  await watch(desktop, { id: 'v', owner: 'chat/other', phone: key });
  assert.equal(state(first.last), 'ended: stopped');
});

test('an offer that is repeated gets its answer again, and another one keeps the connection', async () => {
  const desktop = new PlayedLiveView();
  const phone = await watch(desktop);
  // Refused before the host is asked, so it does not count among the answers at the end.
  await assert.rejects(desktop.view.connect(PHONE, 'w', 'v=0', []), { code: 'invalid_sdp' });
  const answer = await phone.connect();
  // The same offer is answered from what the watch remembers, without a call to the host.
  assert.equal(await phone.connect(), answer);
  assert.notEqual(await phone.connect('second'), answer);

  desktop.failing.add('answer w with a');
  await assert.rejects(phone.connect('third'), { code: 'unavailable' });
  // The failed offer was not the first, so the connection that already stood is kept.
  assert.ok(desktop.inUse.includes('peer w'));
  desktop.failing.clear();
  await phone.connect('third');
  // First, second, the third that failed and the third again make four. The repeated first one
  // adds none.
  assert.equal(desktop.calls.filter((it) => it.startsWith('answer')).length, 4);
});

test('a first offer that fails leaves no connection, and the phone may try again for a minute', async () => {
  const desktop = new PlayedLiveView();
  const phone = await watch(desktop);
  // Cancels the minute that began with the opening, so the end below can come only from the one
  // that the failed offer starts.
  phone.connected('host');
  desktop.failing.add('answer w with a');
  await assert.rejects(phone.connect(), { code: 'unavailable' });
  assert.equal(desktop.inUse.includes('peer w'), false);
  desktop.clock.pass(60 * SECOND);
  assert.equal(state(phone.last), 'ended: error');
});

test('a phone that connects while the agent moves on sees where it is', async () => {
  const desktop = new PlayedLiveView();
  const phone = await watch(desktop);
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holds the answer back, so that the agent can move in the middle of the connecting.
  desktop.slow.set('answer w with a', promise);
  const connecting = phone.connect();
  await desktop.settle();
  desktop.current = 'b';
  desktop.view.refresh(OWNER);
  await desktop.settle();
  // The capture of b may be there already, but the switch waits behind the answer in the queue of
  // host calls, so the phone still has page a.
  assert.equal(phone.last.tab?.epoch, 1);
  resolve();
  await connecting;
  await desktop.settle();
  // The new picture is there before the old one goes.
  assert.deepEqual(desktop.calls.slice(-4), ['capture b', 'switch w to b', 'end hold a', 'end capture a']);
  assert.equal(phone.last.tab?.epoch, 2);
});

test('a phone that stops while it connects leaves no connection', async () => {
  const desktop = new PlayedLiveView();
  const phone = await watch(desktop);
  const { promise, resolve } = Promise.withResolvers<void>();
  desktop.slow.set('answer w with a', promise);
  // The rejection is awaited from here on, before stop causes it, so that it is never unhandled.
  const connecting = assert.rejects(phone.connect(), { code: 'not_found' });
  await desktop.settle();
  desktop.view.stop('w');
  resolve();
  await connecting;
  await desktop.settle();
  // Closing the peer waits behind the answer in the same queue. Sent earlier, it would come before
  // the peer was there and leave it open.
  assert.deepEqual(desktop.inUse, []);
});

test('however often the agent moves meanwhile, a phone follows once more', async () => {
  const desktop = new PlayedLiveView();
  const phone = await watch(desktop);
  const { promise, resolve } = Promise.withResolvers<void>();
  // Keeps the look at b busy while the agent moves on, and the next line makes it fail once it is
  // let go.
  desktop.slow.set('capture b', promise);
  desktop.failing.add('capture b'); // the tab closes before it is drawn
  desktop.current = 'b';
  desktop.view.refresh(OWNER);
  await desktop.settle();
  // The first of these refreshes queues one more look and the other three find it queued. That
  // look reads where the agent is when it runs, which is d.
  for (const current of ['a', 'b', 'c', 'd']) {
    desktop.current = current;
    desktop.view.refresh(OWNER);
  }
  resolve();
  await desktop.settle();
  // Neither a nor c is captured on the way. The failure of b does not end the watch, because the
  // target is another tab by then.
  assert.deepEqual(
    desktop.calls.filter((it) => it.startsWith('capture')),
    ['capture a', 'capture b', 'capture d'],
  );
  // Page a had epoch 1 and d gets 2. The failed b used up none.
  assert.deepEqual([phone.last.phase, phone.last.tab?.epoch], ['live', 2]);
  assert.deepEqual(desktop.inUse, ['capture d', 'hold d']);
});

test('a phone that stops while its page begins to be drawn leaves no capture', async () => {
  const desktop = new PlayedLiveView();
  const { promise, resolve } = Promise.withResolvers<void>();
  desktop.slow.set('capture a', promise);
  await watch(desktop);
  desktop.view.stop('w');
  resolve();
  await desktop.settle();
  // The capture arrives after the stop and is given back at once. No hold was taken, so none is
  // undone.
  assert.deepEqual(desktop.calls, ['capture a', 'end capture a']);
});

test('a phone keeps the tab that it chose until that closes, and hears of every tab', async () => {
  const desktop = new PlayedLiveView();
  const { view, tabs, settle } = desktop;
  const phone = await watch(desktop);
  // Writes each tab as its id with what the phone sees and where the agent is, such as 'b seen'.
  const marks = () =>
    phone.last.tabs.map(({ id, watched, agent }) => `${id}${watched ? ' seen' : ''}${agent ? ' agent' : ''}`);
  const refresh = async () => {
    view.refresh(OWNER);
    await settle();
  };
  assert.throws(() => phone.pin('of another chat'), { code: 'not_found' });
  // The agent is on a, so this pins b.
  phone.pin('b');
  await settle();
  assert.deepEqual(marks(), ['a agent', 'b seen']);

  tabs.push({ tabId: 'c', title: 'C' });
  desktop.current = 'c';
  await refresh();
  assert.deepEqual(marks(), ['a', 'b seen', 'c agent']);
  const { length } = phone.told;
  await refresh();
  // The list of tabs is compared with the one last sent, so a look that finds nothing new tells
  // the phone nothing.
  assert.equal(phone.told.length, length, 'nothing has changed');

  // Takes out b, the pinned tab. The pin falls away and the phone goes to where the agent is.
  tabs.splice(1, 1);
  await refresh();
  assert.deepEqual(marks(), ['a', 'c seen agent']);
  // Choosing the agent's own tab clears the pin instead of setting one, so the phone goes along to
  // a below.
  phone.pin('c'); // from now on with the agent
  desktop.current = 'a';
  await refresh();
  assert.deepEqual(marks(), ['a seen agent', 'c']);
});

test('one phone at a time controls the page, until it is given or taken back', async () => {
  const desktop = new PlayedLiveView();
  const { view } = desktop;
  const changes: string[] = [];
  const phone = await watch(desktop);
  const other = await watch(desktop, { id: 'v', phone: OTHER });
  view.ownerChanged.listen((owner) => changes.push(`${owner === OWNER} ${view.ownerState(owner)}`));
  assert.equal(phone.take(), 'ok');
  // The phones that do not control the page are told who does.
  assert.deepEqual([phone.last.controller, other.last.controller], ['w', 'w']);
  const { length } = phone.told;
  assert.equal(phone.take(), 'ok');
  // Taking what one already has is fine, but nobody needs to hear of it.
  assert.equal(phone.told.length, length);
  assert.equal(other.take(), 'held');
  // The other phone does not have control, so its release changes nothing.
  view.release(OTHER, 'v');
  assert.ok(view.isUserControlled(OWNER));

  view.releaseOwner(OWNER);
  assert.equal(phone.last.controller, null);
  assert.equal(other.take(), 'ok');
  view.stop('v');
  assert.equal(phone.last.controller, null);
  // One change each for the first take, the release, the second take and the stop. After the stop
  // it is live and not none, because the first phone still watches.
  assert.deepEqual(changes, ['true controlled', 'true live', 'true controlled', 'true live']);

  desktop.current = null;
  view.refresh(OWNER);
  await desktop.settle();
  // Without a page there is nothing to take, even though control is free.
  assert.equal(phone.take(), 'no-page');
  phone.leave();
  // An away phone is answered as if the watch did not exist.
  assert.throws(() => phone.take(), { code: 'not_found' });
  assert.throws(() => phone.pin('a'), { code: 'not_found' });
});

test('the end of a chat asks nothing of its workspace, which would be made anew', async () => {
  const desktop = new PlayedLiveView();
  const phone = await watch(desktop);
  const other = await watch(desktop, { id: 'v', phone: OTHER });
  phone.take();
  // From here on, a read of the tabs fails the test.
  Object.defineProperty(desktop, 'tabs', { get: () => assert.fail('asked') });
  // The first phone has control, which is the harder case: giving it back in the usual way would
  // send the second phone a new snapshot, with the tabs in it.
  desktop.view.endOwner(OWNER, 'tab-closed');
  assert.deepEqual([state(phone.last), state(other.last)], ['ended: tab-closed', 'ended: tab-closed']);
  assert.equal(desktop.view.isUserControlled(OWNER), false);
});

test('input goes in order to the page that the phone saw, from the phone that controls it', async () => {
  const desktop = new PlayedLiveView();
  const phone = await watch(desktop);
  const enter = { type: 'key', key: 'Enter' } as const;
  assert.equal(await phone.input(1, enter), 'not-controller');
  phone.take();
  const { promise, resolve } = Promise.withResolvers<void>();
  // The picture is 1,000 by 800, and 5,000 of 10,000 is its middle: 500 and 400 in pixels.
  desktop.slow.set('tap 500 400', promise);
  const outcomes = [phone.input(2, { type: 'tap', x: 5_000, y: 5_000 }), phone.input(3, { type: 'text', text: 'x' })];
  // Number 2 is still under way, yet its repeat is answered at once and Enter is not pressed.
  assert.equal(await phone.input(2, enter), 'ok', 'a repeated one is not done again');
  await desktop.settle();
  // The text waits until the tap is done.
  assert.equal(desktop.calls.at(-1), 'tap 500 400');
  resolve();
  assert.deepEqual(await Promise.all(outcomes), ['ok', 'ok']);
  // Both went through one input port, opened for the first of them.
  assert.deepEqual(desktop.calls.slice(-3), ['input a', 'tap 500 400', 'text x']);

  // The page shown has epoch 1, so an input for epoch 0 was meant for something else.
  assert.equal(await phone.input(4, enter, 0), 'stale');
  const late = phone.input(5, enter);
  // Runs before the queued input gets its turn. Control is checked at that turn, not when the
  // input was handed in.
  desktop.view.releaseOwner(OWNER);
  assert.equal(await late, 'not-controller');
  assert.equal(desktop.inUse.includes('input a'), false);
  phone.take();
  phone.leave();
  // The phone still has control, but input waits for nobody who is away.
  assert.equal(await phone.input(6, enter), 'paused');
  assert.equal(desktop.calls.includes('key Enter'), false);
});

/**
 * The limit covers both steps of an input: opening the port to the page and sending the event
 * through it.
 */
const hangs = [
  { name: 'a page that hangs', call: 'text x' },
  { name: 'a page whose debugger does not attach', call: 'input a' },
];

for (const { name, call } of hangs) {
  test(`${name} holds up input for five seconds, and what comes late is not done`, async () => {
    const desktop = new PlayedLiveView();
    const phone = await watch(desktop);
    phone.take();
    const { promise, resolve } = Promise.withResolvers<void>();
    desktop.slow.set(call, promise);
    const hung = assert.rejects(phone.input(1, { type: 'text', text: 'x' }), { code: 'unavailable' });
    // Queued behind the one that hangs, so it can go once that has timed out.
    const next = phone.input(2, { type: 'text', text: 'y' });
    await desktop.settle();
    desktop.clock.pass(5 * SECOND);
    // Cleared before the promises go on, so that the second input finds a port and a page that
    // answer.
    desktop.slow.clear();
    await hung;
    assert.equal(await next, 'ok');
    const done = desktop.calls.length;
    // Lets the late step finish. A port that opens now is no longer the watch's, so the text is
    // not sent through it.
    resolve();
    await desktop.settle();
    assert.deepEqual(
      desktop.calls.slice(done).filter((it) => it.startsWith('text')),
      [],
    );
    desktop.view.stop('w');
    await desktop.settle();
    // A port that came too late has to be released as well, or the debugger would stay attached.
    assert.deepEqual(desktop.inUse, []);
  });
}

test('a pane that is dragged changes the size of the picture once', async () => {
  const desktop = new PlayedLiveView();
  const phone = await watch(desktop);
  const { length } = phone.told;
  // The widths come 100 ms apart, less than the 150 ms that a size has to last. The 50 ms at the
  // end complete them for the last one.
  const drag = (...widths: number[]) => {
    for (const width of widths) {
      desktop.size = { ...desktop.size, width };
      desktop.view.tabResized('a');
      desktop.clock.pass(100);
    }
    desktop.clock.pass(50);
  };
  // Ends at the width that the phone already knows, so nothing is sent.
  drag(900, 1_000);
  assert.equal(phone.told.length, length);
  drag(900, 800, 700);
  assert.equal(phone.told.length, length + 1);
  // A new size is not a new page: the epoch stays, and input made before the resize still counts.
  assert.deepEqual(phone.last.tab, { epoch: 1, width: 700, height: 800 });
});
