import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
import { scriptShellContracts as contracts } from '../../../shared/sdk/index.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { ScriptService } from './script-service.ts';

const entry = entryFactory<PlatformEntries>();
const base = { owner: 'scripts' } as const;

/** Through these the owner runs the scripts of every app, and sees what runs. */
export function scriptEntries(service: ScriptService): Entry[] {
  return [
    entry('scriptRuns.run', {
      ...base,
      ...contracts['scriptRuns.run'],
      kind: 'mutate',
      run({ appId, ...request }, caller) {
        requireUserInterface(caller);
        return service.start(appId, request);
      },
    }),
    entry('scriptRuns.get', {
      ...base,
      ...contracts['scriptRuns.get'],
      kind: 'read',
      read({ appId, runId }, caller) {
        requireUserInterface(caller);
        return service.get(appId, runId);
      },
    }),
    entry('scriptRuns.list', {
      ...base,
      ...contracts['scriptRuns.list'],
      kind: 'read',
      read({ appId, cursor, limit }, caller) {
        requireUserInterface(caller);
        return service.list(appId, cursor, limit);
      },
    }),
    entry('scriptRuns.newest', {
      ...base,
      ...contracts['scriptRuns.newest'],
      kind: 'read',
      read({ appId, script, cursor, limit }, caller) {
        requireUserInterface(caller);
        return service.newest(appId, script, cursor, limit);
      },
    }),
    entry('scriptRuns.watch', {
      ...base,
      ...contracts['scriptRuns.watch'],
      kind: 'subscribe',
      delivery: 'latest',
      open({ appId, runId }, caller, emit) {
        requireUserInterface(caller);
        return service.watch(appId, runId, emit);
      },
    }),
    entry('scriptRuns.cancel', {
      ...base,
      ...contracts['scriptRuns.cancel'],
      kind: 'mutate',
      run({ appId, runId }, caller) {
        requireUserInterface(caller);
        return service.cancel(appId, runId);
      },
    }),
    entry('scriptRuns.active', {
      ...base,
      ...contracts['scriptRuns.active'],
      kind: 'subscribe',
      delivery: 'latest',
      open(_args, caller, emit) {
        requireUserInterface(caller);
        return { initial: service.active(), close: service.onChange(() => emit(() => service.active())) };
      },
    }),
  ];
}
