import { fork } from 'node:child_process';
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SecretStore } from '../../types.ts';

const VERSION = 1;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Without the key the program cannot open its files, so a busy machine gets time to start the keyring. It may be locked,
 * and then the system asks the user for its password.
 */
const LIMITS_MS = { connect: 20_000, unlock: 120_000 };

const BACKENDS: Partial<Record<NodeJS.Platform, string>> = {
  linux: 'secret-service',
  darwin: 'keychain',
  win32: 'dpapi',
};

/**
 * The system's keyring holds one random key; texts are sealed with it here, as
 * version, nonce, tag and AES-256-GCM ciphertext. Not available until `open` has found the key.
 */
export class KeyringSecrets implements SecretStore {
  #key: Buffer | null = null;
  #isLocked = false;

  /**
   * Never rejects: without a keyring that answers, the store stays unavailable for this run. `mayMakeKey` is false
   * while anything sealed exists, since no new key could open it.
   */
  async open(service: string, mayMakeKey: boolean, limits = LIMITS_MS): Promise<void> {
    const { key, isConnected } = await readKey([service, String(mayMakeKey)], limits);
    this.#key = key;
    this.#isLocked = isConnected && !key;
  }

  isAvailable(): boolean {
    return this.#key !== null;
  }

  isLocked(): boolean {
    return this.#isLocked;
  }

  backend(): string {
    return (this.#key && BACKENDS[process.platform]) ?? 'none';
  }

  encrypt(text: string): Buffer {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', this.#mustHaveKey(), nonce);
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([Buffer.of(VERSION), nonce, cipher.getAuthTag(), sealed]);
  }

  decrypt(sealed: Buffer): string {
    const key = this.#mustHaveKey();
    const start = 1 + NONCE_BYTES + TAG_BYTES;
    if (sealed[0] !== VERSION || sealed.length < start) throw new Error('not sealed by this version of the store');
    const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(1, 1 + NONCE_BYTES));
    decipher.setAuthTag(sealed.subarray(1 + NONCE_BYTES, start));
    return Buffer.concat([decipher.update(sealed.subarray(start)), decipher.final()]).toString('utf8');
  }

  #mustHaveKey(): Buffer {
    if (!this.#key) throw new Error('the secret store is not available');
    return this.#key;
  }
}

/** In a process of its own: a keyring service that hangs blocks its caller, and a process can be ended. */
function readKey(args: string[], limits: typeof LIMITS_MS): Promise<{ key: Buffer | null; isConnected: boolean }> {
  const child = fork(`${import.meta.dirname}/secrets-process.ts`, args, {
    execArgv: [],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  return new Promise((resolve) => {
    let isConnected = false;
    let limit = setTimeout(end, limits.connect, null);
    child.on('message', (message: 'connected' | Uint8Array) => {
      if (message instanceof Uint8Array) return end(Buffer.from(message));
      isConnected = true;
      clearTimeout(limit);
      limit = setTimeout(end, limits.unlock, null);
    });
    child.on('error', () => end(null));
    child.on('exit', () => end(null));

    function end(key: Buffer | null): void {
      clearTimeout(limit);
      child.kill('SIGKILL');
      resolve({ key: key?.length === 32 ? key : null, isConnected });
    }
  });
}
