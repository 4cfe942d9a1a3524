import type { AccessService } from '../../../platform/access/index.ts';
import { type Entry, type EntryCaller, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import type { SchedulerService } from '../../../platform/scheduler/index.ts';
import type { ScriptService } from '../../../platform/scripts/index.ts';
import { isActiveRun } from '../../../shared/active-run.ts';
import { endsWithin } from '../../../shared/ends-within.ts';
import { holds } from '../../../shared/guarded.ts';
import { capScheduleContracts, type ScriptRunView, scriptsContracts } from '../../../shared/sdk/index.ts';
import { actingApp, otherApp } from './acting-app.ts';
import { scheduleCapabilityEntries } from './schedule-capability-entries.ts';

const contracts = { ...scriptsContracts, ...capScheduleContracts };
const entry = entryFactory(contracts, { owner: 'scripts', sandbox: ['app-view'] });
const access = { action: 'scripts.run', connection: ({ appId }: { appId: string }) => `scripts:${appId}` };
/** Then an agent hears how the run stands, and that it may be waiting for the user. */
const AGENT_WAIT_MS = 20_000;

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
    entry('scripts.get', {
      access,
      async read({ appId, runId }, caller, invocation) {
        const read = () => visibleRun(appId, runId, caller);
        // An agent cannot watch. It would ask again and again, each time through its model.
        if (caller.kind === 'ui')
          await endOf(scripts, () => holds(() => isActiveRun(read().state)), invocation?.signal);
        return read();
      },
    }),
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

/** Waits until the run has ended, the call is given up, or an agent has waited long enough. */
async function endOf(scripts: ScriptService, goesOn: () => boolean, signal?: AbortSignal): Promise<void> {
  if (!goesOn()) return;
  const { promise, resolve } = Promise.withResolvers<void>();
  const stop = scripts.onChange(() => goesOn() || resolve());
  signal?.addEventListener('abort', () => resolve(), { once: true });
  await endsWithin(AGENT_WAIT_MS, promise);
  stop();
}
