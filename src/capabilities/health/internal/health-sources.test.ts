import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTestAccess } from '../../../platform/access/testing.ts';
import type { CompanionLease } from '../../../platform/ingress/remote/index.ts';
import type { Invocation } from '../../../platform/registry/index.ts';
import { APPLE_HEALTH_CONNECTOR } from '../connector.ts';
import { HealthSources } from './health-sources.ts';

const DAY = 86_400_000;
const settled = () => new Promise(setImmediate);

function open({ minor = 6 } = {}) {
  const { access } = createTestAccess({ connectors: [APPLE_HEALTH_CONNECTOR], apps: [], connections: [] });
  const phone = {
    status: { available: true, sharing: true, types: ['steps'], revision: 3, readVisibility: 'unknown' } as object,
    daily: (args: { fromUnixMs: number; toUnixMs: number }): unknown => ({
      ok: true,
      data: {
        ...args,
        readVisibility: 'unknown',
        historyVisibility: 'unknown',
        truncated: false,
        days: Array.from({ length: (args.toUnixMs - args.fromUnixMs) / DAY }, (_, index) => ({
          fromUnixMs: args.fromUnixMs + index * DAY,
          toUnixMs: args.fromUnixMs + (index + 1) * DAY,
          values: [{ type: 'steps', value: index }],
        })),
      },
    }),
  };
  const session = new AbortController();
  const identity = {
    environment: 'e',
    accountId: 'a',
    desktopId: 'd',
    phoneInstallationId: '0123456789',
    fingerprint: 'f',
    minor,
  };
  const lease = {
    identity,
    signal: session.signal,
    isLive: () => !session.signal.aborted,
    request: async (operation: { action: string }, args: never) =>
      operation.action === 'health.status' ? { ok: true, data: phone.status } : phone.daily(args),
  } as CompanionLease;
  const leases = [lease];
  const clock = { now: 0 };
  const service = new HealthSources(access, { list: () => leases }, () => clock.now);
  const look = async () => {
    clock.now += 2_000;
    service.refresh();
    await settled();
    return access.connections('apple-health');
  };
  const invocation = (): Invocation => ({
    resource: { action: 'apple-health.read', connectionId: access.connections('apple-health')[0]?.id ?? '' },
    signal: new AbortController().signal,
    isLive: () => true,
  });
  const read = (days = 1, types = ['steps'], from = DAY) =>
    service.read({ types: types as ['steps'], fromUnixMs: from, toUnixMs: from + days * DAY }, invocation());
  return { phone, session, clock, service, look, read, invocation };
}

test('a phone is a resource while it shares', async () => {
  const { phone, session, service, look, invocation } = open();
  const [connection] = await look();
  assert.deepEqual([connection?.name, connection?.isDefault], ['Health · Phone 01234567', true]);
  assert.deepEqual(service.status(invocation()).types, ['steps']);
  const sharing = phone.status;
  phone.status = { ...sharing, sharing: false, types: [], revision: 4 };
  assert.deepEqual(await look(), []);
  phone.status = { ...sharing, revision: 5 };
  assert.deepEqual(await look(), [connection]);
  phone.status = { ...sharing, revision: 4 };
  assert.deepEqual(await look(), []);
  phone.status = { ...sharing, revision: 5 };
  await look();
  session.abort();
  assert.throws(() => service.status(invocation()), { code: 'unavailable' });
});

test('a phone of an older link is never asked', async () => assert.deepEqual(await open({ minor: 5 }).look(), []));

test('daily values are asked for whole days of shared types', async () => {
  const { look, read } = open();
  await look();
  assert.equal((await read(31)).days.length, 31);
  await assert.rejects(read(32), { code: 'invalid_args' });
  await assert.rejects(read(1, ['steps'], DAY + 1), { code: 'invalid_args' });
  await assert.rejects(read(1, ['sleep']), { code: 'denied' });
});

test('one read at a time, and one that the phone leaves short withdraws it', async () => {
  const { phone, look, read } = open();
  await look();
  const answer = phone.daily;
  const first = read();
  await assert.rejects(read(), { code: 'rate_limited' });
  await first;
  phone.daily = ({ fromUnixMs, toUnixMs }) => answer({ fromUnixMs, toUnixMs: toUnixMs - DAY });
  await assert.rejects(read(2), { code: 'unavailable' });
  await assert.rejects(read(), { code: 'unavailable' });
  assert.equal((await look()).length, 1);
});

test('a status that nobody confirmed for five seconds admits nothing', async () => {
  const { clock, service, look, invocation } = open();
  await look();
  const call = invocation();
  clock.now += 5_000;
  assert.throws(() => service.status(call), { code: 'unavailable' });
  assert.throws(() => service.status({ ...call, isLive: () => false }), { code: 'unauthorized' });
});
