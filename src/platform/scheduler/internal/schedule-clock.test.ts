/*
 * Plays ScheduleClock through the service against a made-up time, a database and fake targets. A
 * test creates a schedule, moves the time with world.at, which lets the clock tick, and compares
 * the stored firings, written as the UTC minute and either the state or the reason for skipping.
 * The targets keep their runs in a map, so its size shows whether anything started twice. Hooks on
 * the targets and triggers in the database bring in refusals, lost replies, crashes and failing
 * writes at a chosen step.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { afterEach, test } from 'node:test';
import { setFileWriter } from '../../logging/index.ts';
import type { EntryErrorCode } from '../../registry/index.ts';
import { createWorld, type PlayedTargets, request } from './testing-scheduler.ts';

/**
 * Fixed, so that a test can send the same request twice and reach the firing that the first one
 * stored.
 */
const KEY = '00000000-0000-4000-8000-000000000001';

// One test sends the log lines to an array of its own; without the reset the tests after it would
// go on writing there.
afterEach(() => setFileWriter(null));

test('a schedule fires in its minute, and not while its last run goes on', async () => {
  const world = createWorld('2026-05-01T10:02:00Z');
  const { id, nextAt } = await world.enabled('*/5 * * * *');
  assert.equal(nextAt, Date.parse('2026-05-01T10:05:00Z'));
  // A tenth of a second early nothing is due. The tick at 10:05:00.4 fires and moves the next time
  // to 10:10, so the one a second later finds nothing.
  await world.at('2026-05-01T10:04:59.9Z');
  await world.at('2026-05-01T10:05:00.4Z');
  await world.at('2026-05-01T10:05:01.4Z');
  const { schedule } = world.service.get(id);
  assert.equal(schedule.nextAt, Date.parse('2026-05-01T10:10:00Z'));
  assert.equal(schedule.lastState, 'running');
  assert.equal(schedule.lastRunId, [...world.targets.runs.values()][0]?.runId);
  // The run of 10:05 has not ended, so this firing is stored as skipped and does not wait. Once
  // the run ends, 10:15 starts normally.
  await world.at('2026-05-01T10:10:00Z');
  world.targets.end();
  await world.at('2026-05-01T10:15:00Z');
  assert.deepEqual(world.firings(id), ['10:05 started', '10:10 overlap', '10:15 started']);
});

test('a schedule goes on when the run before is no longer stored', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const { id } = await world.enabled('* * * * *');
  await world.at('2026-05-01T10:01:00Z');
  // The last firing still names its run, but the target no longer knows it. #isRunning takes
  // not_found as ended; otherwise the schedule would be stuck for good.
  world.targets.runs.clear();
  await world.at('2026-05-01T10:02:00Z');
  assert.deepEqual(world.firings(id), ['10:01 started', '10:02 started']);
});

test('however much was missed counts once, and the present minute still fires', async () => {
  const world = createWorld('2026-05-01T09:00:00Z');
  const rare = await world.enabled('*/5 * * * *');
  const constant = await world.enabled('* * * * *');
  // While the app is unavailable, #fire returns before it stores anything, so both schedules stay
  // due at 09:05 and 09:01.
  world.targets.unavailable.add('news');
  await world.at('2026-05-01T09:30:00Z');
  world.targets.unavailable.clear();
  // The present minute is 10:07. Both due times lie before it and are stored once as missed. The
  // next time from 10:07 on is 10:10 for the first, which is still ahead, and 10:07 itself for the
  // second, which therefore starts.
  await world.at('2026-05-01T10:07:30Z');
  assert.deepEqual(world.firings(rare.id), ['09:05 missed']);
  assert.deepEqual(world.firings(constant.id), ['09:01 missed', '10:07 started']);
  assert.equal(world.service.get(rare.id).schedule.nextAt, Date.parse('2026-05-01T10:10:00Z'));
});

test('a minute that the clocks show twice fires once', async () => {
  // Berlin sets its clocks back at 01:00 UTC on this day, so 00:30 and 01:30 UTC are both 02:30
  // there, and 02:30 UTC is 03:30. The key of a firing holds the zone and the local minute, so the
  // second 02:30 would have the key of the first.
  const world = createWorld('2026-10-25T00:29:00Z');
  const { id } = await world.enabled('30 2,3 * * *', { timeZone: 'Europe/Berlin' });
  for (const hour of ['00', '01', '02']) {
    await world.at(`2026-10-25T${hour}:30:00Z`);
    // Ends the run each time, so that a firing left out cannot be put down to an overlap.
    world.targets.end();
  }
  assert.deepEqual(world.firings(id), ['00:30 started', '02:30 started']);
});

