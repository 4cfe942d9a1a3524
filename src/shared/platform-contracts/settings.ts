/*
 * Pairs the entries for settings, deleting all data and disk state with the schemas of their
 * arguments and results. An update is checked against AppSettings, while the settings read back
 * pass as any JSON object.
 */
import Type from 'typebox';
import { AppSettings } from '../interface/app-settings.ts';
import { mutate, read, subscribe } from '../sdk/contract.ts';
import { closed } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

export const settingsContracts = {
  'settings.get': read(closed({}), describedObject<AppSettings>()),
  'settings.update': mutate(closed({ settings: AppSettings }), closed({})),
  'data.deleteAll': mutate(closed({}), closed({})),
  /** Whether the disk is full, and how many changes were lost. */
  'data.diskFull': subscribe(closed({}), closed({ isFull: Type.Boolean(), lost: Type.Integer() }), 'latest'),
};
