import { createHash, randomBytes, randomInt, scryptSync, timingSafeEqual } from 'node:crypto';

const ID_LENGTH = 32;

export function newId(): string {
  return randomBytes(ID_LENGTH / 2).toString('hex');
}

/** The id finds the row that holds the token's hash. Letters, digits and a hyphen, so that it can stand in a link. */
export function newToken(id: string): string {
  return `${id}-${randomBytes(32).toString('hex')}`;
}

export function idOf(token: string): string {
  return token.slice(0, ID_LENGTH);
}

export function newCode(): string {
  return String(randomInt(1_000_000)).padStart(6, '0');
}

export function hashOf(secret: string): Buffer {
  return createHash('sha256').update(secret).digest();
}

/** A million codes are soon tried, so this hash is slow. */
export function hashOfCode(code: string, id: string): Buffer {
  return scryptSync(code, id, 32);
}

export function isSame(one: Uint8Array, other: Uint8Array): boolean {
  return one.length === other.length && timingSafeEqual(one, other);
}
