/*
 * Describes what a phone and the desktop exchange about apps, activity, interactions and access
 * levels, as schemas from which the exported types are derived. The smaller schemas are put
 * together in `V2_SCHEMAS`, which gives each entry its kind, arguments and result. A phone opens a
 * view with `app.open`, gets a context and passes it along with its later calls for that view.
 * Values and assets can be fetched in chunks by offset, and lists and texts carry upper limits.
 * `MOBILE_APP_ENTRIES` separately names the desktop entries that an app's view may call.
 */
import Type, { type Static } from 'typebox';
import { mutate, read, subscribe } from '../../../../../shared/sdk/contract.ts';
import { InteractionView } from '../../../../../shared/sdk/index.ts';
import { CancelOutcome, closed, integer, oneOf, orNull, Sha256, text } from '../../../../../shared/sdk/schemas.ts';
import { Count, EntryName, OpenObject, Uuid } from '../protocol/fields.ts';
import {
  AppId,
  Chunk,
  Cursor,
  Empty,
  Id,
  Label,
  Level,
  Limit,
  Millis,
  MOBILE_LIMITS,
  Short,
  StateName,
} from './fields.ts';
import { since } from './phone-entry.ts';

/**
 * View names follow the same rule as app ids, so a change to `AppId` changes both.
 */
const ViewName = AppId;
/**
 * A digest: two revisions can be compared for equality, but not for which is newer. The `revision`
 * in the results of `app.list` and `app.watch` is something else, a `Count`.
 */
const Revision = Sha256;
/** A view that the phone has open. */
const Context = Uuid;
/**
 * A reply always carries the field, with null when there is no cursor. A request leaves its cursor
 * out instead, so null is not valid there.
 */
const NextCursor = orNull(Cursor);
const OptionalCursor = Type.Optional(Cursor);
const Reason = text(0, 300);

/** How a phone shows a view: as a screen of its own, or as the page that the app brings. */
const LoaderSchema = oneOf('native', 'web');

/**
 * `revision` is what the phone hands back as `expectedRevision` in `app.open`. An icon is a name
 * of 1 to 32 characters that starts with a letter: `chart-2` passes, `2-chart` does not. In a
 * view, `unavailable` is null when there is no reason to give.
 */
const AppCardSchema = closed({
  id: AppId,
  name: Label,
  source: oneOf('bundled', 'imported', 'development'),
  state: oneOf('loading', 'ready', 'unavailable', 'stopping', 'disabled', 'removed'),
  revision: Revision,
  icon: orNull(Type.String({ pattern: '^[a-z][a-z0-9-]{0,31}$' })),
  views: Type.Array(
    closed({ name: ViewName, loader: LoaderSchema, unavailable: orNull(Reason) }), // why a phone cannot open it
    { maxItems: 16 },
  ),
});
export type AppCard = Static<typeof AppCardSchema>;
/**
 * Used by both `app.list` and `app.watch`. The watch result has no cursor, so this limit bounds
 * the whole of what it can show.
 */
const AppCards = Type.Array(AppCardSchema, { maxItems: MOBILE_LIMITS.pageItems });

/**
 * The context given here is the key to the later `app.*` calls for this view, up to `app.close`.
 * The revision and loader say what was actually opened.
 */
const AppOpenResultSchema = closed({
  context: Context,
  appId: AppId,
  view: ViewName,
  revision: Revision,
  loader: LoaderSchema,
  contractVersion: integer(1, 1000),
  /** What the view may name, as in `cap:harness.start`. Whether it may call it is for access control to say. */
  entries: Type.Array(text(0, 80), { maxItems: 64, uniqueItems: true }),
});

/**
 * Describes an asset without its bytes, which `app.asset` delivers by key and offset. One asset
 * may have 1 MiB (1,048,576 bytes) and a package 16 MiB. A page holds 64 assets, so a package of
 * 256 takes at least four pages.
 */
const AssetMeta = closed({ key: Id, mime: text(0, 40), size: integer(0, 1_048_576), sha256: Sha256 });

