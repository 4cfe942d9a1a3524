/*
 * Binds the service's methods to the schedule contracts as registry entries, with requireOwner
 * handed to the factory as their admission check. The handlers hold no state: they unpack the
 * named arguments and pass them to SchedulerService, which does the work. The watch alone runs
 * requireOwner itself, since its subscription outlives the request that opened it.
 */
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { schedulesContracts } from '../../../shared/sdk/index.ts';
import { type Entry, type EntryCaller, EntryError, entryFactory } from '../../registry/index.ts';
import type { SchedulerService } from './scheduler-service.ts';

const entry = entryFactory(schedulesContracts, { owner: 'scheduler', admit: requireOwner });

/** Through these the owner manages the schedules of every app, in the user interface and in the app Schedules. */
export function scheduleEntries(service: SchedulerService): Entry[] {
  return [
    entry('scheduleAdmin.targets', { read: ({ appId, cursor, limit }) => service.listTargets(appId, cursor, limit) }),
    entry('scheduleAdmin.models', { read: ({ appId }) => service.models(appId) }),
    entry('scheduleAdmin.create', { run: (request) => service.create(request) }),
    entry('scheduleAdmin.update', { run: (request) => service.update(request) }),
    entry('scheduleAdmin.remove', { run: ({ id, expectedVersion }) => service.remove(id, expectedVersion) }),
    entry('scheduleAdmin.list', { read: (query) => list(service, query) }),
    entry('scheduleAdmin.watch', {
      open(query, caller, emit) {
        // Checks the caller on every read, so a view that is no longer live, or has lost its
        // scope, gets unauthorized instead of a list.
        const read = () => {
          requireOwner(caller, 'scheduleAdmin.watch');
          return list(service, query);
        };
        // The first read comes before the subscription: if it throws, no listener is left behind.
        // Later changes hand over the function itself, so the check and the query belong to the
        // moment it is called.
        return { initial: read(), close: service.onChange(() => emit(read)) };
      },
    }),
    entry('scheduleAdmin.get', { read: ({ id, before, limit }) => service.get(id, before, limit) }),
    entry('scheduleAdmin.setEnabled', {
      run: ({ id, enabled, expectedVersion }) => service.setEnabled(id, enabled, expectedVersion),
    }),
    entry('scheduleAdmin.getRun', { read: ({ id, runId }) => service.getRun(id, runId) }),
    entry('scheduleAdmin.runNow', {
      run: ({ id, expectedVersion, requestKey }) => service.runNow(id, expectedVersion, requestKey),
    }),
  ];
}

function list(
  service: SchedulerService,
  { appId, cursor, limit, includeRemoved }: PlatformEntries['scheduleAdmin.list']['args'],
) {
  return service.list(appId, cursor, limit, includeRemoved);
}

/** The bare user interface, or a live view of the app Schedules that may call the entry. */
function requireOwner(caller: EntryCaller, name: string): void {
  // A caller of kind ui that carries an app id is refused. A view without a platformScope is
  // refused too, as the optional call then gives undefined.
  const isOwner =
    caller.kind === 'ui'
      ? caller.appId === null
      : caller.kind === 'app-view' &&
        caller.appId === 'schedules' &&
        caller.isLive() &&
        caller.platformScope?.includes(name);
  if (!isOwner) throw new EntryError('unauthorized');
}
