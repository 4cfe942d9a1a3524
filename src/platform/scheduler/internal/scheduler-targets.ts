import type { ModelCatalog, ScheduledRunView, ScheduleTarget } from '../../../shared/sdk/index.ts';
import type { ScheduleRow } from './schedule-rows.ts';

type TargetKind = ScheduleTarget['kind'];

/** What schedules start: the scripts and the agent runs of apps. */
export interface SchedulerTargets {
  /** Whether access control admits the app. */
  available(appId: string): boolean;
  /** Whether the app that made a schedule may still start the target's runs while nobody is there. */
  admission?(appId: string, creatorAppId: string): boolean;
  models(appId: string): Promise<ModelCatalog>;
  /** Refuses a target that could not run now. */
  check(appId: string, target: ScheduleTarget): Promise<void>;
  /**
   * Refuses with `unavailable` when the guard says no before the run is admitted. The commit that admits the run also
   * stores the request key, under which `find` knows it.
   */
  start(
    appId: string,
    target: ScheduleTarget,
    requestKey: string,
    guard: () => boolean,
    initiatorAppId: string,
  ): Promise<{ runId: string }>;
  /** The run that was admitted under the key. */
  find(appId: string, kind: TargetKind, requestKey: string, initiatorAppId: string): { runId: string } | undefined;
  /** Refuses with `not_found` when the run is not stored. */
  get(appId: string, kind: TargetKind, runId: string): ScheduledRunView;
}

/** Whether whoever made the schedule may have it start runs. The owner always may. */
export function isAdmitted(
  targets: Pick<SchedulerTargets, 'admission'>,
  { app_id: appId, creator_app_id: creatorAppId }: ScheduleRow,
): boolean {
  return !creatorAppId || targets.admission?.(appId, creatorAppId) !== false;
}
