import { createHash } from 'node:crypto';
import { canonical } from '../../../shared/canonical.ts';

/** Equal for equal JSON values, whatever the order of their members. */
export function recordDigest(value: unknown): string {
  return createHash('sha256').update(canonical(value)).digest('hex');
}
