import type { TSchema } from 'typebox';
import { EntryError } from '../../../../registry/index.ts';
import { MOBILE_LIMITS } from '../phone-entries/fields.ts';

/** What an app's call gives beside its envelope. */
const INLINE = { bytes: 40_960, depth: 12 };

export interface Chunk {
  bytes: string;
  nextOffset: number | null;
}

export function chunk(bytes: Uint8Array, offset: number): Chunk {
  if (offset > bytes.length) throw new EntryError('invalid_args');
  const end = Math.min(bytes.length, offset + MOBILE_LIMITS.chunkBytes);
  return {
    bytes: Buffer.from(bytes.subarray(offset, end)).toString('base64'),
    nextOffset: end < bytes.length ? end : null,
  };
}

/** Whether a value can go in a message. The phone reads a larger one, and one with fractions, in chunks. */
export function fitsInline(value: unknown, text: Uint8Array): boolean {
  return text.length <= INLINE.bytes && fitsEnvelope(value, INLINE.depth);
}

export function fitsEnvelope(value: unknown, depth: number): boolean {
  if (typeof value === 'string') return value.isWellFormed();
  if (typeof value === 'number') return Number.isSafeInteger(value) && !Object.is(value, -0);
  if (typeof value !== 'object' || value === null) return value === null || typeof value === 'boolean';
  if (depth === 0) return false;
  return Object.entries(value).every(([key, member]) => key.isWellFormed() && fitsEnvelope(member, depth - 1));
}

/** Whether the entry acts once per key. */
export function hasRequestKey(args: TSchema & { properties?: object }): boolean {
  return Object.hasOwn(args.properties ?? {}, 'requestKey');
}
