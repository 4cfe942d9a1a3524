import Type, { type Static, type TProperties, type TSchema } from 'typebox';

/** The largest integer that every side holds exactly. */
export const MAX_INTEGER = Number.MAX_SAFE_INTEGER;

/** An object that refuses every field it does not list. */
export function closed<Fields extends TProperties>(fields: Fields, limits: { minProperties?: number } = {}) {
  return Type.Object(fields, { additionalProperties: false, ...limits });
}

/** A text of `min` to `max` characters, counted as a reader sees them. */
export function text(min: number, max: number, pattern?: string) {
  return Type.String({ ...(min > 0 && { minLength: min }), maxLength: max, ...(pattern && { pattern }) });
}

/**
 * An id, a name or the like, bounded in code points too: what a reader sees as one character can be megabytes long, and
 * these texts stand in keys, cursors and lists.
 */
export function shortText(min: number, max: number) {
  return text(min, max, `^[\\s\\S]{${min},${max}}$`);
}

export function integer(minimum: number, maximum: number = MAX_INTEGER) {
  return Type.Integer({ minimum, maximum });
}

export function oneOf<Value extends string>(...values: Value[]) {
  return Type.Enum<Value[]>(values, { type: 'string' });
}

export function orNull<Schema extends TSchema>(schema: Schema) {
  return Type.Union([schema, Type.Null()]);
}

/**
 * An object with any keys whose values all match.
 * `Type.Record` would let the value of a key with a line feed pass unchecked, since its key pattern stops there.
 */
export function mapOf<Value extends TSchema>(
  value: Value,
  limits: { propertyNames?: TSchema; maxProperties?: number } = {},
) {
  return Type.Unsafe<Record<string, Static<Value>>>({ type: 'object', additionalProperties: value, ...limits });
}

export const IdText = shortText(1, 200);

/** Which of the user's connections to use; without one, the entry chooses. */
export const OptionalConnection = Type.Optional(shortText(1, 512));

/** The id of an app, a connector or an account provider, and the name of an app's part. */
export const Slug = Type.String({ pattern: '^[a-z][a-z0-9-]{0,63}$' });

export const Sha256 = Type.String({ pattern: '^[0-9a-f]{64}$' });

/** A UUID in either letter case: the caller makes one per intent and repeats it when it retries. */
export const RequestKey = Type.String({
  pattern: '^[0-9a-fA-F]{8}-[0-9a-fA-F]{4}-[0-9a-fA-F]{4}-[0-9a-fA-F]{4}-[0-9a-fA-F]{12}$',
});

export const LowerUuid = Type.String({
  pattern: '^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$',
});

export const ScalarRecord = mapOf(Type.Union([Type.String(), Type.Number(), Type.Boolean(), Type.Null()]));
export type ScalarRecord = Static<typeof ScalarRecord>;

export const JsonObject = mapOf(Type.Unknown());

export const ModelCatalog = closed({
  connections: Type.Array(
    closed({
      connection: IdText,
      label: Type.String(),
      models: Type.Array(closed({ ref: Type.String(), id: Type.String(), name: Type.String() })),
    }),
  ),
});
export type ModelCatalog = Static<typeof ModelCatalog>;

export const CancelOutcome = closed({ state: oneOf('cancel_requested', 'already_terminal') });
export type CancelOutcome = Static<typeof CancelOutcome>;

// Paging of most listings. The position is opaque: a caller only gives it back.
export const PageLimit = integer(1, 100);
export const PageCursor = text(0, 2_000);
export const NextCursor = orNull(Type.String());
