/*
 * Checks how long servers are kept, when they are fetched again, and what is given when the
 * service fails. A settable `now` moves the time, and `calls` tells a kept answer from a fetched
 * one.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TurnCredentialCache, type TurnCredentials } from './turn-credentials.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DIRECT = { iceServers: [{ urls: ['stun:stun.example:3478'] }], expiresAt: 0 };

/** A service whose servers expire after `lifetime`, or which fails. */
function prepare(lifetime: number | null = HOUR) {
  const service = { now: Date.UTC(2030, 0, 1), lifetime, calls: 0, answers: Promise.resolve() };
  const issue = async (): Promise<TurnCredentials> => {
    service.calls++;
    await service.answers;
    if (service.lifetime === null) throw new Error('refused');
    return { iceServers: [{ urls: ['turn:turn.example:443'] }], expiresAt: service.now + service.lifetime };
  };
  return { service, cache: new TurnCredentialCache(issue, 'stun:stun.example:3478', () => service.now) };
}

/**
 * `kept` is the lifetime after the cache's limits, or null for the fallback. 2 h 4 min is within
 * the five minutes allowed for a wrong clock and is cut to 2 h, while 3 h is beyond them. Ten
 * minutes are used up by the refresh margin, and NaN fails the comparison.
 */
const lifetimes: { name: string; lifetime: number | null; kept: number | null }[] = [
  { name: 'an hour', lifetime: HOUR, kept: HOUR },
  { name: 'two hours by a clock that is ahead', lifetime: 2 * HOUR + 4 * MINUTE, kept: 2 * HOUR },
  { name: 'three hours', lifetime: 3 * HOUR, kept: null },
  { name: 'too short a time', lifetime: 10 * MINUTE, kept: null },
  { name: 'no time at all', lifetime: Number.NaN, kept: null },
  { name: 'no servers', lifetime: null, kept: null },
];

for (const { name, lifetime, kept } of lifetimes) {
  test(`servers for ${name}`, async () => {
    const { service, cache } = prepare(lifetime);
    const { expiresAt } = await cache.get();
    assert.equal(expiresAt, kept === null ? 0 : service.now + kept);
    // One `get` tries twice before it gives up, so each refused case counts two calls.
    assert.equal(service.calls, kept === null ? 2 : 1);
  });
}

test('all share one call, and servers are used until ten minutes before their end', async () => {
  const { service, cache } = prepare();
  const [one, other] = await Promise.all([cache.get(), cache.get()]);
  assert.equal(one, other);
  // One millisecond more than ten minutes is left, so the servers still serve. The next
  // millisecond makes it exactly ten, which is no longer enough.
  service.now += 50 * MINUTE - 1;
  assert.equal(await cache.get(), one);
  assert.equal(service.calls, 1);
  service.now += 1;
  assert.notEqual(await cache.get(), one);
  assert.equal(service.calls, 2);
});

test('a service that fails has a minute of rest', async () => {
  const { service, cache } = prepare(null);
  assert.deepEqual(await cache.get(), DIRECT);
  service.lifetime = HOUR;
  service.now += MINUTE - 1;
  assert.deepEqual(await cache.get(), DIRECT);
  // Both calls are from the first `get`. The second came within the minute of rest and asked
  // nobody, though the service would have answered.
  assert.equal(service.calls, 2);
  service.now += 1;
  assert.notEqual((await cache.get()).expiresAt, 0);
});

test('what comes after remote access was off is not kept', async () => {
  const { service, cache } = prepare(null);
  const { promise, resolve } = Promise.withResolvers<void>();
  // Holds the first call open, so that `clear` comes while it is under way. Both calls then
  // succeed, but the first belongs to an earlier generation: it gets the fallback and must not
  // replace what the second one stored.
  service.answers = promise;
  const late = cache.get();
  cache.clear();
  service.lifetime = HOUR;
  const next = cache.get();
  resolve();
  assert.deepEqual(await late, DIRECT);
  const { expiresAt } = await next;
  assert.notEqual(expiresAt, 0);
  assert.equal((await cache.get()).expiresAt, expiresAt);
  assert.equal(service.calls, 2);
});
