/*
 * Sets the shapes of timed starts of scripts and harness runs. `scheduleAdmin.targets` lists what
 * can be started, and `scheduleAdmin.create` turns such a target and a cron text into a schedule.
 * The `version` of the returned view goes back as `expectedVersion` in later changes.
 * `scheduleAdmin.get` pages through the occurrences, whose `runId` leads to the run by way of
 * `scheduleAdmin.getRun`. The owner's table is the source: the table for apps reuses its entries,
 * most of them rebuilt by `withAppId`.
 */
import Type, { type Static, type TObject, type TProperties, type TSchema } from 'typebox';
import { type EntryContract, mutate, read, subscribe } from '../contract.ts';
import {
  closed,
  IdText,
  integer,
  ModelCatalog,
  mapOf,
  NextCursor,
  oneOf,
  orNull,
  PageLimit,
  RequestKey,
  ScalarRecord,
  shortText,
  text,
} from '../schemas.ts';
import { ScriptRunState } from './scripts.ts';

/**
 * `kind` decides which other fields are present. This is the full target, with the script's input
 * or the harness message; of the answers, only that of `scheduleAdmin.get` includes it.
 */
export const ScheduleTarget = Type.Union([
  closed({ kind: Type.Literal('script'), script: IdText, input: ScalarRecord }),
  closed({ kind: Type.Literal('harness'), profile: IdText, model: IdText, message: text(1, 262_144) }),
]);
export type ScheduleTarget = Static<typeof ScheduleTarget>;

/** A target without what it is given, as every listing shows it. */
const TargetSummary = Type.Union([
  closed({ kind: Type.Literal('script'), script: IdText }),
  closed({ kind: Type.Literal('harness'), profile: IdText, model: IdText }),
]);

const ScheduleName = shortText(1, 100);
const CronText = shortText(1, 100);
const TimeZoneText = shortText(1, 128);
/**
 * Versions start at 1, so 0 cannot stand for a schedule that does not exist yet. Update, remove,
 * enable and run-now all require the expected version.
 */
const ScheduleVersion = integer(1);

/**
 * `enabled` and `available` are separate: a schedule may be switched on and still be unable to
 * start, with `unavailableReason` naming one of five causes. `nextAt`, `lastRunId` and `lastState`
 * are null where there is nothing to report, so a reader must not take them for granted.
 */
export const ScheduleView = closed({
  id: IdText,
  appId: IdText,
  creatorAppId: orNull(IdText),
  appName: IdText,
  name: ScheduleName,
  version: ScheduleVersion,
  definitionRevision: IdText,
  source: oneOf('manifest', 'user'),
  retired: Type.Boolean(),
  removedAt: orNull(Type.Number()),
  target: TargetSummary,
  cron: CronText,
  timeZone: TimeZoneText,
  enabled: Type.Boolean(),
  available: Type.Boolean(),
  unavailableReason: orNull(oneOf('removed', 'retired', 'app_unavailable', 'definition_changed', 'target_missing')),
  nextAt: orNull(Type.Number()),
  lastRunId: orNull(Type.String()),
  lastState: orNull(Type.String()),
});
export type ScheduleView = Static<typeof ScheduleView>;

/**
 * `scheduleAdmin.runNow` answers with these states too, so its success does not mean that a run
 * began: `state` can be `skipped`, and `runId` can be null.
 */
const OccurrenceState = oneOf('pending', 'started', 'skipped');

/** One planned or past firing of a schedule. */
export const OccurrenceView = closed({
  id: IdText,
  at: Type.Number(),
  state: OccurrenceState,
  reason: orNull(Type.String()),
  runId: orNull(Type.String()),
  scheduleVersion: ScheduleVersion,
  definitionRevision: IdText,
  target: TargetSummary,
  cron: CronText,
  timeZone: TimeZoneText,
});
export type OccurrenceView = Static<typeof OccurrenceView>;

/**
 * Check `kind` first: a script run ends in a `result` record, a harness run in `output` text, and
 * only the latter has a session. The harness states are the same six as in `RunSnapshot` but are
 * written out again here, so a new state has to be added in both places.
 */
export const ScheduledRunView = Type.Union([
  closed({
    kind: Type.Literal('script'),
    runId: IdText,
    createdAt: Type.Optional(Type.Number()),
    updatedAt: Type.Optional(Type.Number()),
    state: ScriptRunState,
    result: orNull(ScalarRecord),
    error: orNull(Type.String()),
  }),
  closed({
    kind: Type.Literal('harness'),
    runId: IdText,
    sessionId: IdText,
    createdAt: Type.Optional(Type.Number()),
    updatedAt: Type.Optional(Type.Number()),
    state: oneOf('queued', 'running', 'completed', 'cancelled', 'failed', 'interrupted'),
    output: Type.String(),
    partial: Type.Boolean(),
    error: orNull(Type.String()),
  }),
]);
export type ScheduledRunView = Static<typeof ScheduledRunView>;

/** A script's input schema as it is read back, so its own bounds are not checked again. */
const TargetInputSchema = closed({
  type: Type.Literal('object'),
  properties: mapOf(
    Type.Union([
      closed({ type: Type.Literal('string'), maxLength: Type.Number(), minLength: Type.Optional(Type.Number()) }),
      closed({ type: Type.Literal('number'), minimum: Type.Number(), maximum: Type.Number() }),
      closed({ type: oneOf('boolean', 'null') }),
    ]),
  ),
  required: Type.Array(Type.String()),
  additionalProperties: Type.Literal(false),
});

