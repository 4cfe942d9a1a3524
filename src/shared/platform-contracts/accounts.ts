/*
 * Declares the user's accounts at providers: schemas that can check values at run time, static
 * types derived from them, and the entries that list, watch, connect and disconnect accounts. A
 * sign-in starts from a provider id and yields a session id, which a cancel must name. The status
 * entry takes no id and answers with one sign-in or null.
 */
import Type, { type Static } from 'typebox';
import { mutate, read, subscribe } from '../sdk/contract.ts';
import { closed, integer, LowerUuid, oneOf, orNull, Slug, text } from '../sdk/schemas.ts';

/**
 * One line of 1 to 160 characters: the pattern refuses NUL, carriage return and line feed, so
 * "Two\nlines" fails.
 */
export const Label = text(1, 160, '^[^\\x00\\r\\n]+$');

export const AccountSummary = closed({
  id: LowerUuid,
  providerId: Slug,
  label: Label,
  state: oneOf('connected', 'reconnect', 'unavailable'),
  scopes: Type.Array(text(0, 256), { maxItems: 100 }),
  createdAt: integer(0),
  updatedAt: integer(0),
});
export type AccountSummary = Static<typeof AccountSummary>;

const AccountProvider = closed({
  id: Slug,
  name: Label,
  connectorIds: Type.Array(Slug, { minItems: 1, maxItems: 32 }),
  canSignIn: Type.Boolean(),
});
export type AccountProvider = Static<typeof AccountProvider>;

/** The one sign-in in the browser that runs, or the last one. */
export const AccountSignIn = closed({
  sessionId: LowerUuid,
  providerId: Slug,
  state: oneOf('waiting', 'connected', 'failed', 'canceled'),
  accountId: orNull(LowerUuid),
  message: orNull(text(0, 160)),
});
export type AccountSignIn = Static<typeof AccountSignIn>;

/**
 * Plain fields and not yet a schema, so that the list can close them as they are and the watched
 * state can add its own fields first.
 */
const accountList = { accounts: Type.Array(AccountSummary, { maxItems: 100 }), storageAvailable: Type.Boolean() };

export const AccountsState = closed({
  ...accountList,
  providers: Type.Array(AccountProvider, { maxItems: 32 }),
  signIn: orNull(AccountSignIn),
  error: orNull(text(0, 160)),
});
export type AccountsState = Static<typeof AccountsState>;

export const accountsContracts = {
  'accounts.list': read(closed({}), closed(accountList)),
  'accounts.state': subscribe(closed({}), AccountsState),
  'accounts.disconnect': mutate(closed({ id: LowerUuid }), closed({})),
  'accounts.signInStart': mutate(closed({ providerId: Slug }), closed({ sessionId: LowerUuid })),
  'accounts.signInStatus': read(closed({}), closed({ signIn: orNull(AccountSignIn) })),
  'accounts.signInCancel': mutate(closed({ sessionId: LowerUuid }), closed({})),
};
