import type { AccessService } from '../../../platform/access/index.ts';
import { type Entry, type EntryCaller, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import type { SchedulerService } from '../../../platform/scheduler/index.ts';
import type { ScriptService } from '../../../platform/scripts/index.ts';
import { capScheduleContracts, type ScriptRunView, scriptsContracts } from '../../../shared/sdk/index.ts';
import { actingApp, otherApp } from './acting-app.ts';
import { scheduleCapabilityEntries } from './schedule-capability-entries.ts';

const contracts = { ...scriptsContracts, ...capScheduleContracts };
const entry = entryFactory(contracts, { owner: 'scripts', sandbox: ['app-view'] });
const access = { action: 'scripts.run', connection: ({ appId }: { appId: string }) => `scripts:${appId}` };

/**
 * Through these an app runs scripts and keeps schedules, its own and those of apps that the user lets it use. A script
 * may do neither.
 */
export function scriptCapabilityEntries(
  scripts: ScriptService,
  getScheduler: () => SchedulerService,
  accessService: AccessService,
): Entry[] {
  /** An app sees all runs of its own scripts, and of others those that it started. */
  const visibleRun = (appId: string, runId: string, caller: EntryCaller): ScriptRunView => {
    const initiator = otherApp(caller, appId);
    const run = scripts.get(appId, runId);
    if (initiator !== undefined && run.initiatorAppId !== initiator) throw new EntryError('not_found');
    return run;
  };
  return [
    entry('scripts.catalog', {
      appScoped: true,
      read({ appId, cursor, limit }, caller) {
        actingApp(caller);
        return getScheduler().listTargets(appId, cursor, limit);
      },
    }),
    entry('scripts.run', {
      access,
      run({ appId, ...request }, caller) {
        const initiator = actingApp(caller);
        const [target] = getScheduler().listTargets(appId).apps;
        if (target?.state !== 'ready' || target.revision !== request.definitionRevision) {
          throw new EntryError('unavailable');
        }
        return scripts.start(appId, request, initiator);
      },
    }),
    entry('scripts.get', { access, read: ({ appId, runId }, caller) => visibleRun(appId, runId, caller) }),
    entry('scripts.list', {
      access,
      read: ({ appId, cursor, limit }, caller) => scripts.list(appId, cursor, limit, otherApp(caller, appId)),
    }),
    entry('scripts.watch', {
      access,
      open({ appId, runId }, caller, emit) {
        visibleRun(appId, runId, caller);
        return scripts.watch(appId, runId, emit);
      },
    }),
    entry('scripts.cancel', {
      access,
      run({ appId, runId }, caller) {
        visibleRun(appId, runId, caller);
        return scripts.cancel(appId, runId);
      },
    }),
    ...scheduleCapabilityEntries(getScheduler, accessService),
  ];
}