test('a clock that was ahead for a while keeps no schedule from running, and repeats no firing', async () => {
  const world = createWorld('2026-05-01T10:00:30Z');
  const { id } = await world.enabled('0 * * * *');
  const runAt = async (time: string) => {
    await world.at(time);
    world.targets.end();
  };
  await runAt('2026-05-01T11:00:00Z');
  // The clock jumps a month ahead: 12:00 of May counts as missed, 12:00 of June starts, and the
  // next time moves on to 13:00 in June.
  await runAt('2026-06-01T12:00:00Z');
  // Now the time is before the last tick, so #bringNearer moves the next time back to 11:00 in
  // May. That minute was claimed already and does not start again, while 12:00 in May starts,
  // since its missed entry has a different key.
  await runAt('2026-05-01T10:59:00Z');
  await runAt('2026-05-01T11:00:00Z');
  await runAt('2026-05-01T12:00:00Z');
  await runAt('2026-06-01T12:00:00Z');
  // A new clock has no last tick and treats its first one as a step back. This brings the next
  // time from June to 13:00 in May.
  world.restart();
  await runAt('2026-05-01T12:30:00Z');
  await runAt('2026-05-01T13:00:00Z');
  const started = world.firings(id).filter((it) => it.endsWith('started'));
  // Sorted by the time of the firing, not by when it started: the last 12:00 is that of June.
  assert.deepEqual(started, ['11:00 started', '12:00 started', '13:00 started', '12:00 started']);
});

test('a schedule whose times can no longer be found holds up no other, and is logged once', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const broken = await world.enabled('* * * * *');
  const other = await world.enabled('*/2 * * * *');
  // Written straight into the table, past the service, to get a zone that can no longer be
  // resolved, as after a change of the time zone database.
  world.db.prepare("UPDATE app_schedules SET time_zone = 'Gone/Town' WHERE id = ?").run(broken.id);
  const logged: string[] = [];
  setFileWriter((line) => logged.push(line));
  await world.at('2026-05-01T10:02:00Z');
  await world.at('2026-05-01T10:02:01Z');
  assert.deepEqual([world.firings(broken.id), world.firings(other.id)], [[], ['10:02 started']]);
  // The broken schedule stays due and is tried on both ticks, but #unreadable remembers that it
  // was logged.
  assert.equal(logged.filter((line) => line.includes(broken.id)).length, 1);
});

test('after a failure of the storage the next tick goes on', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const { id } = await world.enabled('* * * * *');
  // Makes the claim fail after the next time was moved on. Both belong to one transaction, so the
  // schedule stays due at 10:01 and the tick a second later can still start it in its minute.
  world.db.exec(`CREATE TRIGGER full BEFORE INSERT ON schedule_occurrences BEGIN SELECT raise(ABORT, 'full'); END`);
  await assert.rejects(world.at('2026-05-01T10:01:00Z'), /full/);
  world.db.exec('DROP TRIGGER full');
  await world.at('2026-05-01T10:01:01Z');
  assert.deepEqual(world.firings(id), ['10:01 started']);
});

type World = ReturnType<typeof createWorld>;

/** What may happen while the target is checked, and what becomes of the firing. */
const meanwhile: { name: string; happens(world: World, id: string): unknown; reason: string }[] = [
  { name: 'turned off', happens: ({ service }, id) => service.setEnabled(id, false, 2), reason: 'paused' },
  { name: 'removed', happens: ({ service }, id) => service.remove(id, 2), reason: 'removed' },
  { name: 'renamed', happens: (world, id) => rename(world, id), reason: 'changed' },
  { name: 'its app disabled', happens: ({ targets }) => targets.unavailable.add('news'), reason: 'unavailable' },
  {
    name: 'its creator refused',
    happens: ({ targets }) => Object.assign(targets, { admits: false }),
    reason: 'denied',
  },
  { name: 'the program closed', happens: ({ service }) => void service.close(), reason: 'interrupted' },
];

// #reasonAgainst runs again after the check of the target, and its order decides the reason:
// closing comes first, and removal and pause are asked before the versions are compared, so they
// keep their own names even when the version has moved too.
for (const { name, happens, reason } of meanwhile) {
  test(`a firing that is being started ends as ${reason}: ${name}`, async () => {
    const world = createWorld('2026-05-01T10:00:00Z');
    const { id } = await world.service.create(request(), 'maker');
    // Takes the schedule from version 1 to 2, which is the version that the changes above expect.
    await world.service.setEnabled(id, true, 1);
    world.targets.meanwhile = () => happens(world, id);
    await world.at('2026-05-01T10:01:00Z');
    assert.deepEqual(world.firings(id), [`10:01 ${reason}`]);
    assert.equal(world.targets.runs.size, 0);
  });
}

