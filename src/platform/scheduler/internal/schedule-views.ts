/*
 * Turns stored rows into the views that callers get, with 0 and 1 as booleans. The last state of a
 * schedule is not in its row: it is looked up through its last firing and the run of that.
 */
import type { OccurrenceView, ScheduleView } from '../../../shared/sdk/index.ts';
import { metadata, type OccurrenceRow, type ScheduleRow } from './schedule-rows.ts';
import type { SchedulerTargets } from './scheduler-targets.ts';

export function scheduleView(
  row: ScheduleRow,
  unavailableReason: ScheduleView['unavailableReason'],
  last: OccurrenceRow | undefined,
  targets: Pick<SchedulerTargets, 'get'>,
): ScheduleView {
  return {
    id: row.id,
    appId: row.app_id,
    creatorAppId: row.creator_app_id,
    appName: row.app_name,
    name: row.name,
    version: row.version,
    definitionRevision: row.definition_revision,
    source: row.source,
    retired: Boolean(row.retired),
    removedAt: row.removed_at,
    target: metadata(row),
    cron: row.cron,
    timeZone: row.time_zone,
    enabled: Boolean(row.enabled),
    available: unavailableReason === null,
    unavailableReason,
    nextAt: row.next_at,
    lastRunId: last?.run_id ?? null,
    lastState: last ? stateOf(last, row.app_id, targets) : null,
  };
}

/**
 * What ran and when comes from the firing's own columns, so a later edit of the schedule does not
 * change its history.
 */
export function occurrenceView(row: OccurrenceRow): OccurrenceView {
  return {
    id: row.id,
    at: row.at,
    state: row.state,
    reason: row.reason,
    runId: row.run_id,
    scheduleVersion: row.schedule_version,
    definitionRevision: row.definition_revision,
    target: metadata(row),
    cron: row.cron,
    timeZone: row.time_zone,
  };
}

/** The state of the run that it started, or what became of it without one. */
function stateOf(occurrence: OccurrenceRow, appId: string, targets: Pick<SchedulerTargets, 'get'>): string {
  // A reason says more than the state, so it goes first; a pending firing without one gives
  // 'pending'.
  if (!occurrence.run_id) return occurrence.reason ?? occurrence.state;
  // One run that cannot be read must not make a whole list fail.
  try {
    return targets.get(appId, occurrence.target_kind, occurrence.run_id).state;
  } catch {
    return 'unavailable'; // the run is no longer stored
  }
}
