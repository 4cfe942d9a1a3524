import { EntryError } from '../../../platform/registry/index.ts';
import { isPlainObject } from '../../../shared/plain-object.ts';

export interface GoogleResponse {
  status: number;
  contentType: string;
  body: string;
}

type Json = Record<string, unknown>;

const MAX_TOKEN = 4_096;

/** Nothing that Google writes, not even of an error, reaches the caller unless it has been checked. */
export const invalid = () => new EntryError('unavailable', 'Google returned an invalid response');

/** The object that a successful read answers with. */
export function json({ status, contentType, body }: GoogleResponse): Json {
  if (status === 403) throw new EntryError('denied', 'Google refused this read. Check consent and account access.');
  if (status === 404) throw new EntryError('not_found', 'Google could not find this item');
  if (status !== 200) throw new EntryError('unavailable', 'Google request failed');
  if (contentType !== 'application/json') throw invalid();
  try {
    return object(JSON.parse(body));
  } catch {
    throw invalid();
  }
}

export function object(value: unknown): Json {
  if (!isPlainObject(value)) throw invalid();
  return value;
}

export function text(value: unknown, max: number): string {
  if (typeof value !== 'string' || value.length > max || value.includes('\0')) throw invalid();
  return value;
}

export function matching(value: unknown, pattern: RegExp): string {
  if (typeof value !== 'string' || !pattern.test(value)) throw invalid();
  return value;
}

export const id = (value: unknown) => matching(value, /^[\w-]{1,256}$/);

/** An absent list is an empty one. */
export function list(value: unknown, max: number): unknown[] {
  if (value === undefined) return [];
  if (!Array.isArray(value) || value.length > max) throw invalid();
  return value;
}

/** Null for an absent value; another one must pass. */
export function optional<Result>(value: unknown, read: (value: unknown) => Result): Result | null {
  return value === undefined ? null : read(value);
}

export const nextPage = (value: unknown) => optional(value, (it) => text(it, MAX_TOKEN) || fail());

function fail(): never {
  throw invalid();
}
