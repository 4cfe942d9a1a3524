import Type, { type Static } from 'typebox';
import { Label } from '../../../shared/platform-contracts/accounts.ts';
import { matchesSchema } from '../../../shared/sdk/index.ts';
import { closed, integer, LowerUuid, orNull, Slug, text } from '../../../shared/sdk/schemas.ts';
import { EntryError } from '../../registry/index.ts';

const ONE_LINE = '^[^\\x00\\r\\n]+$';

const Time = integer(0);
const Token = text(1, 16_384, ONE_LINE);

/** As OAuth writes scopes: printable ASCII without space, double quote and backslash. */
const Scopes = Type.Array(text(1, 256, '^[\\x21\\x23-\\x5b\\x5d-\\x7e]+$'), { maxItems: 100, uniqueItems: true });

export const AccountCredentials = closed({
  accessToken: Token,
  refreshToken: Type.Optional(Token),
  /** Null for a token that never needs refreshing. */
  expiresAt: orNull(Time),
  scopes: Scopes,
});
export type AccountCredentials = Static<typeof AccountCredentials>;

const MAX_SUBJECT_LENGTH = 512;
const Subject = text(1, MAX_SUBJECT_LENGTH, ONE_LINE);

export const AccountRecord = closed({
  id: LowerUuid,
  /** New at every write, so that a late answer cannot replace what came meanwhile. */
  revision: LowerUuid,
  providerId: Slug,
  /** The provider's own stable id of the person. */
  subject: Subject,
  label: Label,
  /** The connectors whose connections in access control belong to this account. */
  connectorIds: Type.Array(Slug, { minItems: 1, maxItems: 32, uniqueItems: true }),
  createdAt: Time,
  updatedAt: Time,
  needsReconnect: Type.Boolean(),
  credentials: AccountCredentials,
});
export type AccountRecord = Static<typeof AccountRecord>;

export function isLabel(value: string): boolean {
  return matchesSchema(Label, value) && value.trim() !== '';
}

export function isSubject(value: string): boolean {
  return matchesSchema(Subject, value) && value.length <= MAX_SUBJECT_LENGTH && value.trim() !== '';
}

export function validateCredentials(value: unknown): asserts value is AccountCredentials {
  if (!matchesSchema(AccountCredentials, value)) throw new EntryError('invalid_args', 'Invalid account credentials');
}

/** Returns a copy, which the caller cannot change while the operation goes on. */
export function requireScopes({ scopes }: AccountCredentials, requirements: unknown): string[] {
  if (!matchesSchema(Scopes, requirements)) {
    throw new EntryError('invalid_args', 'Invalid account scope requirements');
  }
  if (!requirements.every((scope) => scopes.includes(scope))) {
    throw new EntryError('denied', 'Reconnect this account with consent for this operation');
  }
  return [...requirements];
}
