/*
 * Sets the shape of one call that gives the current time as an instant and as local date, time and
 * offset.
 */
import Type from 'typebox';
import { read } from '../contract.ts';
import { closed, text } from '../schemas.ts';

export const clockContracts = {
  'clock.now': read(
    closed({ timeZone: Type.Optional(text(1, 100)) }),
    closed({
      iso: Type.String(),
      epochMs: Type.Integer(),
      timeZone: Type.String(),
      localDate: Type.String(),
      localTime: Type.String(),
      utcOffsetMinutes: Type.Integer(),
    }),
  ),
};
