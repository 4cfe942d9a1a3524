import { randomBytes } from 'node:crypto';
import { Entry } from '@napi-rs/keyring';

// Only the desktop's own keyring: the library's other choice on Linux, the kernel's, forgets the key at a restart,
// and everything sealed with it would be lost.
const entry = new Entry(process.argv[2]!, 'encryption key', { linux: { store: 'secret-service' } });
process.send?.('connected');

// A locked keyring throws; null means that there is no key yet.
if (!entry.getSecret()) entry.setSecret(randomBytes(32));
const key = entry.getSecret(); // read back, since another start may have stored its own in between
if (key) process.send?.(Uint8Array.from(key));
