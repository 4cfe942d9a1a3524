/*
 * Keeps the registered providers by id and ties to each what exists only as long as it does: its
 * origin scope, its connectors in access control and its stored accounts as resources. `register`
 * sets these up one after the other and undoes them if a later step throws. On success their
 * clean-up passes to the registration's `close`, which `remove` calls.
 */
import { matchesSchema } from '../../../shared/sdk/index.ts';
import { Slug } from '../../../shared/sdk/schemas.ts';
import type { AccessService } from '../../access/index.ts';
import type { DatabaseHandle } from '../../context/index.ts';
import { EntryError } from '../../registry/index.ts';
import { type AccountRecord, isLabel } from './account.ts';
import type { OriginScope, ProviderAdapter, ProviderRegistration } from './provider.ts';
import { type AccountResources, registerAccountCatalog } from './resources.ts';

const MAX_PROVIDERS = 32;
const MAX_CONNECTORS = 32;

export interface ProvidersDeps {
  vault: { list(): AccountRecord[] };
  access: AccessService;
  resources: AccountResources;
  http: { scope(origins: readonly string[]): OriginScope };
  transaction: DatabaseHandle['transaction'];
}

/** The providers that are there at the moment. For as long, access control shows their accounts. */
export class Providers {
  readonly #deps: ProvidersDeps;
  readonly #registered = new Map<string, ProviderRegistration>();

  constructor(deps: ProvidersDeps) {
    this.#deps = deps;
  }

  get(id: string): ProviderRegistration | undefined {
    return this.#registered.get(id);
  }

  has(provider: ProviderRegistration): boolean {
    // Compares the object and not just the id, so a registration that was removed stays unknown
    // when a new one takes its id.
    return this.#registered.get(provider.adapter.id) === provider;
  }

  list(): ProviderRegistration[] {
    return [...this.#registered.values()];
  }

  register(adapter: ProviderAdapter): ProviderRegistration {
    const { id } = adapter;
    if (!isAcceptable(adapter) || this.#registered.has(id) || this.#registered.size >= MAX_PROVIDERS) {
      throw new EntryError('invalid_args', 'Invalid account provider');
    }
    // A copy, so that the adapter cannot change its catalog later.
    const provider = { ...adapter, connectors: [...adapter.connectors], refresh: adapter.refresh.bind(adapter) };
    const { vault, access, resources, http, transaction } = this.#deps;
    const accounts = vault.list().filter((it) => it.providerId === id);

    // Undoes its entries in reverse order: the resources go first, then the catalog, then the
    // scope.
    using opened = new DisposableStack();
    const scope = opened.adopt(http.scope(provider.httpOrigins ?? []), (it) => it.close());
    opened.adopt(registerAccountCatalog(access, provider), (it) => it.unregister());
    // Registered before the accounts are restored, so that a failure halfway also releases those
    // already done.
    opened.defer(() => resources.releaseProvider(id));
    transaction(() => {
      for (const account of accounts) resources.restore(account, provider);
    });
    // `move` empties `opened`, so leaving the method disposes of nothing. A second `close` does
    // nothing, because a disposed stack stays disposed.
    const owned = opened.move();
    const registration = { adapter: provider, http: scope, close: () => owned.dispose() };
    this.#registered.set(id, registration);
    return registration;
  }

  /** The accounts stay stored, and so does what the user decided on them. */
  remove(provider: ProviderRegistration): void {
    // Taken out first, so `get` and `has` no longer find it while it closes.
    this.#registered.delete(provider.adapter.id);
    provider.close();
  }
}

function isAcceptable({ id, name, connectors }: ProviderAdapter): boolean {
  if (!matchesSchema(Slug, id) || (name !== undefined && !isLabel(name))) return false;
  if (connectors.length === 0 || connectors.length > MAX_CONNECTORS) return false;
  return connectors.every((it) => matchesSchema(Slug, it.id) && it.multiple && it.add === 'sign-in');
}
