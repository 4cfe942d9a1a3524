import { randomUUID } from 'node:crypto';
import type { OccurrenceView, ScheduleTarget, ScheduleView } from '../../../shared/sdk/index.ts';
import type { ScheduleDraft } from './time-rule.ts';

/** A target without what it is given. */
export type TargetMetadata = ScheduleView['target'];

export interface ScheduleRow extends TargetColumns {
  id: string;
  app_id: string;
  /** The app that made it through the capability entries. */
  creator_app_id: string | null;
  app_name: string;
  name: string;
  cron: string;
  time_zone: string;
  /** The definition for which the target was last checked. */
  definition_revision: string;
  /** The package whose installation last went over the row. */
  delivery_revision: string;
  source: ScheduleView['source'];
  manifest_key: string | null;
  user_modified: 0 | 1;
  version: number;
  removed_at: number | null;
  create_key: string | null;
  create_fingerprint: string | null;
  enabled: 0 | 1;
  next_at: number | null;
  /** Its schedule is gone from the manifest. */
  retired: 0 | 1;
}

interface TargetColumns {
  target_kind: ScheduleTarget['kind'];
  script: string | null;
  input_json: string | null;
  profile: string | null;
  model: string | null;
  message: string | null;
}

/** One firing. It keeps what the schedule was then, without the input or the message. */
export interface OccurrenceRow extends Omit<TargetColumns, 'input_json' | 'message'> {
  id: string;
  schedule_id: string;
  at: number;
  local_key: string;
  /** Under this key the target admits the run. */
  request_key: string;
  state: OccurrenceView['state'];
  reason: string | null;
  run_id: string | null;
  schedule_version: number;
  definition_revision: string;
  cron: string;
  time_zone: string;
}

export function targetColumns(target: ScheduleTarget): TargetColumns {
  const none = { script: null, input_json: null, profile: null, model: null, message: null };
  if (target.kind === 'script') {
    return { ...none, target_kind: 'script', script: target.script, input_json: JSON.stringify(target.input) };
  }
  const { profile, model, message } = target;
  return { ...none, target_kind: 'harness', profile, model, message };
}

// The table holds a row to the columns of its kind, so none of those read here is null.

export function targetOf(row: ScheduleRow): ScheduleTarget {
  return row.target_kind === 'script'
    ? { kind: 'script', script: row.script!, input: JSON.parse(row.input_json!) }
    : { kind: 'harness', profile: row.profile!, model: row.model!, message: row.message! };
}

export function metadata(row: ScheduleRow | OccurrenceRow): TargetMetadata {
  return row.target_kind === 'script'
    ? { kind: 'script', script: row.script! }
    : { kind: 'harness', profile: row.profile!, model: row.model! };
}

/** A new schedule is off: somebody has to turn it on. */
export function newScheduleRow(
  draft: ScheduleDraft,
  appName: string,
  overrides: Partial<ScheduleRow> = {},
): ScheduleRow {
  return {
    id: randomUUID(),
    app_id: draft.appId,
    creator_app_id: null,
    app_name: appName,
    name: draft.name,
    cron: draft.cron,
    time_zone: draft.timeZone,
    definition_revision: draft.definitionRevision,
    delivery_revision: draft.definitionRevision,
    source: 'user',
    manifest_key: null,
    user_modified: 0,
    version: 1,
    removed_at: null,
    create_key: null,
    create_fingerprint: null,
    enabled: 0,
    next_at: null,
    retired: 0,
    ...targetColumns(draft.target),
    ...overrides,
  };
}
