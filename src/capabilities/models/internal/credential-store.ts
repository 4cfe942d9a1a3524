import { chmodSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Credential } from '@earendil-works/pi-ai';
import Type from 'typebox';
import { isSecretStoreUsable, type SecretStore } from '../../../platform/secrets/index.ts';
import { matchesSchema } from '../../../shared/sdk/index.ts';
import { credentialFileName, requireAiConnectionId } from './connection-id.ts';
import { providerName } from './providers.ts';

/** Keeps one credential for each AI connection. */
export interface CredentialStore {
  read(connectionId: string): Promise<Credential | undefined>;
  /** Those that can be read, in the order of the ids. */
  list(connectionIds: readonly string[]): Promise<{ connectionId: string; type: Credential['type'] }[]>;
  /** Resolves with what is stored then. A change to nothing leaves all as it is. */
  modify(connectionId: string, change: CredentialChange): Promise<Credential | undefined>;
  delete(connectionId: string): Promise<void>;
  clearAll(): void;
  deleteUnlisted(keep: readonly string[]): void;
}

export type CredentialChange = (current: Credential | undefined) => Promise<Credential | undefined>;

const EXTENSION = '.bin';
const RETRY_MS = 1_000;

/** What the provider library adds is kept as it is. */
const StoredCredential = Type.Union([
  Type.Object({
    type: Type.Literal('oauth'),
    access: Type.String({ minLength: 1 }),
    refresh: Type.String(), // some sign-ins have nothing to refresh
    expires: Type.Number(),
  }),
  Type.Object({ type: Type.Literal('api_key'), key: Type.String({ minLength: 1 }) }),
]);

export function createEncryptedCredentialStore(userData: string, secrets: SecretStore): EncryptedCredentialStore {
  return new EncryptedCredentialStore(join(userData, 'pi-credentials'), secrets);
}

/**
 * One sealed file for each connection. The writes and deletes of one connection run in the order in which they were
 * asked for, so that a delete also removes what a sign-in or a refresh still under way will write.
 */
export class EncryptedCredentialStore implements CredentialStore {
  readonly #folder: string;
  readonly #secrets: SecretStore;
  /** Settles with the last write or delete of a connection. */
  readonly #lastTasks = new Map<string, Promise<void>>();
  /** Refreshed sign-ins that the disk did not take yet. The provider no longer accepts those in the files. */
  readonly #unwritten = new Map<string, Credential>();

  constructor(folder: string, secrets: SecretStore) {
    this.#folder = folder;
    this.#secrets = secrets;
  }

  async read(connectionId: string): Promise<Credential | undefined> {
    const { provider } = requireAiConnectionId(connectionId);
    try {
      return this.#stored(connectionId);
    } catch {
      // The failure itself may quote the text that it could not parse.
      const name = providerName(provider);
      throw new Error(`Stored ${name} credentials could not be read. Reconnect ${name} in Access.`);
    }
  }

  async list(connectionIds: readonly string[]): Promise<{ connectionId: string; type: Credential['type'] }[]> {
    connectionIds.forEach(requireAiConnectionId);
    return connectionIds.flatMap((connectionId) => {
      const credential = this.#readable(connectionId);
      return credential ? [{ connectionId, type: credential.type }] : [];
    });
  }

  async modify(connectionId: string, change: CredentialChange): Promise<Credential | undefined> {
    requireAiConnectionId(connectionId);
    return this.#enqueue(connectionId, async () => {
      const current = this.#readable(connectionId); // a damaged one is there to be replaced
      const next = await change(current);
      if (!next) return current;
      if (!matchesSchema(StoredCredential, next)) throw new Error('Refusing to store malformed credentials');
      if (!isSecretStoreUsable(this.#secrets)) {
        throw new Error('Secure storage is unavailable; credentials were not stored');
      }
      try {
        await this.#writeFile(connectionId, next);
      } catch (error) {
        if (current?.type !== 'oauth' || next.type !== 'oauth') throw error;
        if (!this.#unwritten.has(connectionId)) this.#writeLater(connectionId);
        this.#unwritten.set(connectionId, next);
      }
      return next;
    });
  }

  async delete(connectionId: string): Promise<void> {
    requireAiConnectionId(connectionId);
    return this.#enqueue(connectionId, async () => {
      this.#unwritten.delete(connectionId);
      rmSync(this.#path(connectionId), { force: true });
    });
  }

  clearAll(): void {
    for (const connectionId of this.#lastTasks.keys()) this.delete(connectionId).catch(() => {});
    this.#unwritten.clear();
    this.deleteUnlisted([]);
  }

  deleteUnlisted(keep: readonly string[]): void {
    const kept = new Set(keep.map(credentialFileName));
    for (const file of this.#files()) {
      if (!kept.has(file)) rmSync(join(this.#folder, file), { force: true });
    }
  }

  #path(connectionId: string): string {
    return join(this.#folder, credentialFileName(connectionId));
  }

  #files(): string[] {
    try {
      return readdirSync(this.#folder).filter((file) => file.endsWith(EXTENSION));
    } catch (error) {
      if (isMissing(error)) return [];
      throw error;
    }
  }

  #readable(connectionId: string): Credential | undefined {
    try {
      return this.#stored(connectionId);
    } catch {
      return undefined;
    }
  }

  #stored(connectionId: string): Credential | undefined {
    const unwritten = this.#unwritten.get(connectionId);
    if (unwritten) return unwritten;
    let sealed: Buffer;
    try {
      sealed = readFileSync(this.#path(connectionId));
    } catch (error) {
      if (isMissing(error)) return undefined;
      throw error;
    }
    const credential: unknown = JSON.parse(this.#secrets.decrypt(sealed));
    if (!matchesSchema(StoredCredential, credential)) throw new Error('not a credential');
    return credential;
  }

  /**
   * Only the slow part runs beside the program: reads and the renaming are each one step, so that no read meets half a
   * write, nor keeps the file from being replaced.
   */
  async #writeFile(connectionId: string, credential: Credential): Promise<void> {
    const path = this.#path(connectionId);
    const unfinished = `${path}.tmp`;
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    try {
      await writeFile(unfinished, this.#secrets.encrypt(JSON.stringify(credential)), { mode: 0o600, flush: true });
      chmodSync(unfinished, 0o600); // a start that was killed may have left the file with another mode
      renameSync(unfinished, path);
      this.#unwritten.delete(connectionId);
    } catch (error) {
      await rm(unfinished, { force: true });
      throw error;
    }
  }

  #writeLater(connectionId: string): void {
    const write = async () => {
      const credential = this.#unwritten.get(connectionId);
      if (credential) await this.#writeFile(connectionId, credential);
    };
    const retry = () => this.#enqueue(connectionId, write).catch(() => this.#writeLater(connectionId));
    setTimeout(retry, RETRY_MS).unref();
  }

  /** Starts the task once the earlier ones of the connection have settled, whatever became of them. */
  #enqueue<Result>(connectionId: string, task: () => Promise<Result>): Promise<Result> {
    const result = (this.#lastTasks.get(connectionId) ?? Promise.resolve()).then(task);
    const settled = result.then(
      () => {},
      () => {},
    );
    this.#lastTasks.set(connectionId, settled);
    void settled.then(() => {
      if (this.#lastTasks.get(connectionId) === settled) this.#lastTasks.delete(connectionId);
    });
    return result;
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
