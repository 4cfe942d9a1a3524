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
  const check = Environment.CanEvaluate() ? compiledCheck(schema) : (value: unknown) => Check(schema, value);
  // The library takes an inherited `toString` for a field of the value.
  return namesInherited(schema) ? (value) => check(withoutInheritance(value)) : check;
}

function compiledCheck(schema: TSchema): (value: unknown) => boolean {
  const compiled = Compile(schema);
  return (value) => compiled.Check(value);
}

/** Whether the schema may speak of a field whose name every object inherits. */
function namesInherited(part: unknown): boolean {
  if (typeof part === 'string') return part in Object.prototype;
  return typeof part === 'object' && part !== null && Object.entries(part).flat().some(namesInherited);
}

function withoutInheritance(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutInheritance);
  if (typeof value !== 'object' || value === null) return value;
  const copy = Object.create(null);
  for (const [name, member] of Object.entries(value)) copy[name] = withoutInheritance(member);
  return copy;
}
