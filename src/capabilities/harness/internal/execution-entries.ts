/*
 * Maps the harness entries that an app can call onto AppExecutionService. Each handler first
 * derives the app from the caller, never from the arguments, so an app can't name another one's id
 * in a request. Reads and mutations pass straight on to the service, while subscriptions return an
 * initial value and a way to stop.
 */
import { type Entry, type EntryCaller, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import { type CapEntries, harnessContracts as contracts } from '../../../shared/sdk/index.ts';
import type { AppCaller } from './admission.ts';
import type { AppExecutionService } from './app-execution-service.ts';
import { guarded } from './guarded.ts';

const entry = entryFactory<CapEntries>();
/**
 * Spread first in each entry, so a contract field of the same name would win over it.
 */
const base = { owner: 'harness', appScoped: true, sandbox: ['app-view', 'app-script'] } as const;

/** Through these an app runs agents for itself. */
export function executionEntries(service: AppExecutionService): Entry[] {
  return [
    entry('harness.models', {
      ...base,
      ...contracts['harness.models'],
      kind: 'read',
      read: (_args, caller) => service.models(appOf(caller)),
    }),
    entry('harness.start', {
      ...base,
      ...contracts['harness.start'],
      kind: 'mutate',
      // The caller goes along only when it is an app view or script. For others the service
      // receives undefined.
      run: (args, caller) => service.start(appOf(caller), args, appCaller(caller)),
    }),
    entry('harness.continue', {
      ...base,
      ...contracts['harness.continue'],
      kind: 'mutate',
      run: (args, caller) => service.continue(appOf(caller), args, appCaller(caller)),
    }),
    entry('harness.get', {
      ...base,
      ...contracts['harness.get'],
      kind: 'read',
      read: ({ sessionId }, caller) => service.get(appOf(caller), sessionId),
    }),
    entry('harness.list', {
      ...base,
      ...contracts['harness.list'],
      kind: 'read',
      read: ({ cursor, limit }, caller) => service.list(appOf(caller), cursor, limit),
    }),
    entry('harness.getRun', {
      ...base,
      ...contracts['harness.getRun'],
      kind: 'read',
      read: ({ runId }, caller) => service.getRun(appOf(caller), runId),
    }),
    entry('harness.watch', {
      ...base,
      ...contracts['harness.watch'],
      kind: 'subscribe',
      delivery: 'latest',
      open: ({ runId }, caller, emit) => service.watch(appOf(caller), runId, emit),
    }),
    entry('harness.cancel', {
      ...base,
      ...contracts['harness.cancel'],
      kind: 'mutate',
      // A script's own run id goes along with the request, and for a caller of another kind it is
      // undefined.
      run: ({ runId }, caller) => service.cancel(appOf(caller), runId, scriptRun(caller)),
    }),
    entry('harness.interactions', {
      ...base,
      ...contracts['harness.interactions'],
      kind: 'subscribe',
      delivery: 'latest',
      open({ runId }, caller, emit) {
        const appId = appOf(caller);
        // Read before subscribing, so if this throws no listener is left behind. Nothing is
        // awaited between the two steps, so no change can slip in between.
        const initial = service.pending(appId, runId);
        // The notice isn't tied to a run, so a change elsewhere also makes this subscriber receive
        // its pending list again, perhaps unchanged. Delivery is set to latest, and each value is
        // the full state rather than a difference.
        const stop = service.interactions.onChange(guarded(() => emit(service.pending(appId, runId))));
        return { initial, close: stop };
      },
    }),
    entry('harness.answer', {
      ...base,
      ...contracts['harness.answer'],
      kind: 'mutate',
      run: (reply, caller) => service.answer(appOf(caller), reply, scriptRun(caller)),
    }),
  ];
}

function appOf(caller: EntryCaller): string {
  // A phone is refused even if it names an app, and so is a caller whose app id is missing or
  // empty.
  if (caller.kind === 'phone' || !caller.appId) throw new EntryError('unauthorized');
  return caller.appId;
}

/** The user interface acts as the host of the app that it names. */
function appCaller(caller: EntryCaller): AppCaller | undefined {
  return caller.kind === 'app-view' || caller.kind === 'app-script' ? caller : undefined;
}

function scriptRun(caller: EntryCaller): string | undefined {
  return caller.kind === 'app-script' ? caller.runId : undefined;
}
