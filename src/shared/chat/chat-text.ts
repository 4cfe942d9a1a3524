import Type from 'typebox';
import { text } from '../sdk/schemas.ts';

/** A text of `min` to `max` UTF-16 code units: what the chat keeps is cut by code units, not by what a reader counts. */
export function chatText(min: number, max: number) {
  return Type.Refine(text(Math.min(min, 1), max), ({ length }) => length >= min && length <= max);
}