/**
 * One shape for `app.read`, `app.mutate` and `app.subscribe`. `bridge` tells which of the two
 * groups the entry's name belongs to.
 */
const AppCallArgs = closed({ context: Context, bridge: oneOf('cap', 'platform'), entry: EntryName, args: OpenObject });

/** The result of an app's call, or where its text can be read in chunks. */
const AppValueSchema = Type.Union([
  closed({ value: OpenObject }),
  closed({ handle: closed({ id: Uuid, size: integer(0, MOBILE_LIMITS.valueBytes), sha256: Sha256 }) }),
]);
/**
 * A union without a tag: code tells the two apart by whether `value` or `handle` is present. The
 * handle's id goes to `app.value`, and its size and digest let the reader check the joined chunks.
 */
export type AppValue = Static<typeof AppValueSchema>;

const RunId = Id;
/**
 * Plain fields and not yet a schema, so they can be spread into a listed run and also closed off
 * as the arguments of `activity.get` and `activity.cancel`. A run is therefore addressed by kind
 * and id together.
 */
const runTarget = { kind: oneOf('script', 'harness'), id: RunId };
const ActivityRunSchema = closed({
  ...runTarget,
  appId: AppId,
  appName: Short,
  title: Short,
  state: StateName,
  active: Type.Boolean(),
  createdAt: Millis,
  updatedAt: Millis,
  pendingInteractions: integer(0, 1000),
});
const ActivityRuns = Type.Array(ActivityRunSchema, { maxItems: MOBILE_LIMITS.pageItems });

/**
 * Result, output and error are always present and null when there is none. Children are bare ids,
 * without their kind.
 */
const ActivityDetail = closed({
  run: ActivityRunSchema,
  result: orNull(OpenObject),
  output: orNull(text(0, 32_768)),
  error: orNull(Short),
  children: Type.Array(RunId, { maxItems: 100 }),
});

/**
 * Bounds the nested lists of the access state and a page of package assets. The access state's
 * list of apps has its own limit of 256.
 */
const few = { maxItems: 64 };
/** `group` and `problem` are for phones of minor 7 or more. */
const AccessStateSchema = closed({
  policyVersion: Count,
  connectors: Type.Array(
    closed({
      id: Id,
      name: Short,
      description: text(0, 2_000),
      icon: text(0, 64),
      group: Type.Optional(oneOf('account', 'data', 'desktop', 'app-data')),
      actions: Type.Array(
        closed({
          ...{ id: Id, label: Short, kind: oneOf('read', 'write') },
          ...{ levels: Type.Array(Level, { maxItems: 3 }), defaultLevel: Level },
        }),
        few,
      ),
      connections: Type.Array(
        closed({
          ...{ id: Id, name: Short, owner: Id, isDefault: Type.Boolean(), builtIn: Type.Boolean() },
          problem: Type.Optional(oneOf('reconnect', 'unavailable')),
        }),
        few,
      ),
    }),
    few,
  ),
  apps: Type.Array(
    closed({
      id: Id,
      name: Short,
      description: text(0, 2_000),
      connectors: Type.Array(
        closed({
          connectorId: Id,
          rows: Type.Array(
            closed({
              connectionId: Id,
              owner: Type.Boolean(),
              level: oneOf('off', 'ask', 'allow', 'custom', 'owner'),
              actions: Type.Array(closed({ actionId: Id, level: Level }), few),
            }),
            few,
          ),
        }),
        few,
      ),
    }),
    { maxItems: 256 },
  ),
});

/**
 * Entries that phones have known since minor 0. A test pins name, kind and minor of each, so a
 * later addition needs a new minor and a group of its own. Changes that could clash carry what the
 * phone last saw: `expectedRevision` from the app's card, `expectedVersion` from the
 * `policyVersion` of `access.state`. `requestKey` accompanies an answer or a new level, so that a
 * repeat of the same request can be recognised. A level set without `actionId` names the
 * connection and no single action.
 */
