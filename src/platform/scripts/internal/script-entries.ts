/*
 * Binds the script run operations to the service, with one owner and one admission check for all
 * of them. The handlers only unpack arguments and delegate, so refusals such as an unregistered
 * app or an unknown script come from the service.
 */
import { scriptShellContracts } from '../../../shared/sdk/index.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { ScriptService } from './script-service.ts';

const entry = entryFactory(scriptShellContracts, { owner: 'scripts', admit: requireUserInterface });

/** Through these the owner runs the scripts of every app, and sees what runs. */
export function scriptEntries(service: ScriptService): Entry[] {
  return [
    entry('scriptRuns.run', { run: ({ appId, ...request }) => service.start(appId, request) }),
    entry('scriptRuns.get', { read: ({ appId, runId }) => service.get(appId, runId) }),
    entry('scriptRuns.list', { read: ({ appId, cursor, limit }) => service.list(appId, cursor, limit) }),
    entry('scriptRuns.newest', {
      read: ({ appId, script, cursor, limit }) => service.newest(appId, script, cursor, limit),
    }),
    entry('scriptRuns.watch', { open: ({ appId, runId }, _caller, emit) => service.watch(appId, runId, emit) }),
    entry('scriptRuns.cancel', { run: ({ appId, runId }) => service.cancel(appId, runId) }),
    entry('scriptRuns.active', {
      // A change sends no value along: emit gets a function, and the active runs are read when
      // that is called.
      open: (_args, _caller, emit) => ({
        initial: service.active(),
        close: service.onChange(() => emit(() => service.active())),
      }),
    }),
  ];
}
