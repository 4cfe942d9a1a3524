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
  readonly #registries = new Map<string, Models>();

  constructor(factory: ModelsFactory, store: CredentialStore) {
    this.#factory = factory;
    this.#store = store;
  }

  of(connectionId: string): Models {
    let models = this.#registries.get(connectionId);
    if (!models) {
      const { provider } = requireAiConnectionId(connectionId);
      models = this.#factory(provider, connectionCredentials(this.#store, connectionId));
      this.#registries.set(connectionId, models);
    }
    return models;
  }

  forget(connectionId: string): void {
    this.#registries.delete(connectionId);
  }

  clear(): void {
    this.#registries.clear();
  }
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