/**
 * REASONS translates the codes it knows. A code it lacks, such as invalid_args, and an error that
 * is no EntryError both end as failed.
 */
const refusals: [PlayedTargets['refusal'], string][] = [
  ['denied', 'denied'],
  ['unauthorized', 'denied'],
  ['unavailable', 'unavailable'],
  ['invalid_args' satisfies EntryErrorCode, 'failed'],
  ['crash', 'failed'],
];

test('a firing says why its target refused', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const { id } = await world.enabled('* * * * *');
  for (const [index, [refusal, reason]] of refusals.entries()) {
    world.targets.refusal = refusal;
    await world.at(`2026-05-01T10:0${index + 1}:00Z`);
    assert.equal(world.firings(id).at(-1), `10:0${index + 1} ${reason}`);
  }
});

test('a firing that finds its app busy starts once there is room, within a quarter of an hour', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const { id, version } = await world.enabled('5,10,30,50 * * * *');
  world.targets.refusal = 'rate_limited';
  await world.at('2026-05-01T10:05:00Z');
  // The firing of 10:05 is tried again on this tick and keeps its admission meanwhile, so the one
  // of 10:10 finds the schedule occupied and is skipped.
  await world.at('2026-05-01T10:10:00Z');
  assert.deepEqual(world.firings(id), ['10:05 pending', '10:10 overlap']);
  world.targets.refusal = null;
  // Seven minutes after its time the waiting firing starts, and it is still listed under 10:05.
  // The tick a second later must not start it again.
  await world.at('2026-05-01T10:12:00Z');
  await world.at('2026-05-01T10:12:01Z');
  assert.deepEqual(world.firings(id), ['10:05 started', '10:10 overlap']);
  assert.equal(world.targets.runs.size, 1);

  world.targets.end();
  world.targets.refusal = 'rate_limited';
  assert.equal((await world.service.runNow(id, version, KEY)).reason, 'capacity'); // the owner is told at once
  await world.at('2026-05-01T10:30:00Z');
  await world.at('2026-05-01T10:45:00Z');
  assert.equal(world.firings(id).at(-1), '10:30 pending');
  world.targets.refusal = null;
  // Seventeen minutes have passed, more than the 16 of WAIT_LIMIT_MS, so the firing is given up
  // although there is room now. At 10:45, after 15 minutes, it was still waiting.
  await world.at('2026-05-01T10:47:00Z'); // as after a sleep of the computer
  assert.equal(world.firings(id).at(-1), '10:30 capacity');

  world.targets.refusal = 'rate_limited';
  await world.at('2026-05-01T10:50:00Z');
  // Closing forgets the waiting firing but leaves it pending in the table. The tick that start
  // makes at once finds it without an admission or a run and ends it as interrupted, even though
  // the target would accept it now.
  await world.service.close();
  world.targets.refusal = null;
  world.service.start();
  await world.service.close();
  assert.equal(world.firings(id).at(-1), '10:50 interrupted');
  assert.equal(world.targets.runs.size, 1);
});

test('a firing that waits for room ends when its schedule is turned off', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const { id, version } = await world.enabled('5 * * * *');
  world.targets.refusal = 'rate_limited';
  await world.at('2026-05-01T10:05:00Z');
  await world.service.setEnabled(id, false, version);
  // There is room again, so only the check of the schedule itself can keep the firing from
  // starting.
  world.targets.refusal = null;
  await world.at('2026-05-01T10:05:01Z');
  assert.deepEqual(world.firings(id), ['10:05 paused']);
});

test('no firing starts twice, whenever the program is killed', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const { id } = await world.enabled('* * * * *');
  const never = new Promise<never>(() => {});

  world.targets.meanwhile = () => never;
  // Not awaited, because this tick never settles. The claim and the next time are stored by then,
  // so after the restart 10:01 is not due again and recover finds a pending firing without a run.
  void world.at('2026-05-01T10:01:00Z'); // killed before the run is admitted
  world.restart();
  await world.at('2026-05-01T10:01:10Z');
  assert.deepEqual(world.firings(id), ['10:01 interrupted']);

  const { start } = world.targets;
  world.targets.start = async (...args) => {
    await start.apply(world.targets, args);
    return never; // killed after it
  };
  void world.at('2026-05-01T10:02:00Z');
  // Lets the pending steps go as far as the target's start, so that the run exists before the
  // restart. recover then finds it by its request key and links it.
  await new Promise(setImmediate);
  world.restart();
  await world.at('2026-05-01T10:02:10Z');
  assert.deepEqual(world.firings(id), ['10:01 interrupted', '10:02 started']);
  assert.equal(world.targets.runs.size, 1);
});

