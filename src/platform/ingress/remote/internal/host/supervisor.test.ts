/*
 * Drives `ConnectorSupervisor` through starting, failing, sleeping and stopping while processes,
 * clock, randomness and tickets are all played, so an hour passes at once. `supervise` builds the
 * supervisor together with `played`, whose fields a test swaps midway to change what the next
 * ticket, renewal or spawn does. Tests speak for the child process with `say`, `open` and `close`,
 * and `heard()` gives the commands that reached it since the last call. Tickets arrive as
 * promises, so a step must settle before its effect can be checked.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import { PlayedClock } from '../connector/testing-clock.ts';
import { ControlError } from './control-client.ts';
import { type ConnectorConfig, type ConnectorState, ConnectorSupervisor } from './supervisor.ts';
import { PlayedConnectors } from './testing-connector-child.ts';

const MINUTE = 60_000;
const CONFIG: ConnectorConfig = {
  ...{ environment: 'development', accountId: randomUUID(), desktopId: randomUUID() },
  ...{ relayUrl: 'wss://relay.example', identityKey: 'A'.repeat(43) },
};

/** A supervisor whose processes, tickets and time are played. */
function supervise() {
  const clock = new PlayedClock();
  const connectors = new PlayedConnectors();
  const states: ConnectorState[] = [];
  const warnings: string[] = [];
  // The callbacks below look these fields up at each call, so a replaced field takes effect from
  // the next one.
  const played = {
    random: 0,
    config: CONFIG as ConnectorConfig | null,
    ticket: async (): Promise<string> => 'ticket',
    renewals: 0,
    renewal: async (): Promise<string> => 'renewal',
    spawn: () => connectors.spawn(),
    generationsEnded: 0,
  };
  const supervisor = new ConnectorSupervisor({
    clock,
    spawn: () => played.spawn(),
    random: () => played.random,
    config: () => played.config,
    pins: () => [],
    openingTicket: () => played.ticket(),
    renewalTicket() {
      played.renewals++;
      return played.renewal();
    },
    onState: (state) => states.push(state),
    // Forwarded messages go into the same list as the states, so one assertion covers the order of
    // both.
    onMessage: (message, generation) => states.push(`${message.t} ${generation}` as ConnectorState),
    onGeneration: () => void played.generationsEnded++,
    warn: (text) => warnings.push(text),
  });
  const open = (leaseMs = 15 * MINUTE) =>
    connectors.child.say({ t: 'relay.open', socketId: randomUUID(), leaseDeadline: clock.wallMs() + leaseMs });
  const close = (code: number, status = 0) => connectors.child.say({ t: 'relay.closed', code, status });
  /** Lets the tickets on their way arrive, too. */
  const pass = async (ms: number) => {
    // Settled before the clock moves, so that timers set on a ticket's arrival already exist, and
    // again afterwards for tickets that those timers ask for.
    await settled();
    clock.pass(ms);
    await settled();
  };
  const goOnline = async () => {
    supervisor.start();
    await settled();
    open();
    // Emptied, so that a test later sees only what follows the opening.
    connectors.child.heard();
  };
  return { ...{ clock, connectors, states, warnings, played, supervisor, open, close, pass, goOnline } };
}

type Played = ReturnType<typeof supervise>;

test('a process is configured, connected with a ticket, and stopped with all that belonged to it', async () => {
  const { supervisor, connectors, states, open, played, pass } = supervise();
  supervisor.start();
  // A second start must not bring a second process.
  supervisor.start();
  assert.equal(connectors.started.length, 1);
  await settled();
  assert.deepEqual(connectors.child.heard(), ['config', 'pins', 'connect']);
  open();
  const { generation } = supervisor;
  connectors.child.say({ t: 'pair.confirmed', routeId: randomUUID(), sessionId: 'A'.repeat(43) });
  // This one lacks its ids and must not be passed on: the list below holds a single
  // `pair.confirmed`.
  connectors.child.say({ t: 'pair.confirmed' });
  connectors.child.say({ t: 'ready' });
  supervisor.stop();
  assert.ok(connectors.child.isKilled);
  assert.equal(played.generationsEnded, 1);
  assert.ok(supervisor.generation > generation);
  // What the stopped process still says must change nothing, and in the hour that follows no timer
  // may start another.
  open();
  connectors.child.say({ t: 'pair.confirmed', routeId: randomUUID(), sessionId: 'A'.repeat(43) });
  await pass(60 * MINUTE);
  assert.deepEqual(states, ['connecting', 'online', `pair.confirmed ${generation}`, 'stopped']);
  assert.equal(connectors.started.length, 1);
});

