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
  const counting = countCharacters(schema) as TSchema;
  if (!Environment.CanEvaluate()) return (value) => Check(counting, value);
  const compiled = Compile(counting);
  return (value) => compiled.Check(value);
}

/** The same schema with its text lengths in characters, since the library counts code points. */
function countCharacters(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(countCharacters);
  if (typeof schema !== 'object' || schema === null || schema instanceof RegExp) return schema;

  const copy = Object.fromEntries(Object.entries(schema).map(([key, part]) => [key, countCharacters(part)]));
  const refinements = '~refine' in schema ? [schema['~refine']].flat() : []; // hidden, so not among the entries
  if (copy.type === 'string' && ('minLength' in copy || 'maxLength' in copy)) {
    const { minLength = 0, maxLength = Number.POSITIVE_INFINITY } = copy as { minLength?: number; maxLength?: number };
    delete copy.minLength;
    delete copy.maxLength;
    refinements.push({ check: (text: string) => hasLength(text, minLength, maxLength), error: () => 'length' });
  }
  return refinements.length > 0 ? { ...copy, '~refine': refinements } : copy;
}

function hasLength(text: string, min: number, max: number): boolean {
  if (text.length < min) return false;
  if (text.length <= max && min <= 1) return true; // no character is shorter than one code unit
  const length = textLength(text);
  return length >= min && length <= max;
}