/** What schedules can start: the apps with their scripts and profiles. */
export const TargetCatalog = closed({
  apps: Type.Array(
    closed({
      id: IdText,
      name: IdText,
      revision: IdText,
      state: oneOf('ready', 'unavailable'),
      scripts: Type.Array(closed({ name: IdText, inputSchema: TargetInputSchema })),
      profiles: Type.Array(closed({ name: IdText })),
    }),
  ),
  nextCursor: NextCursor,
});
export type TargetCatalog = Static<typeof TargetCatalog>;

/**
 * `scheduleAdmin.create` needs all four. `scheduleAdmin.update` lists the same four again as
 * optional and wants at least one, so a new field that can be edited must be added there as well.
 */
const scheduleFields = { name: ScheduleName, cron: CronText, timeZone: TimeZoneText, target: ScheduleTarget };

/**
 * Listing and watching take the same filters. `appId` is optional here for the owner; `withAppId`
 * makes it required in `schedules.list`.
 */
const ScheduleQuery = closed({
  appId: Type.Optional(IdText),
  cursor: Type.Optional(IdText),
  limit: Type.Optional(PageLimit),
  includeRemoved: Type.Optional(Type.Boolean()),
});
const ScheduleList = closed({ schedules: Type.Array(ScheduleView), nextCursor: NextCursor });

/** The schedules of every app, for the owner. */
export const schedulesContracts = {
  'scheduleAdmin.targets': read(
    closed({
      appId: Type.Optional(IdText),
      cursor: Type.Optional(IdText),
      limit: Type.Optional(integer(1, 20)),
    }),
    TargetCatalog,
  ),
  'scheduleAdmin.models': read(closed({ appId: IdText }), ModelCatalog),
  'scheduleAdmin.create': mutate(
    closed({ ...scheduleFields, appId: IdText, definitionRevision: IdText, requestKey: RequestKey }),
    ScheduleView,
  ),
  'scheduleAdmin.update': mutate(
    closed({
      id: IdText,
      expectedVersion: ScheduleVersion,
      definitionRevision: IdText,
      changes: closed(
        {
          name: Type.Optional(ScheduleName),
          cron: Type.Optional(CronText),
          timeZone: Type.Optional(TimeZoneText),
          target: Type.Optional(ScheduleTarget),
        },
        { minProperties: 1 },
      ),
    }),
    ScheduleView,
  ),
  'scheduleAdmin.remove': mutate(closed({ id: IdText, expectedVersion: ScheduleVersion }), closed({})),
  'scheduleAdmin.list': read(ScheduleQuery, ScheduleList),
  'scheduleAdmin.watch': subscribe(ScheduleQuery, ScheduleList, 'latest'),
  'scheduleAdmin.get': read(
    closed({ id: IdText, before: Type.Optional(Type.Number()), limit: Type.Optional(PageLimit) }),
    closed({
      schedule: ScheduleView,
      target: ScheduleTarget,
      occurrences: Type.Array(OccurrenceView),
      nextCursor: orNull(Type.Number()), // the `before` of the next, older page
    }),
  ),
  'scheduleAdmin.setEnabled': mutate(
    closed({ id: IdText, expectedVersion: ScheduleVersion, enabled: Type.Boolean() }),
    ScheduleView,
  ),
  'scheduleAdmin.runNow': mutate(
    closed({ id: IdText, expectedVersion: ScheduleVersion, requestKey: RequestKey }),
    closed({
      occurrenceId: IdText,
      runId: orNull(Type.String()),
      state: OccurrenceState,
      reason: orNull(Type.String()),
    }),
  ),
  'scheduleAdmin.getRun': read(closed({ id: IdText, runId: IdText }), ScheduledRunView),
};

/** The same operations for an app, which must name the app whose schedules it means. */
export const capScheduleContracts = {
  'scripts.catalog': schedulesContracts['scheduleAdmin.targets'],
  'schedules.create': schedulesContracts['scheduleAdmin.create'],
  'schedules.list': withAppId(schedulesContracts['scheduleAdmin.list']),
  'schedules.get': withAppId(schedulesContracts['scheduleAdmin.get']),
  'schedules.update': withAppId(schedulesContracts['scheduleAdmin.update']),
  'schedules.remove': withAppId(schedulesContracts['scheduleAdmin.remove']),
  'schedules.setEnabled': withAppId(schedulesContracts['scheduleAdmin.setEnabled']),
};

/**
 * Derives a contract whose arguments must include `appId`, whether the original had it as
 * optional, as in `scheduleAdmin.list`, or not at all, as in `scheduleAdmin.get`. The original
 * contract is left unchanged. `scheduleAdmin.create` does not need this, since it already requires
 * the field.
 */
function withAppId<Kind extends EntryContract['kind'], Fields extends TProperties, Result extends TSchema>(
  contract: EntryContract<Kind, TObject<Fields>, Result>,
) {
  // `appId` comes last so that it replaces an optional one of the same name; spread the other way
  // round, the optional one would win. The cast tells the compiler the same: without `Omit`, the
  // type would combine both versions of the field.
  const fields = { ...contract.args.properties, appId: IdText } as Omit<Fields, 'appId'> & { appId: typeof IdText };
  // Only `kind`, `args` and `result` are carried over, and the arguments are rebuilt from their
  // properties alone. An option set on the outer arguments object would be lost, but the
  // `minProperties` of `scheduleAdmin.update` survives because it sits on the nested `changes`.
  return { kind: contract.kind, args: closed(fields), result: contract.result };
}
