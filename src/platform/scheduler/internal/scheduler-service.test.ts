/*
 * Drives the scheduler service through a test world with its own clock, database and targets, from
 * the making of schedules to their purge. Much of it turns on versions: a saved change adds one,
 * and a call that changes nothing leaves the number alone, so the expected numbers show whether
 * something was written. Other tests change the world while a call waits, or close the service
 * halfway. The last ones ask the registry entry for the list as different callers.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Entry, EntryCaller } from '../../registry/index.ts';
import { scheduleEntries } from './entries.ts';
import { createWorld, definition, request } from './testing-scheduler.ts';

/**
 * Half a minute before nine, so both `* * * * *` and `0 9 * * *` are next due at 09:00:00 of the
 * same day.
 */
const TIME = '2026-05-01T08:59:30Z';
const staleVersion = { code: 'invalid_args', userMessage: 'Schedule changed. Reload before saving.' };

test('a request makes one schedule, whoever repeats it, and another key another', async () => {
  const { service } = createWorld(TIME);
  const wanted = request({ name: ' Morning ' });
  const created = await service.create(wanted);
  assert.deepEqual([created.name, created.enabled, created.nextAt, created.version], ['Morning', false, null, 1]);
  service.remove(created.id, 1);
  // The second removal passes with the old version, since a removed schedule is answered before
  // versions are compared.
  service.remove(created.id, 1);
  // The receipt outlives the removal: a repeat gets the removed schedule back and makes no new
  // one.
  assert.equal((await service.create(wanted)).id, created.id);
  // Both names are stored as 'Morning', but the fingerprint is taken from the request as it was
  // sent, so the spaces count.
  await assert.rejects(service.create({ ...wanted, name: 'Morning' }), {
    code: 'invalid_args',
    userMessage: 'The request key has different input.',
  });
  // The key counts for each creator apart. The two calls of 'b' run at once and must end in one
  // schedule, which makes three with those of the owner and of 'a'.
  const ofApps = await Promise.all(['a', 'b', 'b'].map((app) => service.create(wanted, app)));
  assert.equal(new Set([created, ...ofApps].map(({ id }) => id)).size, 3);
  // Version 2 is the right one after the removal, so it is the removal that refuses this.
  await assert.rejects(service.setEnabled(created.id, true, 2), { code: 'unavailable' });
});

/**
 * The last message has 131,073 characters of two bytes, so 262,146 bytes: two over the limit of
 * 262,144, though its length in characters is far below that.
 */
const refused: { name: string; rest: Parameters<typeof request>[0]; error: object }[] = [
  { name: 'another revision', rest: { definitionRevision: 'r0' }, error: { code: 'unavailable' } },
  { name: 'an unknown app', rest: { appId: 'gone' }, error: { code: 'unavailable' } },
  {
    name: 'a script that the app lacks',
    rest: { target: { kind: 'script', script: 'x', input: {} } },
    error: { code: 'unavailable' },
  },
  {
    name: 'an input that does not fit',
    rest: { target: { kind: 'script', script: 'collect', input: { days: 10 } } },
    error: { code: 'invalid_args', userMessage: 'Check the script input.' },
  },
  {
    name: 'a blank message',
    rest: { target: { kind: 'harness', profile: 'main', model: 'm', message: ' ' } },
    error: { code: 'invalid_args', userMessage: 'Enter a message of at most 256 KiB.' },
  },
  {
    name: 'a message of too many bytes',
    rest: { target: { kind: 'harness', profile: 'main', model: 'm', message: 'é'.repeat(131_073) } },
    error: { code: 'invalid_args', userMessage: 'Enter a message of at most 256 KiB.' },
  },
];

for (const { name, rest, error } of refused) {
  test(`a schedule is refused for ${name}`, async () => {
    await assert.rejects(createWorld(TIME).service.create(request(rest)), error);
  });
}

