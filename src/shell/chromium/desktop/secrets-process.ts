import { Entry } from '@napi-rs/keyring';
import { findKey } from './keyring-key.ts';

const [service, mayMakeKey] = process.argv.slice(2) as [string, string];
// Only the desktop's own keyring: the library's other choice on Linux, the kernel's, forgets the key at a restart,
// and everything sealed with it would be lost.
const open = (name: string) => new Entry(service, name, { linux: { store: 'secret-service' } });
const entry = open('encryption key');
process.send?.('connected');

const key = findKey(entry, open('unlocking'), mayMakeKey === 'true');
if (key) process.send?.(Uint8Array.from(key));
