import { callingApp, type Entry, type EntryCaller, entryFactory } from '../../../../platform/registry/index.ts';
import { guarded } from '../../../../shared/guarded.ts';
import { type CapEntries, harnessContracts as contracts } from '../../../../shared/sdk/index.ts';
import type { ParentRunId } from '../ids.ts';
import type { AppCaller } from './admission.ts';
import type { AppExecutionService } from './app-execution-service.ts';

const entry = entryFactory<CapEntries>();
const base = { owner: 'harness', appScoped: true, sandbox: ['app-view', 'app-script'] } as const;

/** Through these an app runs agents for itself. */
export function executionEntries(service: AppExecutionService): Entry[] {
  return [
    entry('harness.models', {
      ...base,
      ...contracts['harness.models'],
      kind: 'read',
      read: (_args, caller) => service.models(callingApp(caller)),
    }),
    entry('harness.start', {
      ...base,
      ...contracts['harness.start'],
      kind: 'mutate',
      run: (args, caller) => service.start(callingApp(caller), args, appCaller(caller)),
    }),
    entry('harness.continue', {
      ...base,
      ...contracts['harness.continue'],
      kind: 'mutate',
      run: (args, caller) => service.continue(callingApp(caller), args, appCaller(caller)),
    }),
    entry('harness.get', {
      ...base,
      ...contracts['harness.get'],
      kind: 'read',
      read: ({ sessionId }, caller) => service.get(callingApp(caller), sessionId),
    }),
    entry('harness.list', {
      ...base,
      ...contracts['harness.list'],
      kind: 'read',
      read: ({ cursor, limit }, caller) => service.list(callingApp(caller), cursor, limit),
    }),
    entry('harness.getRun', {
      ...base,
      ...contracts['harness.getRun'],
      kind: 'read',
      read: ({ runId }, caller) => service.getRun(callingApp(caller), runId),
    }),
    entry('harness.watch', {
      ...base,
      ...contracts['harness.watch'],
      kind: 'subscribe',
      delivery: 'latest',
      open: ({ runId }, caller, emit) => service.watch(callingApp(caller), runId, emit),
    }),
    entry('harness.cancel', {
      ...base,
      ...contracts['harness.cancel'],
      kind: 'mutate',
      run: ({ runId }, caller) => service.cancel(callingApp(caller), runId, scriptRun(caller)),
    }),
    entry('harness.interactions', {
      ...base,
      ...contracts['harness.interactions'],
      kind: 'subscribe',
      delivery: 'latest',
      open({ runId }, caller, emit) {
        const appId = callingApp(caller);
        const initial = service.pending(appId, runId);
        const stop = service.interactions.onChange(guarded(() => emit(service.pending(appId, runId))));
        return { initial, close: stop };
      },
    }),
    entry('harness.answer', {
      ...base,
      ...contracts['harness.answer'],
      kind: 'mutate',
      run: (reply, caller) => service.answer(callingApp(caller), reply, scriptRun(caller)),
    }),
  ];
}

/** The user interface acts as the host of the app that it names. */
function appCaller(caller: EntryCaller): AppCaller | undefined {
  return caller.kind === 'app-view' || caller.kind === 'app-script' ? caller : undefined;
}

function scriptRun(caller: EntryCaller): ParentRunId | undefined {
  return caller.kind === 'app-script' ? caller.runId : undefined;
}