test('a change of the time pauses a schedule, and a new name does not', async () => {
  const { service, enabled } = createWorld(TIME);
  // Made as version 1 and turned on as version 2.
  const { id, nextAt, version } = await enabled('0 9 * * *');
  assert.deepEqual([nextAt, version], [Date.parse('2026-05-01T09:00:00Z'), 2]);
  const update = (expectedVersion: number, changes: { name?: string; cron?: string }) =>
    service.update({ id, expectedVersion, definitionRevision: 'r1', changes });

  const renamed = await update(2, { name: 'Evening' });
  assert.deepEqual([renamed.name, renamed.nextAt, renamed.version], ['Evening', nextAt, 3]);
  // Without its space the name equals the stored one, so nothing is saved and the version stays at
  // 3.
  assert.equal((await update(3, { name: ' Evening' })).version, 3);
  await assert.rejects(update(2, { name: 'Night' }), staleVersion);
  // The new time is not taken over silently: the schedule goes off and has no next time until
  // someone turns it on again.
  const moved = await update(3, { cron: '0 10 * * *' });
  assert.deepEqual([moved.enabled, moved.nextAt, moved.version], [false, null, 4]);
});

test('nothing is written on what became untrue while the target was checked', async () => {
  const { service, targets } = createWorld(TIME);
  // The same definition at the same revision, registered anew, still counts as another app than
  // the one that was checked.
  targets.meanwhile = () => service.register(definition('news'), 'r1');
  await assert.rejects(service.create(request()), { code: 'unavailable' });
  // The guard is asked after the wait, in the transaction that writes, so a right that was lost
  // meanwhile stops the write.
  await assert.rejects(
    service.create(request(), 'maker', () => false),
    { code: 'unauthorized' },
  );
  const { id } = await service.create(request());
  // Turning it on makes version 2 while the update waits, so the update, which was right about
  // version 1 when it began, must fail.
  targets.meanwhile = () => service.setEnabled(id, true, 1);
  await assert.rejects(service.update({ id, expectedVersion: 1, definitionRevision: 'r1', changes: { name: 'x' } }));
  // The two refused requests left no row behind.
  assert.equal(service.list().schedules.length, 1);
});

test('a schedule is not turned on while its creator may not start it, and the refusal says what to allow', async () => {
  const { service, targets } = createWorld(TIME);
  targets.admits = false;
  // An app that schedules for another needs both actions allowed; one that schedules for itself
  // needs just the first.
  for (const [creator, actions] of [
    ['maker', '"Manage schedules" and "Run scripts"'],
    ['news', '"Manage schedules"'],
  ] as const) {
    // Making a schedule does not ask for admission, since it starts off. Turning it on does.
    const { id } = await service.create(request(), creator);
    const userMessage = `This schedule could not start anything. In Access, set ${actions} of App news to Allow for whoever made the schedule, Chat or an app.`;
    await assert.rejects(service.setEnabled(id, true, 1), { code: 'denied', userMessage });
    assert.equal(service.get(id).schedule.enabled, false);
  }
  // A schedule of the owner has no creator app and can be turned on in spite of `admits`.
  const ofOwner = await service.create(request());
  assert.equal((await service.setEnabled(ofOwner.id, true, 1)).enabled, true);
});

