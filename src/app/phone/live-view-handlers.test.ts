/*
 * Plays phones against the live view handlers, with a played desktop, a chat whose state the tests
 * set, and a clock that they move by hand. Each test gets a fresh set from one helper, and phones
 * made from the same set share its handlers, so they can compete for one page or renew one watch.
 * Because time and the agent stand still until told otherwise, a test first starts a call, lets
 * the pending work settle, and only then moves the clock or the chat's state.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { OWNER, offer, PlayedLiveView } from '../../capabilities/browser/internal/live/testing-live-view.ts';
import { PlayedPhone } from '../../platform/ingress/remote/internal/policy/testing-phone.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { Listeners } from '../../shared/listeners.ts';
import { liveViewHandlers } from './live-view-handlers.ts';
import { TurnCredentialCache } from './turn-credentials.ts';

const SECOND = 1_000;
const HOUR = 3_600 * SECOND;
/**
 * The handler builds the owner key from this id again, so it must be the part that follows the
 * prefix.
 */
const conversationId = OWNER.slice('chat/'.length);
const watchId = randomUUID();
const another = randomUUID();

/** A desktop with one chat. */
function prepare() {
  const desktop = new PlayedLiveView();
  const { clock } = desktop;
  const chat = { state: 'idle', changes: new Listeners(), cancelled: 0 };
  // The state is set before the listeners are told, since they read it back through the service.
  const set = (state: string) => {
    chat.state = state;
    chat.changes.emit();
  };
  // The service can be switched off by isThere. Successful issues are counted in issued, while
  // calls counts failed attempts too.
  const turn = { isThere: true, issued: 0, calls: 0 };
  const issue = async () => {
    turn.calls++;
    if (!turn.isThere) throw new Error('no service');
    // The number in the address tells one issue from the next: turn:1, then turn:2. Each lasts an
    // hour on the played clock.
    return { iceServers: [{ urls: [`turn:${++turn.issued}`] }], expiresAt: clock.wallMs() + HOUR };
  };
  const live = {
    liveView: desktop.view,
    turn: new TurnCredentialCache(issue, null, () => clock.wallMs()),
    isEnabled: true,
    enabled: () => live.isEnabled,
  };
  const service = {
    get(id: string) {
      if (id !== conversationId) throw new EntryError('not_found', 'This chat is gone.');
      return { state: chat.state };
    },
    onChange: (listener: () => void) => chat.changes.listen(listener),
    // Cancelling is only counted. The chat stays in its state until a test changes it, which makes
    // the wait for the agent visible.
    cancel: () => chat.cancelled++,
  };
  const handlers = liveViewHandlers({ live, clock, chat: service as never });
  // Each call makes another phone on the same handlers and clock. A test that needs the same phone
  // twice passes one installation id to both.
  const phone = (options: { minor?: number; phoneInstallationId?: string } = {}) =>
    new PlayedPhone(handlers, { clock, ...options });
  return { desktop, clock, chat, set, turn, live, phone };
}

type Desktop = ReturnType<typeof prepare>;

const control = (phone: PlayedPhone, action: 'take' | 'release', id = watchId) =>
  phone.change('browser.control', { watchId: id, action });

/**
 * The two sides of the border: version 9 must get no tabs field at all, version 10 gets the list.
 */
const minors = [
  { minor: 9, tabs: undefined },
  { minor: 10, tabs: ['a', 'b'] },
];

for (const { minor, tabs } of minors) {
  test(`a phone of version ${minor} watches a chat, and hears what happens there`, async () => {
    const { desktop, clock, set, phone, live } = prepare();
    const stream = await phone({ minor }).watch('browser.watch', { conversationId, watchId });
    const [first] = stream.values;
    assert.deepEqual(
      [first?.phase, first?.tab, first?.control, first?.agentRunning],
      ['starting', null, 'agent', false],
    );
    assert.deepEqual(first?.ice, { servers: [{ urls: ['turn:1'] }], expiresAt: clock.wallMs() + HOUR });
    await desktop.settle();
    set('running');
    clock.pass(SECOND);
    const last = stream.values.at(-1);
    assert.deepEqual(
      [last?.phase, last?.tab, last?.agentRunning],
      ['live', { epoch: 1, width: 1_000, height: 800 }, true],
    );
    assert.deepEqual(
      last?.tabs?.map(({ id }) => id),
      tabs,
    );

    // With the switch off, a new watch is not refused. It gets a single ended value that names the
    // reason, and its empty tab list again appears only from version 10.
    live.isEnabled = false;
    const { values } = await phone({ minor }).watch('browser.watch', { conversationId, watchId: another });
    assert.deepEqual(values, [
      {
        ...{ phase: 'ended', endReason: 'disabled', tab: null, control: 'agent', agentRunning: false },
        ice: { servers: [], expiresAt: 0 },
        ...(tabs && { tabs: [] }),
      },
    ]);
  });
}

