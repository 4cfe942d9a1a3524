/*
 * Checks who may schedule scripts of an app, with a fake access service in place of the real one.
 * Scheduling for another app needs both rights at 'allow'; for itself an app needs only the right
 * to manage schedules.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccessLevel } from '../../platform/access/index.ts';
import { type SchedulerTargetsDeps, schedulerTargets } from './scheduler-targets.ts';

const cases: { run: AccessLevel; manage: AccessLevel; isAdmitted: boolean }[] = [
  { run: 'allow', manage: 'allow', isAdmitted: true },
  { run: 'ask', manage: 'allow', isAdmitted: false },
  { run: 'allow', manage: 'ask', isAdmitted: false },
  { run: 'off', manage: 'allow', isAdmitted: false },
];

for (const { run, manage, isAdmitted } of cases) {
  // Each key is the three arguments of check joined by spaces, so 'maker', 'scripts:news' and
  // 'scripts.run' find the first level.
  const levels: Record<string, AccessLevel> = {
    'maker scripts:news scripts.run': run,
    'maker schedules:news schedules.manage': manage,
  };
  test(`an app that may run scripts (${run}) and manage schedules (${manage}) of another`, () => {
    const access = { check: (...names: string[]) => levels[names.join(' ')] ?? 'off' };
    const targets = schedulerTargets({ access } as unknown as SchedulerTargetsDeps);
    assert.equal(targets.admission?.('news', 'maker'), isAdmitted);
  });
}

test('an app that manages its own schedules needs no access to run its own scripts', () => {
  for (const manage of ['allow', 'off'] as const) {
    // Any action but schedules.manage is off here, so asking for scripts.run as well would refuse
    // the 'allow' round.
    const access = { check: (...[, , action]: string[]) => (action === 'schedules.manage' ? manage : 'off') };
    const targets = schedulerTargets({ access } as unknown as SchedulerTargetsDeps);
    assert.equal(targets.admission?.('news', 'news'), manage === 'allow');
  }
});
