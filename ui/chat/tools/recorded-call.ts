import type { Static, TSchema } from 'typebox';
import { parsePayload } from '../../../src/shared/chat/payload.ts';
import { type ChatToolRow, matchesSchema } from '../../../src/shared/sdk/index.ts';

/** What a finished call of this tool recorded; null for any other row. */
export function finishedCall(row: ChatToolRow, tool: string): ChatToolRow['details'] | null {
  return row.state === 'done' && row.details?.name === tool ? row.details : null;
}

/** A recorded text as a value of the schema. Null for one of another form, also for one that was cut. */
export function parseAs<Schema extends TSchema>(schema: Schema, text: string | undefined): Static<Schema> | null {
  if (text === undefined) return null; // most rows are not the one that is looked for, and failing to parse is slow
  const value = parsePayload(text);
  return matchesSchema(schema, value) ? value : null;
}

/** Parses each row once. While an answer grows word by word, the rows of all others keep their identity. */
export function oncePerRow<Parsed>(parse: (row: ChatToolRow) => Parsed): (row: ChatToolRow) => Parsed {
  const parsed = new WeakMap<ChatToolRow, { value: Parsed }>();
  return (row) => {
    const known = parsed.get(row) ?? { value: parse(row) };
    parsed.set(row, known);
    return known.value;
  };
}