type Refusal = [code: string, text?: string];

const unavailable: Refusal = ['unavailable', 'Live view is not available now. Try again.'];
/**
 * In each case the phone already watches the chat with the shared watch id. The call then makes
 * its one wrong move, with the desktop at hand to prepare the trouble.
 */
const refusals: {
  name: string;
  call(phone: PlayedPhone, desktop: Desktop): Promise<unknown>;
  refusal: Refusal;
}[] = [
  {
    name: 'a chat that is gone',
    call: (phone) => phone.watch('browser.watch', { conversationId: another, watchId: another }),
    refusal: ['not_found'],
  },
  {
    name: 'a watch of another phone',
    // A second phone uses the id under which the first one watches, and hears not_found, as if
    // there were no such watch.
    call: (_phone, { phone }) => phone().watch('browser.watch', { conversationId, watchId }),
    refusal: ['not_found'],
  },
  {
    name: 'a tab of another chat',
    call: (phone) => phone.change('browser.watch.tab', { watchId, tabId: 'c' }),
    refusal: ['not_found'],
  },
  {
    name: 'an offer of something else',
    call: (phone) => phone.change('browser.watch.connect', { watchId, offerSdp: 'v=0' }),
    refusal: ['invalid_args', 'The video offer is not valid.'],
  },
  {
    name: 'a video that fails',
    call(phone, { desktop }) {
      desktop.failing.add(`answer ${watchId} with a`);
      return phone.change('browser.watch.connect', { watchId, offerSdp: offer('mark') });
    },
    refusal: unavailable,
  },
  {
    name: 'a fault of the program',
    call(phone, { desktop }) {
      // The failure's own text holds an address. The expected refusal is the general one, which
      // proves that the text does not reach the phone.
      Object.defineProperty(desktop, 'tabs', { get: () => assert.fail('https://secret.example') });
      return phone.change('browser.watch.tab', { watchId, tabId: 'b' });
    },
    refusal: unavailable,
  },
  {
    name: 'a page that another phone controls',
    async call(phone, { phone: anotherPhone }) {
      const other = anotherPhone();
      await other.watch('browser.watch', { conversationId, watchId: another });
      await new Promise(setImmediate);
      await control(other, 'take', another);
      // Releasing a page that someone else controls is no error: the answer tells who has it, and
      // the other phone keeps it, as the refused take shows.
      assert.deepEqual(await control(phone, 'release'), { control: 'other-phone' });
      return control(phone, 'take');
    },
    refusal: ['denied', 'Another iPhone controls this page.'],
  },
  {
    name: 'control of no page',
    async call(phone, { desktop }) {
      // The view notices the missing page only after a refresh and some settling, so both come
      // before the take.
      desktop.current = null;
      desktop.view.refresh(OWNER);
      await desktop.settle();
      return control(phone, 'take');
    },
    refusal: ['unavailable', 'No page to watch.'],
  },
  {
    name: 'control while the agent does not stop',
    async call(phone, { set, clock, desktop }) {
      set('running');
      // Not awaited here, because it cannot end before the clock moves. Settling first lets the
      // handler set its timer; the ten seconds then run out while the chat is still running.
      const taken = control(phone, 'take');
      await desktop.settle();
      clock.pass(10 * SECOND);
      return taken;
    },
    refusal: ['unavailable', 'The agent did not stop. Try again.'],
  },
];

for (const { name, call, refusal } of refusals) {
  test(`a phone is refused ${name}`, async () => {
    const desktop = prepare();
    const phone = desktop.phone();
    await phone.watch('browser.watch', { conversationId, watchId });
    await desktop.desktop.settle();
    const [code, message = code] = refusal; // without a text, the played phone's error has its code for one
    await assert.rejects(call(phone, desktop), { code, message });
  });
}