/**
 * `reconnects` marks the ends that last until `reconnect()` is called; for these the test goes on
 * to check that neither waking nor time leads out of them.
 */
const ends: { name: string; end(it: Played): unknown; state: ConnectorState; reconnects?: boolean }[] = [
  { name: 'replaced by another desktop', end: (it) => it.close(4002), state: 'replaced', reconnects: true },
  { name: 'closed by the relay', end: (it) => it.close(4005), state: 'offline' },
  { name: 'refused once', end: (it) => it.close(0, 401), state: 'connecting' },
  {
    name: 'refused twice',
    async end(it) {
      it.close(0, 401);
      // Lets the next ticket arrive, so the second 401 refuses a new attempt and not the same one
      // again.
      await settled();
      it.close(0, 401);
    },
    state: 'rejected',
    reconnects: true,
  },
  {
    name: 'refused again after it was open',
    async end(it) {
      it.close(0, 401);
      await settled();
      // Opening makes the supervisor forget the earlier refusal, so the 401 that follows counts as
      // a first one.
      it.open();
      it.close(0, 401);
    },
    state: 'connecting',
  },
  {
    name: 'told of a broken message',
    end: (it) => it.connectors.child.say({ t: 'fault', code: 'invalid_message' }),
    state: 'online',
  },
  {
    name: 'told that its configuration is bad',
    end: (it) => it.connectors.child.say({ t: 'fault', code: 'invalid_config' }),
    state: 'failed',
  },
  {
    name: 'left without a right to tickets',
    async end(it) {
      it.played.ticket = () => Promise.reject(new ControlError('not_found'));
      it.close(1006);
      // Long enough for the first retry to ask for its ticket and be refused.
      await it.pass(4_000);
    },
    state: 'rejected',
    reconnects: true,
  },
  {
    name: 'left without tickets for a while',
    async end(it) {
      // Unlike `not_found`, this error is taken as passing, so the state stays `offline` and not
      // `rejected`.
      it.played.ticket = () => Promise.reject(new ControlError('unavailable'));
      it.close(1006);
      await it.pass(4_000);
    },
    state: 'offline',
  },
];

for (const { name, end, state, reconnects = false } of ends) {
  test(`an open connection that is ${name} is ${state}`, async () => {
    const it = supervise();
    await it.goOnline();
    await end(it);
    assert.equal(it.supervisor.state, state);
    if (!reconnects) return;
    it.supervisor.suspend(); // it waits for the user, not for the computer
    it.supervisor.resume();
    await it.pass(60 * MINUTE);
    assert.equal(it.supervisor.state, state);
    it.played.ticket = async () => 'new';
    it.connectors.child.heard();
    it.supervisor.reconnect();
    await settled();
    // The running process is used again: it already has its configuration and pins and needs only
    // the ticket.
    assert.deepEqual(it.connectors.child.heard(), ['connect']);
    assert.equal(it.connectors.started.length, 1);
  });
}

test('failed connections are tried again, ever later', async () => {
  const { played, supervisor, clock } = supervise();
  let asked = 0;
  // The upper end of the random part, which gives the longest waits.
  played.random = 1;
  played.ticket = () => {
    asked++;
    return Promise.reject(new Error('no network'));
  };
  supervisor.start();
  await settled();
  const waits: number[] = [];
  for (let number = 1; number <= 7; number++) {
    const start = clock.steadyMs();
    // `asked` is 1 after the start, so round `number` moves the clock until attempt `number + 1`
    // is made. Waits are measured in steps of half a second.
    while (asked === number) clock.pass(500);
    waits.push(clock.steadyMs() - start);
    await settled();
  }
  // The numbers fit two seconds plus a part that doubles, 2, 4, 8 and 16, and then stays at 30
  // instead of reaching 32.
  assert.deepEqual(waits, [4_000, 6_000, 10_000, 18_000, 32_000, 32_000, 32_000]);
});

