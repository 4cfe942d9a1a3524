/*
 * Gives the scheduler one interface over two kinds of run: agents, which go to the execution
 * service, and scripts, which go to the script service. The kind of the target picks the service
 * for starting a run, finding it by its request key and reading its history.
 */
import type { AppExecutionService } from '../../capabilities/harness/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import type { SchedulerTargets } from '../../platform/scheduler/index.ts';
import type { ScriptService } from '../../platform/scripts/index.ts';
import { actionsToSchedule } from '../../shared/schedule-access.ts';

export interface SchedulerTargetsDeps {
  access: AccessService;
  scripts: ScriptService;
  execution: AppExecutionService;
}

/** What schedules start: the scripts of apps, and agents for them. */
export function schedulerTargets({ access, scripts, execution }: SchedulerTargetsDeps): SchedulerTargets {
  return {
    available: (appId) => access.available(appId),
    // For app 'news' and creator 'maker' this asks check('maker', 'scripts:news', 'scripts.run')
    // among others. A level of 'ask' refuses just as 'off' does.
    admission: (appId, creatorAppId) =>
      actionsToSchedule(appId, creatorAppId).every(
        ({ connector, action }) => access.check(creatorAppId, `${connector}:${appId}`, action) === 'allow',
      ),
    models: (appId) => execution.models(appId),
    async check(appId, target) {
      if (target.kind === 'harness') await execution.checkTarget(appId, target);
    },
    async start(appId, target, requestKey, guard, initiatorAppId) {
      // Both kinds are guarded here, but only an agent's start gets the guard handed on.
      if (!guard()) throw new EntryError('unavailable');
      if (target.kind === 'harness') {
        const { profile, model, message } = target;
        return execution.start(appId, { profile, model, message, requestKey }, undefined, guard);
      }
      const { script, input } = target;
      // The target holds no revision, so a schedule runs the script of whatever definition the app
      // has at this moment.
      const definitionRevision = scripts.revision(appId);
      return scripts.start(appId, { script, definitionRevision, input, requestKey }, initiatorAppId);
    },
    find: (appId, kind, requestKey, initiatorAppId) =>
      kind === 'script'
        ? scripts.findRequest(appId, requestKey, initiatorAppId)
        : execution.findRequest(appId, requestKey),
    get(appId, kind, runId) {
      if (kind === 'script') {
        const { state, result, error, createdAt, updatedAt } = scripts.history(appId, runId);
        // A script without a result yet reports null rather than undefined.
        return { kind, runId, state, result: result ?? null, error, createdAt, updatedAt };
      }
      const { sessionId, createdAt, updatedAt, state, output, partial, error } = execution.history(appId, runId);
      return { kind, runId, sessionId, createdAt, updatedAt, state, output, partial, error };
    },
  };
}
