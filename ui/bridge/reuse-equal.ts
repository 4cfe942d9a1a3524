/**
 * The next value with every part that equals its part of the last value replaced by that part. Values from the main
 * process arrive as new objects each time; this way a view still sees what stayed the same.
 */
export function reuseEqual<Value>(last: unknown, next: Value): Value {
  if (Object.is(last, next)) return next;
  if (!isContainer(last) || !isContainer(next) || Array.isArray(last) !== Array.isArray(next)) return next;
  const before = last as Record<string, unknown>;
  const after = next as Record<string, unknown>;
  const keys = Object.keys(after);
  let equal = keys.length === Object.keys(before).length;
  for (const key of keys) {
    after[key] = reuseEqual(before[key], after[key]);
    equal &&= key in before && Object.is(before[key], after[key]);
  }
  return equal ? (last as Value) : next;
}

const isContainer = (value: unknown): value is object => typeof value === 'object' && value !== null;
