/*
 * Sets the shapes of two read-only health calls: one tells which types are in use, the other gives
 * amounts per day for a range of time.
 */
import Type from 'typebox';
import { read } from '../contract.ts';
import { closed, integer, OptionalConnection, oneOf, orNull } from '../schemas.ts';

const HealthTime = integer(0, 4_102_444_800_000); // up to the year 2100
/**
 * One to three different types; naming one twice is refused.
 */
const HealthTypes = Type.Array(oneOf('steps', 'activeEnergy', 'sleep'), {
  minItems: 1,
  maxItems: 3,
  uniqueItems: true,
});
/**
 * Null and 0 are different answers, so do not turn one into the other.
 */
const HealthAmount = orNull(integer(0));

/**
 * Tying each type to its unit means that steps in milliseconds match no branch. Whole numbers keep
 * the fractions: 250.5 kcal is 250,500, and 7.5 hours of sleep are 27,000,000.
 */
const HealthValue = Type.Union([
  closed({ type: Type.Literal('steps'), unit: Type.Literal('count'), value: HealthAmount }),
  closed({ type: Type.Literal('activeEnergy'), unit: Type.Literal('milliKcal'), value: HealthAmount }),
  closed({ type: Type.Literal('sleep'), unit: Type.Literal('milliseconds'), value: HealthAmount }),
]);

// The health store does not tell what it hides, so an empty day may also be one that the phone may not read.
const certainty = {
  timeZone: Type.Literal('UTC'),
  readVisibility: Type.Literal('unknown'),
  historyVisibility: Type.Literal('unknown'),
};

export const healthContracts = {
  'health.status': read(closed({ connection: OptionalConnection }), closed({ types: HealthTypes, ...certainty })),
  'health.daily': read(
    closed({ connection: OptionalConnection, types: HealthTypes, fromUnixMs: HealthTime, toUnixMs: HealthTime }),
    closed({
      types: HealthTypes,
      fromUnixMs: HealthTime,
      toUnixMs: HealthTime,
      ...certainty,
      truncated: Type.Boolean(),
      days: Type.Array(
        closed({
          fromUnixMs: HealthTime,
          toUnixMs: HealthTime,
          values: Type.Array(HealthValue, { minItems: 1, maxItems: 3 }),
        }),
        { minItems: 1, maxItems: 31 },
      ),
    }),
  ),
};
