import Type from 'typebox';
import { AppSettings } from '../interface/app-settings.ts';
import { mutate, read, subscribe } from '../sdk/contract.ts';
import { closed } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

export const settingsContracts = {
  'settings.get': read(closed({}), describedObject<AppSettings>()),
  'settings.update': mutate(closed({ settings: AppSettings }), closed({})),
  'data.deleteAll': mutate(closed({}), closed({})),
  /** Whether changes wait to be stored until the disk has space. */
  'data.diskFull': subscribe(closed({}), closed({ isFull: Type.Boolean(), lost: Type.Integer() }), 'latest'),
};
