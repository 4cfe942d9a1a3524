import Type, { type Static } from 'typebox';
import { closed, IdText, integer, oneOf, text } from '../sdk/schemas.ts';

export const FindRequest = closed({
  tabId: IdText,
  /** Without a text, nothing is marked. */
  text: text(0, 1_000),
  /** `leave` ends it: the match is selected, and the page has the keyboard. */
  move: oneOf('stay', 'next', 'previous', 'leave'),
});
export type FindRequest = Static<typeof FindRequest>;

export const FindResult = closed({
  count: integer(0),
  /** The number of the match that is shown, from 1 on. */
  at: integer(0),
  /** There are more than could be counted. */
  isCut: Type.Boolean(),
});
export type FindResult = Static<typeof FindResult>;
