import Type, { type Static } from 'typebox';
import { closed, oneOf } from '../sdk/schemas.ts';
import { THEMES } from './ui-commands.ts';

/** The preferences of the settings screen. */
export const AppSettings = closed({ theme: oneOf(...THEMES), keepAwake: Type.Boolean() });
export type AppSettings = Static<typeof AppSettings>;