test('a process that crashes is started three times in five minutes, and then no more until the user asks', async () => {
  const { connectors, supervisor, pass, played } = supervise();
  supervisor.start();
  for (let crash = 1; crash <= 3; crash++) {
    connectors.child.crash();
    assert.equal(supervisor.state, 'offline');
    // One millisecond short of a second nothing has started yet; the next one brings the restart.
    await pass(999);
    assert.equal(connectors.started.length, crash);
    await pass(1);
    assert.equal(connectors.started.length, crash + 1);
  }
  await pass(5 * MINUTE);
  connectors.child.crash();
  await pass(1_000);
  assert.equal(connectors.started.length, 5); // the window has moved on
  // Together with the crash before them these make three in the new window, so the one after the
  // loop is the fourth and ends the restarts.
  for (const _ of [1, 2]) {
    connectors.child.crash();
    await pass(1_000);
  }
  connectors.child.crash();
  assert.equal(supervisor.state, 'failed');
  // One for each crash: three, one, two and the last.
  assert.equal(played.generationsEnded, 7);
  await pass(60 * MINUTE);
  assert.equal(connectors.started.length, 7);
  supervisor.reconnect();
  await settled();
  assert.deepEqual(connectors.child.heard(), ['config', 'pins', 'connect']);
});

test('a process that cannot even be started counts as crashed', async () => {
  const { supervisor, played, connectors, pass } = supervise();
  let tries = 0;
  played.spawn = () => {
    if (++tries < 3) throw new Error('too many processes');
    return connectors.spawn();
  };
  supervisor.start();
  // The first try comes at once and the others a second apart, so the third, which succeeds, falls
  // at two seconds.
  await pass(2_000);
  assert.equal(supervisor.state, 'connecting');
  assert.equal(connectors.started.length, 1);
});

const held: { name: string; hold(it: Played): void; release(it: Played): void }[] = [
  { name: 'replaced', hold: (it) => it.close(4002), release: (it) => it.supervisor.reconnect() },
  { name: 'asleep', hold: (it) => it.supervisor.suspend(), release: (it) => it.supervisor.resume() },
];

for (const { name, hold, release } of held) {
  test(`a process that crashes while ${name} is started again and waits`, async () => {
    const it = supervise();
    await it.goOnline();
    hold(it);
    it.connectors.child.crash();
    await it.pass(MINUTE);
    // The new process is made ready, but may not connect before the hold is released.
    assert.deepEqual(it.connectors.child.heard(), ['config', 'pins']);
    release(it);
    await settled();
    assert.deepEqual(it.connectors.child.heard(), ['connect']);
  });
}

test('sleep between a crash and the restart holds the restart back only until the waking', async () => {
  for (const wakesFirst of [true, false]) {
    const it = supervise();
    await it.goOnline();
    it.connectors.child.crash();
    it.supervisor.suspend();
    // Sleep is shown even in the gap where no process runs.
    assert.equal(it.supervisor.state, 'suspended');
    if (wakesFirst) it.supervisor.resume();
    await it.pass(1_000);
    // If the computer is awake by the time of the restart, the new process connects at once. If it
    // still sleeps, the process gets only its configuration and pins.
    assert.deepEqual(it.connectors.child.heard(), wakesFirst ? ['config', 'pins', 'connect'] : ['config', 'pins']);
    // For the run that woke before, this is a second waking and must not cause a second connect.
    it.supervisor.resume();
    await settled();
    assert.deepEqual(it.connectors.child.heard(), wakesFirst ? [] : ['connect']);
  }
});

