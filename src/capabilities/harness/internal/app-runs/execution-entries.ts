/*
 * Connects the harness contracts to the execution service. Each handler first resolves the app
 * from the caller and hands it on with the arguments, so an app cannot name another one. Starting
 * and continuing also pass the caller itself, and cancelling and answering pass the run of a
 * calling script.
 */
import { callingApp, type Entry, type EntryCaller, entryFactory } from '../../../../platform/registry/index.ts';
import { guarded } from '../../../../shared/guarded.ts';
import { harnessContracts } from '../../../../shared/sdk/index.ts';
import type { ParentRunId } from '../ids.ts';
import type { AppCaller } from './admission.ts';
import type { AppExecutionService } from './app-execution-service.ts';

const entry = entryFactory(harnessContracts, {
  owner: 'harness',
  appScoped: true,
  sandbox: ['app-view', 'app-script'],
});

/** Through these an app runs agents for itself. */
export function executionEntries(service: AppExecutionService): Entry[] {
  return [
    entry('harness.models', { read: (_args, caller) => service.models(callingApp(caller)) }),
    entry('harness.start', { run: (args, caller) => service.start(callingApp(caller), args, appCaller(caller)) }),
    entry('harness.continue', { run: (args, caller) => service.continue(callingApp(caller), args, appCaller(caller)) }),
    entry('harness.get', { read: ({ sessionId }, caller) => service.get(callingApp(caller), sessionId) }),
    entry('harness.list', { read: ({ cursor, limit }, caller) => service.list(callingApp(caller), cursor, limit) }),
    entry('harness.getRun', { read: ({ runId }, caller) => service.getRun(callingApp(caller), runId) }),
    entry('harness.watch', { open: ({ runId }, caller, emit) => service.watch(callingApp(caller), runId, emit) }),
    entry('harness.cancel', {
      // A view yields no run id here, a script its own, by which the service can tell whose run is
      // being cancelled.
      run: ({ runId }, caller) => service.cancel(callingApp(caller), runId, scriptRun(caller)),
    }),
    entry('harness.interactions', {
      open({ runId }, caller, emit) {
        const appId = callingApp(caller);
        // Read before listening, so that an error here leaves no listener behind.
        const initial = service.pending(appId, runId);
        // The whole list is read again at a change, so a watcher gets the current questions and
        // never a difference to apply.
        const stop = service.interactions.onChange(guarded(() => emit(service.pending(appId, runId))));
        return { initial, close: stop };
      },
    }),
    entry('harness.answer', { run: (reply, caller) => service.answer(callingApp(caller), reply, scriptRun(caller)) }),
  ];
}

/** The user interface acts as the host of the app that it names. */
function appCaller(caller: EntryCaller): AppCaller | undefined {
  return caller.kind === 'app-view' || caller.kind === 'app-script' ? caller : undefined;
}

function scriptRun(caller: EntryCaller): ParentRunId | undefined {
  // Undefined stands for a caller that is not itself a run.
  return caller.kind === 'app-script' ? caller.runId : undefined;
}
