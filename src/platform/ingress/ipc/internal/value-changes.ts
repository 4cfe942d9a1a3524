import type { ValueChange } from '../../../../shared/bridge/messages.ts';
import { isPlainObject } from '../../../../shared/plain-object.ts';

/** What to put where in a JSON value to make it the next one. A part that has lost something is put as a whole. */
export function changesBetween(last: unknown, next: unknown, path: string[] = []): ValueChange[] {
  if (Object.is(last, next)) return [];
  if (!isContainer(last) || !isContainer(next) || Array.isArray(last) !== Array.isArray(next)) return [[path, next]];
  if (Object.keys(last).some((key) => next[key] === undefined)) return [[path, next]];
  return Object.keys(next).flatMap((key) => changesBetween(last[key], next[key], [...path, key]));
}

/** The next value without those members of its lists that the last one has at the same place. */
export function withoutKnownMembers(last: unknown, next: unknown): unknown {
  if (!isContainer(last) || !isContainer(next) || Array.isArray(last) !== Array.isArray(next)) return next;
  if (Array.isArray(next)) return next.filter((member, index) => !Object.is(member, last[index]));
  return Object.fromEntries(Object.entries(next).map(([key, part]) => [key, withoutKnownMembers(last[key], part)]));
}

function isContainer(value: unknown): value is Record<string, unknown> {
  return Array.isArray(value) || isPlainObject(value);
}