test('a ticket that comes late is used only where it is still wanted, and once', async () => {
  const { supervisor, connectors, played, open } = supervise();
  const tickets: PromiseWithResolvers<string>[] = [];
  // Each request gets a promise of its own, which the test resolves by hand to choose the moment
  // of arrival.
  played.ticket = () => {
    tickets.push(Promise.withResolvers());
    return tickets.at(-1)!.promise;
  };
  supervisor.start();
  const [child] = connectors.started;
  child!.heard();
  supervisor.suspend();
  open(); // it was on its way
  assert.equal(supervisor.state, 'suspended');
  supervisor.resume();
  // The ticket asked for before the sleep is still on its way, so waking waits for that one and
  // does not ask again.
  assert.equal(tickets.length, 1);
  tickets[0]!.resolve('first');
  await settled();
  assert.deepEqual(child!.heard(), ['disconnect', 'connect']);

  supervisor.suspend();
  supervisor.resume();
  supervisor.suspend();
  // It arrives during sleep and is dropped, not kept: the next waking asks for a third ticket. The
  // two disconnects below come from the two suspensions.
  tickets[1]!.resolve('while it sleeps');
  await settled();
  assert.deepEqual(child!.heard(), ['disconnect', 'disconnect']);

  supervisor.resume();
  supervisor.stop();
  tickets[2]!.resolve('after the end');
  await settled();
  assert.deepEqual(child!.heard(), []);
  assert.equal(supervisor.state, 'stopped');
});

test('a lease is renewed three to four minutes before its end, and no retry comes too late', async () => {
  const { goOnline, played, clock, connectors, pass, close, supervisor } = supervise();
  await goOnline();
  // With `random` at 0 a lease of 15 minutes is renewed when three are left, so after 12. With
  // `random` at 1, further down, four are left and it happens after 11.
  await pass(12 * MINUTE - 1);
  assert.equal(played.renewals, 0);
  played.renewal = () => Promise.reject(new ControlError('unavailable'));
  await pass(1);
  assert.equal(played.renewals, 1);
  for (let retry = 0; retry < 20; retry++) await pass(15_000);
  // The first try comes with three minutes left and nine more follow 15 seconds apart. That is 135
  // seconds later, and a further one would leave only 30.
  assert.equal(played.renewals, 10); // the last with 45 seconds left

  close(4005);
  connectors.child.say({ t: 'relay.renew-rejected' }); // must not take the place of the next try
  played.renewal = async () => 'renewal';
  await pass(2_000);
  connectors.child.heard();
  played.random = 1;
  connectors.child.say({ t: 'relay.open', socketId: randomUUID(), leaseDeadline: clock.wallMs() + 15 * MINUTE });
  await pass(11 * MINUTE);
  assert.deepEqual(connectors.child.heard(), ['renew']);
  const late = Promise.withResolvers<string>();
  played.renewal = () => late.promise;
  connectors.child.say({ t: 'relay.renew-rejected' });
  // By now the retry has asked for a ticket, which arrives only after its connection has closed
  // and must not be sent as a renewal.
  await pass(15_000);
  close(1006);
  late.resolve('of a connection that is gone');
  await settled();
  assert.deepEqual(connectors.child.heard(), []);
  assert.equal(supervisor.state, 'offline');
});

test('with a clock that is wrong, the lease is renewed once a minute at most', async () => {
  // A clock 12 minutes ahead sees three of the 15 minutes left, and one an hour ahead sees a lease
  // long over, so both would renew again and again without a least wait. For a clock forty years
  // behind, the end is so far off that no renewal falls due.
  for (const aheadMs of [12 * MINUTE, 60 * MINUTE, -40 * 365 * 24 * 60 * MINUTE]) {
    const { supervisor, connectors, clock, played, pass } = supervise();
    const lease = () => clock.wallMs() - aheadMs + 15 * MINUTE;
    supervisor.start();
    await settled();
    connectors.child.say({ t: 'relay.open', socketId: randomUUID(), leaseDeadline: lease() });
    for (let second = 0; second < 600; second++) {
      const before = played.renewals;
      await pass(1_000);
      // Each renewal is answered with a lease that looks just as wrong, so the next round meets
      // the same condition.
      if (played.renewals > before) connectors.child.say({ t: 'relay.lease', leaseDeadline: lease() });
    }
    // Six hundred seconds at one renewal a minute make ten.
    assert.equal(played.renewals, aheadMs > 0 ? 10 : 0);
  }
});

test('without a configuration there is no process', () => {
  const { supervisor, connectors, played, states } = supervise();
  played.config = null;
  supervisor.start();
  // The failure is told at once, with no `connecting` before it.
  assert.deepEqual(states, ['failed']);
  assert.equal(connectors.started.length, 0);
});
