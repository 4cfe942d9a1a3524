/**
 * What the user changed since `before`, put on what others have stored meanwhile. Records are merged by member and
 * lists by the `id` of their elements; where both changed the same text, the user's own stays.
 */
export function mergeChanges<Value>(before: unknown, mine: Value, theirs: Value): Value {
  if (mine === before) return theirs;
  if (hasIds(mine) && hasIds(theirs)) return mergeLists(hasIds(before) ? before : [], mine, theirs) as Value;
  if (isRecord(mine) && isRecord(theirs)) return mergeRecords(isRecord(before) ? before : {}, mine, theirs) as Value;
  return isSame(mine, before) ? theirs : mine;
}

type Fields = Record<string, unknown>;
type Element = Fields & { id: string };

function mergeRecords(before: Fields, mine: Fields, theirs: Fields): Fields {
  const merged: Fields = {};
  for (const key of new Set([...Object.keys(theirs), ...Object.keys(mine)])) {
    const value = mergeChanges(before[key], mine[key], theirs[key]);
    if (value !== undefined) merged[key] = value;
  }
  return merged;
}

function mergeLists(before: Element[], mine: Element[], theirs: Element[]): Element[] {
  const byId = (list: Element[]) => new Map(list.map((it) => [it.id, it]));
  const [was, own, stored] = [byId(before), byId(mine), byId(theirs)];
  const kept = theirs.flatMap((it) => {
    const mineOfIt = own.get(it.id);
    if (mineOfIt) return [mergeChanges(was.get(it.id), mineOfIt, it)];
    return was.has(it.id) ? [] : [it]; // the user removed it, or others added it
  });
  // What others removed comes back where the user has written in it since.
  const added = mine.filter((it) => !stored.has(it.id) && !isSame(it, was.get(it.id)));
  return [...kept, ...added];
}

/** Texts have none, and nothing else keeps an agent from giving two elements the same one. */
function hasIds(value: unknown): value is Element[] {
  if (!Array.isArray(value) || !value.every((it) => isRecord(it) && typeof it.id === 'string')) return false;
  return new Set(value.map(({ id }) => id)).size === value.length;
}

function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b);
