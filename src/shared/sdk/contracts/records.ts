/*
 * Sets the shapes of reading, listing and changing records in an app's collection. A caller reads
 * a record, then sends its `revision` back as `expectedRevision` with the change. `RecordOutcome`
 * gives one of four states, and only `written` carries the record.
 */
import Type, { type Static } from 'typebox';
import { mutate, read } from '../contract.ts';
import {
  closed,
  IdText,
  integer,
  NextCursor,
  orNull,
  PageCursor,
  PageLimit,
  RequestKey,
  ScalarRecord,
} from '../schemas.ts';

/**
 * Zero is a valid revision, so test for it explicitly and not by truthiness.
 */
const RecordRevision = integer(0);

/** One record of an app's collection. */
export const RecordView = closed({
  id: IdText,
  revision: RecordRevision,
  body: ScalarRecord,
  createdAt: Type.Number(),
  updatedAt: Type.Number(),
});
export type RecordView = Static<typeof RecordView>;

/** A conflict carries the record's current revision, which differed from the expected one. */
export const RecordOutcome = Type.Union([
  closed({ state: Type.Literal('written'), record: RecordView }),
  closed({ state: Type.Literal('deleted'), revision: RecordRevision }),
  closed({ state: Type.Literal('absent'), revision: RecordRevision }),
  closed({ state: Type.Literal('conflict'), revision: RecordRevision }),
]);
export type RecordOutcome = Static<typeof RecordOutcome>;

const address = { connection: IdText, id: IdText };
/**
 * Builds on `address` as a plain object, so that `database.put` can add a body while
 * `database.delete` uses it as it is. A field added here becomes required in both.
 */
const change = { ...address, expectedRevision: RecordRevision, requestKey: RequestKey };

export const recordsContracts = {
  'database.get': read(closed(address), closed({ record: orNull(RecordView) })),
  'database.list': read(
    closed({ connection: IdText, cursor: Type.Optional(PageCursor), limit: Type.Optional(PageLimit) }),
    closed({ records: Type.Array(RecordView), nextCursor: NextCursor }),
  ),
  'database.put': mutate(closed({ ...change, body: ScalarRecord }), RecordOutcome),
  'database.delete': mutate(closed(change), RecordOutcome),
};
