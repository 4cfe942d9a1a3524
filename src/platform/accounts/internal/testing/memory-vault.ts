/*
 * Builds an account vault on in-memory settings, sealed with AES-256-GCM under a random key that
 * lives as long as the sealer.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { memorySettings } from '../../../db/index.ts';
import { type AccountSealer, AccountVault } from '../vault.ts';

const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** A vault that needs no keyring and leaves nothing behind. */
export function createMemoryVault(): AccountVault {
  return new AccountVault(memorySettings(), createMemorySealer());
}

export function createMemorySealer(): AccountSealer {
  // Each sealer has its own key, so one cannot open what another has sealed.
  const key = randomBytes(32);
  return {
    available: () => true,
    seal(text) {
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv('aes-256-gcm', key, nonce);
      const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      // Bytes 0 to 11 are the nonce, 12 to 27 the tag, the rest the ciphertext; open cuts at the
      // same places.
      return Buffer.concat([nonce, cipher.getAuthTag(), sealed]);
    },
    open(bytes) {
      const start = NONCE_BYTES + TAG_BYTES;
      const cipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, NONCE_BYTES));
      cipher.setAuthTag(bytes.subarray(NONCE_BYTES, start));
      // final throws if the tag does not match, so altered bytes yield no text.
      return Buffer.concat([cipher.update(bytes.subarray(start)), cipher.final()]).toString('utf8');
    },
  };
}
