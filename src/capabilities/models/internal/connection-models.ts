import type { Models, CredentialStore as ProviderCredentials } from '@earendil-works/pi-ai';
import { requireAiConnectionId } from './connection-id.ts';
import type { CredentialStore } from './credential-store.ts';
import type { ModelsFactory } from './provider-library.ts';

/**
 * The models registry of each AI connection. None is shared, since two runs on two accounts of one provider may go on
 * at once.
 */
export class ConnectionModels {
  readonly #factory: ModelsFactory;
  readonly #store: CredentialStore;
  readonly #registries = new Map<string, { models: Models; ended: AbortController }>();

  constructor(factory: ModelsFactory, store: CredentialStore) {
    this.#factory = factory;
    this.#store = store;
  }

  of(connectionId: string): Models {
    return this.#registry(connectionId).models;
  }

  /** Aborts when the connection is forgotten. */
  signal(connectionId: string): AbortSignal {
    return this.#registry(connectionId).ended.signal;
  }

  /** Ends a refresh under way, too. */
  forget(connectionId: string): void {
    this.#registries.get(connectionId)?.ended.abort(notConnected());
    this.#registries.delete(connectionId);
  }

  clear(): void {
    for (const connectionId of this.#registries.keys()) this.forget(connectionId);
  }

  #registry(connectionId: string): { models: Models; ended: AbortController } {
    let registry = this.#registries.get(connectionId);
    if (!registry) {
      const { provider } = requireAiConnectionId(connectionId);
      const models = this.#factory(provider, connectionCredentials(this.#store, connectionId));
      registry = { models, ended: new AbortController() };
      this.#registries.set(connectionId, registry);
    }
    return registry;
  }
}

export function notConnected(): Error {
  return new Error('This AI account is not connected. Choose another model.');
}

/** The provider library names credentials by provider; here each connection shows it only its own. */
export function connectionCredentials(store: CredentialStore, connectionId: string): ProviderCredentials {
  const { provider } = requireAiConnectionId(connectionId);
  const refuseOthers = (providerId: string) => {
    if (providerId !== provider) throw new Error(`This connection holds only ${provider}`);
  };
  return {
    async read(providerId) {
      refuseOthers(providerId);
      return store.read(connectionId);
    },
    async list() {
      return (await store.list([connectionId])).map(({ type }) => ({ providerId: provider, type }));
    },
    async modify(providerId, change) {
      refuseOthers(providerId);
      return store.modify(connectionId, change);
    },
    async delete(providerId) {
      refuseOthers(providerId);
      return store.delete(connectionId);
    },
  };
}
