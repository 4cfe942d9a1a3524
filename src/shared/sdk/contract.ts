import type { Static, TObject, TProperties, TSchema } from 'typebox';

/** What passes when an entry is called: a read, a change, or a stream whose every value is a `result`. */
export interface EntryContract<
  Kind extends 'read' | 'mutate' | 'subscribe' = 'read' | 'mutate' | 'subscribe',
  Args extends TSchema = TSchema & { properties: TProperties },
  Result extends TSchema = TSchema,
> {
  readonly kind: Kind;
  /** A closed object. An entry with the field `requestKey` acts once per key. */
  readonly args: Args;
  readonly result: Result;
  /** Every value of the stream is a whole snapshot, so a slow reader may miss the ones in between. */
  readonly delivery?: 'latest';
}

/** The argument and result types of a table's entries, by entry name. */
export type EntryTypes<Table extends Record<string, EntryContract>> = {
  [Name in keyof Table]: { args: Static<Table[Name]['args']>; result: Static<Table[Name]['result']> };
};

export function read<Fields extends TProperties, Result extends TSchema>(
  args: TObject<Fields>,
  result: Result,
): EntryContract<'read', TObject<Fields>, Result> {
  return { kind: 'read', args, result };
}

export function mutate<Fields extends TProperties, Result extends TSchema>(
  args: TObject<Fields>,
  result: Result,
): EntryContract<'mutate', TObject<Fields>, Result> {
  return { kind: 'mutate', args, result };
}

export function subscribe<Fields extends TProperties, Result extends TSchema>(
  args: TObject<Fields>,
  result: Result,
  delivery?: 'latest',
): EntryContract<'subscribe', TObject<Fields>, Result> {
  return { kind: 'subscribe', args, result, ...(delivery && { delivery }) };
}
