import type { PhoneEntryTypes } from '../../src/platform/ingress/remote/index.ts';
import type { Phone } from './phone.ts';

/** Calls back with each value of a stream. Gives the id of the subscription. */
export async function watch<Name extends keyof PhoneEntryTypes>(
  phone: Pick<Phone, 'subscribe'>,
  name: Name,
  args: PhoneEntryTypes[Name]['args'] & Record<string, unknown>,
  onValue: (value: PhoneEntryTypes[Name]['result']) => void,
): Promise<string> {
  return phone.subscribe(name, args, (message) => {
    if ('data' in message) onValue(message.data as PhoneEntryTypes[Name]['result']);
  });
}
