/*
 * Reads steps from a phone in a process of its own, through the real session and health code but
 * without the whole app. The phone's messages pass from the test desktop to a session bridge,
 * whose leases the health sources use to reach the phone. One variable says whether the phone is
 * still paired; once it is false, the same read must fail and the connection must go.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { APPLE_HEALTH_CONNECTOR } from '../src/capabilities/health/connector.ts';
import { HealthSources } from '../src/capabilities/health/internal/health-sources.ts';
import { createTestAccess } from '../src/platform/access/testing.ts';
import { systemClock } from '../src/platform/ingress/remote/index.ts';
import { SessionLeases } from '../src/platform/ingress/remote/internal/companion/session-leases.ts';
import { SessionBridge } from '../src/platform/ingress/remote/internal/host/session-bridge.ts';
import { Dispatcher } from '../src/platform/ingress/remote/internal/policy/dispatcher.ts';
import { Desktop } from './phone-link/desktop.ts';
import { startPhone } from './phone-link/phone-process.ts';
import { Relay } from './phone-link/relay.ts';

/**
 * A day in milliseconds. The range below is the second day of Unix time, from 86,400,000 to
 * 172,800,000.
 */
const DAY = 86_400_000;
const RANGE = { fromUnixMs: DAY, toUnixMs: 2 * DAY };
const UNKNOWN = { readVisibility: 'unknown' };

test('a phone shares its steps until it is removed', async () => {
  await using relay = await Relay.start();
  await using desktop = await Desktop.start(relay);
  await using phone = await startPhone();
  // Each side is told of the other directly, so no pairing takes place here.
  desktop.pin(phone.installationId, phone.publicKey);
  await phone.know(desktop.address);
  // Stands in for the phone's health data. The daily answer repeats the arguments it was asked
  // with and holds a single day, the same range that the test reads.
  await phone.answerSources(({ action, args }) => {
    const status = { ...UNKNOWN, available: true, sharing: true, types: ['steps'], revision: 3 };
    const days = [{ ...RANGE, values: [{ type: 'steps', value: 4_711 }] }];
    const daily = { ...args, ...UNKNOWN, historyVisibility: 'unknown', truncated: false, days };
    return { outcome: 'ok', data: action === 'health.status' ? status : daily };
  });

  // Both the policy and the peer binding ask this variable anew, so one assignment removes the
  // phone for both.
  let isPaired = true;
  const { accountId, desktopId, environment } = desktop.identity;
  // Has to be the same object for the bridge and the health sources, or the sources would not find
  // the phone's session.
  const leases = new SessionLeases();
  // The generation is 1 here, in the dispatcher and in each `handle` call, so the messages count
  // as those of the current connector. The empty registry offers the phone no entries: in this
  // test, the desktop asks and the phone answers.
  const bridge = new SessionBridge({
    ...{ leases, clock: systemClock, post: (message) => desktop.post(message), generation: () => 1, onChange() {} },
    dispatcher: new Dispatcher({
      ...{ registry: new Map(), clock: systemClock, connectorGeneration: () => 1 },
      warn() {},
      policy: { ready: () => true, peerActive: () => isPaired },
    }),
    peerBinding: () => (isPaired ? { phoneInstallationId: phone.installationId, accountId } : null),
    owner: () => ({ environment, accountId, desktopId }),
  });
  // Each kind of message has its own loop, which takes the next one only after handling the last.
  // Order is thus kept within a kind.
  for (const name of ['session.hello', 'session.message', 'session.credit', 'session.closed'] as const) {
    const pass = async (): Promise<void> => {
      bridge.handle(await desktop.next(name), 1);
      return pass();
    };
    pass().catch(() => {}); // the connector has ended
  }
  assert.equal((await phone.open()).type, 'session.ready');

  const { access } = createTestAccess({ connectors: [APPLE_HEALTH_CONNECTOR], apps: [], connections: [] });
  const sources = new HealthSources(access, leases);
  sources.refresh();
  // `refresh` returns before the phone has answered, so the connection appears some time later.
  while (access.connections('apple-health').length === 0) await sleep(5);
  const [connection] = access.connections('apple-health');
  const invocation = {
    resource: { action: 'apple-health.read', connectionId: connection!.id },
    ...{ signal: new AbortController().signal, isLive: () => true },
  };
  const read = () => sources.read({ types: ['steps'], ...RANGE }, invocation);
  assert.deepEqual((await read()).days[0]!.values, [{ type: 'steps', value: 4_711 }]);
  // Nothing else tells the sources of the removal, so the next read has to notice it. The lists
  // are checked after that read, when both the connection and the session must be gone.
  isPaired = false;
  await assert.rejects(read(), { code: 'unavailable' });
  assert.deepEqual([access.connections('apple-health'), bridge.connectedFingerprints().size], [[], 0]);
});
