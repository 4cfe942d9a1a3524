import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { schedulesContracts as contracts } from '../../../shared/sdk/index.ts';
import { type Entry, type EntryCaller, EntryError, entryFactory } from '../../registry/index.ts';
import type { SchedulerService } from './scheduler-service.ts';

type Name = keyof typeof contracts;
type Args<Of extends Name> = PlatformEntries[Of]['args'];
type Result<Of extends Name> = PlatformEntries[Of]['result'];

const entry = entryFactory<PlatformEntries>();

/** Through these the owner manages the schedules of every app, in the user interface and in the app Schedules. */
export function scheduleEntries(service: SchedulerService): Entry[] {
  return [
    forOwner('scheduleAdmin.targets', ({ appId, cursor, limit }) => service.listTargets(appId, cursor, limit)),
    forOwner('scheduleAdmin.models', ({ appId }) => service.models(appId)),
    forOwner('scheduleAdmin.create', (request) => service.create(request)),
    forOwner('scheduleAdmin.update', (request) => service.update(request)),
    forOwner('scheduleAdmin.remove', ({ id, expectedVersion }) => service.remove(id, expectedVersion)),
    forOwner('scheduleAdmin.list', (query) => list(service, query)),
    entry('scheduleAdmin.watch', {
      ...contracts['scheduleAdmin.watch'],
      kind: 'subscribe',
      delivery: 'latest',
      owner: 'scheduler',
      open(query, caller, emit) {
        const read = () => {
          requireOwner(caller, 'scheduleAdmin.watch');
          return list(service, query);
        };
        return { initial: read(), close: service.onChange(() => emit(read)) };
      },
    }),
    forOwner('scheduleAdmin.get', ({ id, before, limit }) => service.get(id, before, limit)),
    forOwner('scheduleAdmin.setEnabled', ({ id, enabled, expectedVersion }) =>
      service.setEnabled(id, enabled, expectedVersion),
    ),
    forOwner('scheduleAdmin.getRun', ({ id, runId }) => service.getRun(id, runId)),
    forOwner('scheduleAdmin.runNow', ({ id, expectedVersion, requestKey }) =>
      service.runNow(id, expectedVersion, requestKey),
    ),
  ];
}

function forOwner<Of extends Name>(name: Of, handle: (args: Args<Of>) => Result<Of> | Promise<Result<Of>>): Entry {
  const handler = (args: Args<Of>, caller: EntryCaller) => {
    requireOwner(caller, name);
    return handle(args);
  };
  const common = { ...contracts[name], name, owner: 'scheduler' };
  return contracts[name].kind === 'read'
    ? { ...common, kind: 'read', read: handler }
    : { ...common, kind: 'mutate', run: handler };
}

function list(service: SchedulerService, { appId, cursor, limit, includeRemoved }: Args<'scheduleAdmin.list'>) {
  return service.list(appId, cursor, limit, includeRemoved);
}

/** The bare user interface, or a live view of the app Schedules that may call the entry. */
function requireOwner(caller: EntryCaller, name: Name): void {
  const isOwner =
    caller.kind === 'ui'
      ? caller.appId === null
      : caller.kind === 'app-view' &&
        caller.appId === 'schedules' &&
        caller.isLive() &&
        caller.platformScope?.includes(name);
  if (!isOwner) throw new EntryError('unauthorized');
}
