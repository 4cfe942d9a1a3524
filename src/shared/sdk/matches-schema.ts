import type { Static, TSchema } from 'typebox';
import { Guard } from 'typebox/guard';
import { Check, Compile } from 'typebox/schema';
import { Environment } from 'typebox/system';

const checks = new WeakMap<TSchema, (value: unknown) => boolean>();

/**
 * Whether the value satisfies the schema. The first call with a schema compiles it, unless the page's policy forbids
 * compiled code; then the schema is interpreted.
 */
export function matchesSchema<Schema extends TSchema>(schema: Schema, value: unknown): value is Static<Schema> {
  let check = checks.get(schema);
  if (!check) {
    check = checkOf(schema);
    checks.set(schema, check);
  }
  return check(value);
}

/** The length of a text as every schema bounds it: in characters as a reader sees them, so a joined emoji is one. */
export function textLength(text: string): number {
  return Guard.GraphemeCount(text);
}

function checkOf(schema: TSchema): (value: unknown) => boolean {
  if (!Environment.CanEvaluate()) return (value) => Check(schema, value);
  const compiled = Compile(schema);
  return (value) => compiled.Check(value);
}