test('a new package pauses all schedules, and those that nobody edited follow it', async () => {
  const { service } = createWorld(TIME);
  // `install` writes the schedules of the package, and `register` makes the app known at that
  // revision. Without the second, the schedules would have no app to be ready for.
  const install = (revision: string, schedules: Parameters<typeof definition>[1]) => {
    service.install(definition('news', schedules), revision);
    service.register(definition('news', schedules), revision);
  };
  const now = (cron: string) => ['follows', 'leaves', 'edited', 'removed'].map((name) => ({ name, cron }));
  const all = () =>
    service
      .list('news', undefined, 50, true)
      .schedules.map((it) => `${it.name} ${it.cron} v${it.version} ${it.unavailableReason ?? 'ready'}`)
      .sort();
  const named = (name: string) => service.list().schedules.find((it) => it.name === name)!.id;

  install('r1', now('0 1 * * *'));
  await service.create(request({ name: 'own', cron: '0 1 * * *' }));
  await service.setEnabled(named('follows'), true, 1);
  const changes = { cron: '5 1 * * *' };
  await service.update({ id: named('edited'), expectedVersion: 1, definitionRevision: 'r1', changes });
  service.remove(named('removed'), 1);
  // The second package lacks 'leaves', which must retire that schedule, and still has 'removed',
  // which must not bring that one back.
  const next = now('0 2 * * *').filter(({ name }) => name !== 'leaves');
  // The second round installs the same revision again and must change nothing, or the versions
  // below would be higher.
  for (let times = 0; times < 2; times++) install('r2', [...next, { name: 'new', cron: '0 2 * * *' }]);

  // 'follows' was turned on (2) and then took the new time (3). 'edited' was changed (2) and then
  // paused with its own time kept (3). 'own' and 'leaves' were touched by the package alone (2),
  // and 'removed' by its removal alone (2).
  assert.deepEqual(all(), [
    'edited 5 1 * * * v3 definition_changed',
    'follows 0 2 * * * v3 ready',
    'leaves 0 1 * * * v2 retired',
    'new 0 2 * * * v1 ready',
    'own 0 1 * * * v2 definition_changed',
    'removed 0 1 * * * v2 removed',
  ]);
  assert.equal(
    service.list().schedules.some((it) => it.enabled),
    false,
  );
  assert.throws(() => service.install(definition('news', [{ name: 'x', cron: 'x' }]), 'r3'), { code: 'invalid_args' });
});

test('an app has at most 64 live schedules', async () => {
  const { service } = createWorld(TIME);
  const ids: string[] = [];
  for (let count = 0; count < 64; count++) ids.push((await service.create(request())).id);
  const tooMany = { code: 'rate_limited', userMessage: 'An app can have at most 64 schedules.' };
  await assert.rejects(service.create(request()), tooMany);
  // The package would bring the 65th schedule. The refusal undoes the whole installation, so the
  // next line still finds version 1 where the pause would have made it 2.
  assert.throws(() => service.install(definition('news', [{ name: 'x', cron: '* * * * *' }]), 'r2'), tooMany);
  assert.equal(service.list('news', undefined, 64).schedules[0]?.version, 1);
  // A removed schedule no longer counts, which leaves room for one.
  service.remove(ids[0]!, 1);
  await service.create(request());
});

test('stopping an app pauses its schedules, and deleting it takes those that it made elsewhere', async () => {
  const { service, db, enabled, at } = createWorld(TIME);
  service.register(definition('other'), 'r1');
  const own = await enabled('* * * * *');
  // Three cases for the purge of 'news': its own schedule, one that it made for another app, and
  // one of that other app that it has nothing to do with.
  const made = await service.create(request({ appId: 'other' }), 'news');
  const foreign = await service.create(request({ appId: 'other' }));
  await at('2026-05-01T09:00:00Z');
  service.pauseApp('news');
  const { schedule } = service.get(own.id);
  // Turning on made version 2 and the pause version 3. Moving on to the next time does not count
  // as a change.
  assert.deepEqual([schedule.enabled, schedule.nextAt, schedule.version], [false, null, 3]);
  await service.purgeApp('news');
  assert.deepEqual(
    service.list().schedules.map(({ id }) => id),
    [foreign.id],
  );
  assert.throws(() => service.get(made.id), { code: 'not_found' });
  assert.equal(db.prepare('SELECT count(*) FROM schedule_occurrences').pluck().get(), 0);
});

test('the deletion of a long history ends with the program and goes on in the next', async () => {
  const { service, db, enabled, addHistory } = createWorld(TIME);
  await enabled('* * * * *');
  // More than one round of a purge can take, since that deletes at most 50 firings at a time.
  addHistory(200);
  const left = db.prepare('SELECT count(*) FROM schedule_occurrences').pluck();
  const purge = service.purgeApp('news');
  // The purge has done its first round and waits for the event loop, so the close falls between
  // two rounds and the next one does not come.
  await service.close();
  await assert.rejects(purge, { code: 'unavailable' });
  assert.ok(Number(left.get()) > 0);
  // Starting lifts the closed state, without which the new purge would be refused after its first
  // round as well.
  service.start();
  await service.purgeApp('news');
  assert.equal(left.get(), 0);
  await service.close();
});

