/*
 * Builds the entries by which an app creates, reads and changes schedules of scripts, its own or
 * those of another app. Each entry names the action and the connection of the app that owns the
 * scripts. The handlers then work out who is acting, hide schedules that this app may not see,
 * refuse targets other than scripts, and pass the rest to the scheduler. Creating, updating and
 * enabling also hand over a guard that can be asked again later.
 */
import type { AccessService } from '../../../platform/access/index.ts';
import {
  type Entry,
  type EntryCaller,
  EntryError,
  entryFactory,
  isLiveCaller,
} from '../../../platform/registry/index.ts';
import type { SchedulerService } from '../../../platform/scheduler/index.ts';
import { capScheduleContracts, type ScheduleTarget } from '../../../shared/sdk/index.ts';
import { actingApp, otherApp } from './acting-app.ts';

const ACTION = 'schedules.manage';
/**
 * Must give the same id as scriptResources does for the connector `schedules`; for the app `notes`
 * that is `schedules:notes`.
 */
const connectionOf = (appId: string) => `schedules:${appId}`;
const entry = entryFactory(capScheduleContracts, {
  owner: 'scripts',
  sandbox: ['app-view'],
  access: { action: ACTION, connection: ({ appId }: { appId: string }) => connectionOf(appId) },
});

/** Through these an app schedules scripts. Agent runs are the owner's to schedule. */
export function scheduleCapabilityEntries(getScheduler: () => SchedulerService, access: AccessService): Entry[] {
  /** An app sees all schedules of its own, and of other apps those that it made. */
  const visibleSchedule = (
    appId: string,
    id: string,
    caller: EntryCaller,
    ...page: [before?: number, limit?: number]
  ) => {
    // Undefined when the owner itself acts, which lifts the limit to schedules of one's own
    // making.
    const creator = otherApp(caller, appId);
    const found = getScheduler().get(id, ...page);
    const { schedule } = found;
    // Access was granted for `appId`, so an id from a different app must not pass under it. If
    // `notes` made a schedule for itself, `reader` is compared as 'reader' against 'notes' and
    // gets 'not_found', while `notes` has no creator to compare and sees it.
    if (schedule.appId !== appId || (creator !== undefined && schedule.creatorAppId !== creator)) {
      throw new EntryError('not_found');
    }
    return found;
  };
  /** Whether the caller may still change schedules of the app: a change can wait for a check of what it starts. */
  const guard = (appId: string, caller: EntryCaller) => () => {
    // Everything is read anew at each call of the guard, so an app that has become unavailable, a
    // caller that is gone or a level set to 'off' in the meantime makes it false. Both the acting
    // app and the owner of the scripts must be available.
    const acting = actingApp(caller);
    return (
      access.available(acting) &&
      access.available(appId) &&
      isLiveCaller(caller) &&
      access.check(acting, connectionOf(appId), ACTION) !== 'off'
    );
  };
  return [
    entry('schedules.create', {
      run(request, caller) {
        const creator = actingApp(caller);
        requireScript(request.target);
        // The acting app is stored as the creator, not the app in the request. Later visibility
        // rests on this value.
        return getScheduler().create(request, creator, guard(request.appId, caller));
      },
    }),
    entry('schedules.list', {
      read: ({ appId, cursor, limit, includeRemoved }, caller) =>
        getScheduler().list(appId, cursor, limit, includeRemoved, otherApp(caller, appId)),
    }),
    entry('schedules.get', {
      read: ({ appId, id, before, limit }, caller) => visibleSchedule(appId, id, caller, before, limit),
    }),
    entry('schedules.update', {
      run({ appId, ...request }, caller) {
        // The scheduler gets the request without `appId`, so whether the schedule belongs to that
        // app is settled here. Coming first, it also answers 'not_found' for a hidden schedule
        // before the new target is looked at.
        visibleSchedule(appId, request.id, caller);
        if (request.changes.target) requireScript(request.changes.target);
        return getScheduler().update(request, guard(appId, caller));
      },
    }),
    entry('schedules.remove', {
      run({ appId, id, expectedVersion }, caller) {
        visibleSchedule(appId, id, caller);
        return getScheduler().remove(id, expectedVersion);
      },
    }),
    entry('schedules.setEnabled', {
      run({ appId, id, enabled, expectedVersion }, caller) {
        visibleSchedule(appId, id, caller);
        return getScheduler().setEnabled(id, enabled, expectedVersion, guard(appId, caller));
      },
    }),
  ];
}

/**
 * Throws 'invalid_args' for any target but a script, for example one of the kind 'harness'. It
 * runs before the scheduler is called, so a refused request changes nothing.
 */
function requireScript({ kind }: ScheduleTarget): void {
  if (kind !== 'script') throw new EntryError('invalid_args');
}
