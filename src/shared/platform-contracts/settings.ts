import { AppSettings } from '../interface/app-settings.ts';
import { mutate, read } from '../sdk/contract.ts';
import { closed } from '../sdk/schemas.ts';
import { describedObject } from './schemas.ts';

export const settingsContracts = {
  'settings.get': read(closed({}), describedObject<AppSettings>()),
  'settings.update': mutate(closed({ settings: AppSettings }), closed({})),
  'data.deleteAll': mutate(closed({}), closed({})),
};