// No watch is opened here, yet the answer is unavailable and not not_found: the switch is checked
// before the watch is looked up.
test('where the live view is off, a phone can do nothing with it', async () => {
  const { live, phone: connect } = prepare();
  live.isEnabled = false;
  const phone = connect();
  const event = { type: 'key', key: 'Enter' } as const;
  const calls = [
    phone.change('browser.watch.connect', { watchId, offerSdp: offer('mark') }),
    phone.change('browser.watch.tab', { watchId, tabId: 'a' }),
    control(phone, 'release'),
    phone.change('browser.input', { watchId, epoch: 1, seq: 1, event }),
  ];
  for (const call of calls) await assert.rejects(call, { code: 'unavailable', message: 'unavailable' });
});

test('a phone takes the page once the agent has stopped, uses it and gives it back', async () => {
  const { desktop, chat, set, phone: connect } = prepare();
  const phone = connect();
  await phone.watch('browser.watch', { conversationId, watchId });
  await desktop.settle();
  // Waiting counts as work too, so taking the page must cancel the agent first.
  set('waiting');
  const taken = control(phone, 'take');
  await desktop.settle();
  assert.equal(chat.cancelled, 1);
  // A change from waiting to running is a change of state but no rest, so control must not pass
  // yet. Only idle below completes the take.
  set('running');
  await desktop.settle();
  assert.equal(desktop.view.isUserControlled(OWNER), false);
  set('idle');
  assert.deepEqual(await taken, { control: 'you' });

  const event = { type: 'text', text: 'Hello' } as const;
  const type = (seq: number) => phone.change('browser.input', { watchId, epoch: 1, seq, event });
  assert.deepEqual(await type(1), { outcome: 'ok' });
  assert.equal(desktop.calls.at(-1), 'text Hello');
  assert.deepEqual(await control(phone, 'release'), { control: 'agent' });
  // Input after the release is not an error for the phone. It comes back as an ordinary outcome,
  // and the text is not typed.
  assert.deepEqual(await type(2), { outcome: 'not-controller' });
});

test('a phone that comes with a new session goes on with its video, and one that stops ends it', async () => {
  const { desktop, phone } = prepare();
  const phoneInstallationId = randomUUID();
  const former = phone({ phoneInstallationId });
  await former.watch('browser.watch', { conversationId, watchId });
  const next = phone({ phoneInstallationId });
  await next.watch('browser.watch', { conversationId, watchId });
  await desktop.settle();
  // The newer stream has taken over the watch, so the end of the former session leaves the video
  // alone.
  former.end();
  assert.equal(desktop.view.snapshot(watchId)?.phase, 'live');
  // A session that ends leaves the watch in grace, from which the same phone can bring it back by
  // opening it again. A deliberate stop, at the end of this test, removes it at once.
  next.end();
  assert.equal(desktop.view.snapshot(watchId)?.phase, 'grace');

  const last = await phone({ phoneInstallationId }).watch('browser.watch', { conversationId, watchId });
  assert.equal(desktop.view.snapshot(watchId)?.phase, 'live');
  await last.stop();
  assert.equal(desktop.view.snapshot(watchId), null);
});

test('a phone gets new servers ten minutes before the old ones expire', async () => {
  const { desktop, clock, turn, phone } = prepare();
  const stream = await phone().watch('browser.watch', { conversationId, watchId });
  const refresh = async () => {
    // Servers that last 3,600 seconds are renewed after 3,000, so the clock moves just that far.
    // Settling then lets the new credentials arrive before the stream is read.
    clock.pass(HOUR - 600 * SECOND);
    await desktop.settle();
    clock.pass(SECOND);
    return stream.values.at(-1)?.ice.servers;
  };
  assert.deepEqual(await refresh(), [{ urls: ['turn:2'] }]);
  turn.isThere = false;
  // When the service is gone the phone is sent an empty list, not the old servers.
  assert.deepEqual(await refresh(), []);
  const { calls } = turn;
  await refresh();
  // An empty list has no expiry, so no further timer is set and the service is not asked again.
  assert.equal(turn.calls, calls, 'without servers nothing expires');
});