test('a run whose admission was not answered is linked all the same', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const { id } = await world.enabled('* * * * *');
  // The run is admitted but start fails for the caller, so #dispatch asks the target by the
  // request key before it decides on a refusal.
  world.targets.losesReply = true;
  await world.at('2026-05-01T10:01:00Z');
  assert.deepEqual(world.firings(id), ['10:01 started']);
});

test('the owner runs a schedule that is off, once for each request', async () => {
  const world = createWorld('2026-05-01T10:00:30Z');
  const { id } = await world.service.create(request());
  // The second call finds the firing that the first has claimed, waits for its admission to end
  // and returns the same row.
  const [first, again] = await Promise.all([world.service.runNow(id, 1, KEY), world.service.runNow(id, 1, KEY)]);
  assert.deepEqual(again, first);
  assert.equal(first.state, 'started');
  assert.equal(world.targets.runs.size, 1);
  const { schedule } = world.service.get(id);
  assert.deepEqual([schedule.enabled, schedule.nextAt, schedule.version], [false, null, 1]);
  assert.equal(world.service.getRun(id, first.runId!).state, 'running');
  assert.throws(() => world.service.getRun(id, 'another'), { code: 'not_found' });
  // A known key with another version contradicts the stored request, hence invalid_args. Under a
  // new key the same version is merely out of date, and the owner is told to reload.
  await assert.rejects(world.service.runNow(id, 2, KEY), { code: 'invalid_args' });
  await assert.rejects(world.service.runNow(id, 2, KEY.replace('1', '2')), {
    code: 'unavailable',
    userMessage: 'The schedule changed or is unavailable. Reload before running.',
  });
});

test('a schedule keeps its last 10,000 firings, and older ones that may still count', async () => {
  const world = createWorld('2026-05-01T10:00:00Z');
  const { id } = await world.service.create(request());
  // A new key each time, so runNow does not come to #settle and its recover, which would end the
  // pending firing set up below.
  const run = () => world.service.runNow(id, 1, randomUUID());
  const oldest = () => world.db.prepare('SELECT id FROM schedule_occurrences ORDER BY at LIMIT 3').pluck().all();
  const { occurrenceId } = await run(); // goes on to the end
  world.addHistory(10_030);
  world.db.exec("UPDATE schedule_occurrences SET state = 'pending' WHERE id = '1'");

  world.now += (25 * 60 + 3) * 60_000;
  await run();
  // Of 10,032 firings 32 are over the limit, yet only '2' is gone: the first still has an active
  // run, '1' is pending, and the others are too recent to drop.
  assert.deepEqual(oldest(), [occurrenceId, '1', '3']);
  world.now += 10_000 * 60_000;
  await run();
  assert.equal((await run()).reason, 'overlap');
  // Now 10,034 are stored and age protects none of the old ones. The 34 oldest are the first run
  // and '1' to '33'; the first run and '1' stay for the same reasons as before, so '34' is the
  // next one left.
  assert.deepEqual(oldest(), [occurrenceId, '1', '34']);
});

test('a repeated request finds the run whose start could not be stored', async () => {
  const world = createWorld('2026-05-01T10:00:30Z');
  const { id } = await world.service.create(request());
  // Claiming inserts a row and still works, but finish updates it and fails: once after the start,
  // and again after the first find. The first request is therefore rejected with its firing left
  // pending.
  world.db.exec(`CREATE TRIGGER full BEFORE UPDATE ON schedule_occurrences BEGIN SELECT raise(ABORT, 'full'); END`);
  const { find } = world.targets;
  let isAskedAgain = false;
  world.targets.find = (...args) => {
    // The second find comes from recover, on behalf of the repeated request. With the trigger
    // gone, the run is linked and nothing is started again.
    if (isAskedAgain) world.db.exec('DROP TRIGGER IF EXISTS full');
    isAskedAgain = true;
    return find.apply(world.targets, args);
  };
  const [first, again] = await Promise.allSettled([world.service.runNow(id, 1, KEY), world.service.runNow(id, 1, KEY)]);
  assert.equal(first.status, 'rejected');
  assert.equal(again.status === 'fulfilled' && again.value.state, 'started');
  assert.equal(world.targets.runs.size, 1);
});

/**
 * Any edit would do: it moves the version on from 2, and the firing claimed at version 2 then ends
 * as changed.
 */
async function rename({ service }: World, id: string): Promise<void> {
  await service.update({ id, expectedVersion: 2, definitionRevision: 'r1', changes: { name: 'Evening' } });
}
