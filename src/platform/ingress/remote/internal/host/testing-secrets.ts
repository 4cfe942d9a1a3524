import type { VaultStorage } from './protection.ts';

/** Stands for the secret store of the operating system. Only the same one opens what it sealed. */
export class PlayedSecretStore implements VaultStorage {
  backendName = 'secret-service';
  readonly #mask: number;

  constructor(mask = 0x5a) {
    this.#mask = mask;
  }

  isAvailable(): boolean {
    return true;
  }

  backend(): string {
    return this.backendName;
  }

  encrypt(text: string): Buffer {
    return this.#masked(Buffer.from(text));
  }

  decrypt(bytes: Uint8Array): string {
    return this.#masked(bytes).toString();
  }

  #masked(bytes: Uint8Array): Buffer {
    return Buffer.from(bytes.map((byte) => byte ^ this.#mask));
  }
}