test('who listens hears again when the scheduler is started anew', async () => {
  const { service } = createWorld(TIME);
  let heard = 0;
  // This listener comes first on purpose: its error must not keep the next one from hearing.
  service.onChange(() => {
    throw new Error('a closed view');
  });
  service.onChange(() => void heard++);
  service.runsChanged();
  service.runsChanged();
  // Listeners are told in a microtask, which has run by the time of an immediate. Two changes in
  // one turn are heard once.
  await new Promise(setImmediate);
  assert.equal(heard, 1);
  await service.close();
  // Lost, since the service is closed. The second call that is heard comes from `start`.
  service.runsChanged();
  service.start();
  await new Promise(setImmediate);
  assert.equal(heard, 2);
  await service.close();
});

test('a phone gets all schedules in one list, by their names', async () => {
  const { service } = createWorld(TIME);
  // Apps and names are made out of order, so the order of creation cannot pass for a sorted list.
  // The numbers run from 50 down to 11, with two digits throughout, so that sorting them as text
  // works.
  for (const app of ['b', 'a', 'c']) {
    service.register({ ...definition(app), name: app.toUpperCase() }, 'r1');
    for (let count = 40; count > 0; count--) await service.create(request({ appId: app, name: `n${count + 10}` }));
  }
  const list = service.shellList();
  // More than the 100 that one page holds, so the list must have followed the cursor.
  assert.equal(list.length, 120);
  const names = list.map(({ appName, name }) => `${appName} ${name}`);
  assert.deepEqual(names, [...names].sort());
  assert.deepEqual(list[0]?.rule, '* * * * * · UTC');
  assert.deepEqual(await service.shellSetEnabled(list[0]!.id, true), { enabled: true });
  // The repeat finds the schedule on and saves nothing, which leaves version 2.
  assert.deepEqual(await service.shellSetEnabled(list[0]!.id, true), { enabled: true });
  assert.equal(service.get(list[0]!.id).schedule.version, 2);
});

const scope = ['scheduleAdmin.list'];
const view = { kind: 'app-view', appId: 'schedules', definitionRevision: 'r', isLive: () => true } as const;
/**
 * The app gets in by three things together: its id, the entry in its scope, and a view that is
 * still open. Each refused view lacks one of them.
 */
const callers: { name: string; caller: EntryCaller; passes: boolean }[] = [
  { name: 'the user interface', caller: { kind: 'ui', appId: null }, passes: true },
  { name: 'the user interface for an app', caller: { kind: 'ui', appId: 'schedules' }, passes: false },
  { name: 'the app Schedules', caller: { ...view, platformScope: scope }, passes: true },
  { name: 'the app Schedules without the entry', caller: view, passes: false },
  { name: 'a closed view', caller: { ...view, platformScope: scope, isLive: () => false }, passes: false },
  { name: 'another app', caller: { ...view, appId: 'news', platformScope: scope }, passes: false },
  { name: 'a phone', caller: { kind: 'phone', peer: null }, passes: false },
];

for (const { name, caller, passes } of callers) {
  test(`the list of all schedules is ${passes ? 'open' : 'closed'} to ${name}`, () => {
    const entries = scheduleEntries(createWorld(TIME).service);
    // Narrowed to the kind that has `read`, which answers or throws at once rather than through a
    // promise.
    const list = entries.find((it) => it.name === 'scheduleAdmin.list') as Entry & { kind: 'read' };
    if (passes) assert.deepEqual(list.read({}, caller), { schedules: [], nextCursor: null });
    else assert.throws(() => list.read({}, caller), { code: 'unauthorized' });
  });
}
