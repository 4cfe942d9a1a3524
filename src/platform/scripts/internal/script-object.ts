import type { ScalarRecord } from '../../../shared/sdk/index.ts';
import { matchesRecordSchema, type RecordSchema } from '../../app-host/index.ts';
import { EntryError } from '../../registry/index.ts';

export const MAX_OBJECT_BYTES = 65_536;

/**
 * The input of a script, or its result without the user's own values. That has to fit its schema before and after, since a
 * placeholder can be longer than what it stands for.
 */
export function scriptObject(value: unknown, schema: RecordSchema, redact = (text: string) => text): ScalarRecord {
  const redacted = Object.fromEntries(
    Object.entries(fitting(value, schema)).map(([name, member]) => [
      name,
      typeof member === 'string' ? redact(member) : member,
    ]),
  );
  return fitting(redacted, schema);
}

export function isTooLarge(value: unknown): boolean {
  return Buffer.byteLength(JSON.stringify(value) ?? '') > MAX_OBJECT_BYTES;
}

function fitting(value: unknown, schema: RecordSchema): ScalarRecord {
  if (isTooLarge(value) || !matchesRecordSchema(schema, value)) throw new EntryError('invalid_args');
  return value;
}
