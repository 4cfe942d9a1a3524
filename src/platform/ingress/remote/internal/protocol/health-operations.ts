/*
 * Describes what can be asked of a phone about health data, as schemas for arguments and results
 * plus checks for rules that span several fields. Each check matches the schema first, so it takes
 * unknown values and narrows their type. The check of a daily result is also given the arguments,
 * since it accepts only the answer to that one question. The table at the end uses `satisfies`,
 * which keeps the narrowed types for callers.
 */
import Type, { type Static, type TObject } from 'typebox';
import { matchesSchema } from '../../../../../shared/sdk/matches-schema.ts';
import { closed, integer, oneOf, orNull } from '../../../../../shared/sdk/schemas.ts';
import { Count } from './fields.ts';

/** What the desktop may ask of a phone. The schemas say what is sent; the checks say what they cannot. */
export interface CompanionOperation {
  action: string;
  /** The minor version of the link from which a phone answers it. */
  since?: number;
  args: TObject;
  result: TObject;
  /**
   * Left out where the schema says all there is to say, as for `health.status`, which takes no
   * arguments.
   */
  acceptsArgs?(args: unknown): boolean;
  acceptsResult?(result: unknown, args: unknown): boolean;
}

export const HEALTH_SOURCE_LIMITS = { since: 6, dayMs: 86_400_000, days: 31, sleepSamples: 2_000 };

const HealthType = oneOf('steps', 'activeEnergy', 'sleep');
const HealthTypes = Type.Array(HealthType, { minItems: 1, maxItems: 3, uniqueItems: true });
const Revision = Count;
const Time = integer(0, 4_102_444_800_000); // up to the year 2100
const Unknown = Type.Literal('unknown');
const range = { fromUnixMs: Time, toUnixMs: Time };

/**
 * `types` may be empty here, unlike in HealthTypes, because a phone that shares nothing has none
 * to name.
 */
const HealthStatus = closed({
  available: Type.Boolean(),
  sharing: Type.Boolean(),
  types: Type.Array(HealthType, { maxItems: 3, uniqueItems: true }),
  revision: Revision,
  readVisibility: Unknown,
});
export type HealthSharingStatus = Static<typeof HealthStatus>;

const DailyArgs = closed({ revision: Revision, types: HealthTypes, ...range });
export type HealthDailyArgs = Static<typeof DailyArgs>;

/**
 * The schema alone lets days repeat, leave gaps or lack a type; `acceptsDailyResult` rules that
 * out. A value may be null as well as 0, and a reader has to keep the two apart.
 */
const DailyResult = closed({
  revision: Revision,
  types: HealthTypes,
  ...range,
  readVisibility: Unknown,
  historyVisibility: Unknown,
  truncated: Type.Boolean(),
  days: Type.Array(
    closed({
      ...range,
      values: Type.Array(closed({ type: HealthType, value: orNull(Count) }), { minItems: 1, maxItems: 3 }),
    }),
    { minItems: 1, maxItems: HEALTH_SOURCE_LIMITS.days },
  ),
});
export type HealthDailyResult = Static<typeof DailyResult>;

const { since, dayMs, days: maxDays } = HEALTH_SOURCE_LIMITS;

/** Whole UTC days, at most a month of them. */
function acceptsDailyArgs(args: unknown): args is HealthDailyArgs {
  // Comes first, because the sums below need both times to be whole numbers.
  if (!matchesSchema(DailyArgs, args)) return false;
  const { fromUnixMs, toUnixMs } = args;
  const span = toUnixMs - fromUnixMs;
  // Unix time gives every UTC day the same 86,400,000 ms, so a remainder of 0 means midnight. Both
  // ends need the test: from 1 ms to one day and 1 ms is a full day long, yet refused.
  return fromUnixMs % dayMs === 0 && toUnixMs % dayMs === 0 && span > 0 && span <= maxDays * dayMs;
}

/** An answer to exactly what was asked: every day once and in order, every type once a day. */
function acceptsDailyResult(result: unknown, args: unknown): result is HealthDailyResult {
  // The arguments are checked again because the count of days below is a division that needs whole
  // days.
  if (!acceptsDailyArgs(args) || !matchesSchema(DailyResult, result)) return false;
  const { revision, types, fromUnixMs, toUnixMs, days } = result;
  // The joined `types` must agree in order too. A range of 172,800,000 ms demands exactly 2 days.
  const isSame =
    revision === args.revision &&
    fromUnixMs === args.fromUnixMs &&
    toUnixMs === args.toUnixMs &&
    types.join() === args.types.join() &&
    days.length === (toUnixMs - fromUnixMs) / dayMs;
  // `toSorted` makes a copy, so the caller's arguments keep their order.
  const wanted = args.types.toSorted().join();
  return (
    isSame &&
    days.every((day, index) => {
      // Each start follows from the index, so a gap, a repeat or a swap fails at the first day out
      // of place.
      const start = fromUnixMs + index * dayMs;
      // Sorted, so the order within a day does not count, but repeats do: `steps,steps` is not
      // `sleep,steps`.
      const given = day.values.map(({ type }) => type).sort();
      return day.fromUnixMs === start && day.toUnixMs === start + dayMs && given.join() === wanted;
    })
  );
}

export const HEALTH_SOURCE_OPERATIONS = {
  status: {
    action: 'health.status',
    since,
    args: closed({}),
    result: HealthStatus,
    // While sharing, the source must be available and name at least one type. Otherwise `types`
    // must be empty, whether or not it is available.
    acceptsResult: (result: unknown): result is HealthSharingStatus =>
      matchesSchema(HealthStatus, result) &&
      (result.sharing ? result.available && result.types.length > 0 : result.types.length === 0),
  },
  daily: {
    action: 'health.daily',
    since,
    args: DailyArgs,
    result: DailyResult,
    acceptsArgs: acceptsDailyArgs,
    acceptsResult: acceptsDailyResult,
  },
} satisfies Record<string, CompanionOperation>;