export const V2_SCHEMAS = since(0, {
  'app.list': read(
    closed({ cursor: OptionalCursor, limit: Type.Optional(Limit) }),
    closed({ apps: AppCards, nextCursor: NextCursor, revision: Count }),
  ),
  'app.watch': subscribe(Empty, closed({ apps: AppCards, revision: Count })),
  'app.open': mutate(closed({ appId: AppId, view: ViewName, expectedRevision: Revision }), AppOpenResultSchema),
  'app.close': mutate(closed({ context: Context }), closed({ closed: Type.Literal(true) })),
  'app.package': read(
    closed({ context: Context, cursor: OptionalCursor }),
    closed({
      revision: Revision,
      /** The asset that the phone's host page mounts. */
      entry: Id,
      totalBytes: integer(0, 16_777_216),
      assetCount: integer(0, 256),
      assets: Type.Array(AssetMeta, few),
      nextCursor: NextCursor,
    }),
  ),
  'app.asset': read(closed({ context: Context, key: Id, offset: Count }), Chunk),
  'app.read': read(AppCallArgs, AppValueSchema),
  'app.mutate': mutate(AppCallArgs, AppValueSchema),
  'app.subscribe': subscribe(AppCallArgs, AppValueSchema),
  'app.value': read(closed({ handle: Uuid, offset: Count }), Chunk),
  'activity.list': read(
    closed({ appId: Type.Optional(AppId), cursor: OptionalCursor, limit: Type.Optional(Limit) }),
    closed({ runs: ActivityRuns, nextCursor: NextCursor }),
  ),
  'activity.watch': subscribe(closed({ appId: Type.Optional(AppId) }), closed({ runs: ActivityRuns, revision: Count })),
  'activity.get': read(closed(runTarget), ActivityDetail),
  'activity.cancel': mutate(closed(runTarget), CancelOutcome),
  'interactions.pending': subscribe(
    Empty,
    closed({ interactions: Type.Array(InteractionView, { maxItems: MOBILE_LIMITS.pageItems }) }),
  ),
  'interactions.resolve': mutate(
    closed({
      interactionId: Id,
      requestKey: Uuid,
      answer: Type.Optional(text(1, 16_384)),
      decision: Type.Optional(oneOf('approved', 'denied')),
    }),
    closed({ state: Type.Literal('answered') }),
  ),
  'access.state': subscribe(Empty, AccessStateSchema),
  'access.setLevel': mutate(
    closed({
      ...{ appId: Id, connectionId: Id, actionId: Type.Optional(Id), level: Level },
      ...{ expectedVersion: Count, requestKey: Uuid },
    }),
    closed({ policyVersion: Count }),
  ),
});

/**
 * What the view of an app on a phone may call on the desktop. A phone repeats what got no answer, so a change is here
 * only where repeating it is safe.
 */
export const MOBILE_APP_ENTRIES = {
  cap: [
    'scripts.catalog',
    'scripts.run',
    'scripts.get',
    'scripts.list',
    'scripts.watch',
    'scripts.cancel',
    'schedules.create',
    'schedules.get',
    'schedules.list',
    'schedules.update',
    'schedules.remove',
    'schedules.setEnabled',
    'harness.models',
    'harness.start',
    'harness.continue',
    'harness.list',
    'harness.get',
    'harness.getRun',
    'harness.watch',
    'harness.cancel',
    'harness.interactions',
    'harness.answer',
    'database.get',
    'database.list',
    'database.put',
    'database.delete',
    'profile.get',
    'profile.ensure',
    'profile.update',
  ],
  /** Only for an app whose scope has them. */
  platform: [
    'scheduleAdmin.targets',
    'scheduleAdmin.models',
    'scheduleAdmin.create',
    'scheduleAdmin.update',
    'scheduleAdmin.remove',
    'scheduleAdmin.list',
    'scheduleAdmin.watch',
    'scheduleAdmin.get',
    'scheduleAdmin.setEnabled',
    'scheduleAdmin.getRun',
  ],
} as const;
