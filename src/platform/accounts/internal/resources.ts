import { isDeepStrictEqual } from 'node:util';
import type { AccessConnection, AccessService, UserConnectionHandle } from '../../access/index.ts';
import { EntryError, type RegistrationHandle } from '../../registry/index.ts';
import type { AccountRecord } from './account.ts';
import type { ProviderAdapter } from './provider.ts';

const MAX_NAME_LENGTH = 120;

/** Makes the provider's connectors known to access control, or checks that they are known exactly so. */
export function registerAccountCatalog(
  access: AccessService,
  { catalog, connectors }: ProviderAdapter,
): RegistrationHandle {
  if (catalog !== 'static') return access.register({ connectors });
  const isKnown = connectors.every(
    (connector) =>
      connector.actions.length > 0 &&
      connector.actions.every(({ id }) => isDeepStrictEqual(access.action(id)?.connector, connector)),
  );
  if (!isKnown) throw new EntryError('invalid_args', 'Account provider does not match the static connector catalog');
  return { unregister() {} }; // the fixed connectors outlive the provider
}

interface HeldConnections {
  providerId: string;
  /** By connector. */
  handles: Map<string, UserConnectionHandle>;
}

/**
 * The accounts as access control sees them: one connection for each connector. While a provider is away, the rows and
 * the levels on them stay stored, but hidden.
 */
export class AccountResources {
  readonly #access: AccessService;
  readonly #held = new Map<string, HeldConnections>();

  constructor(access: AccessService) {
    this.#access = access;
  }

  /** Registers what is missing, all of it or nothing. */
  restore(account: AccountRecord, adapter: ProviderAdapter): void {
    const { handles } = this.#held.get(account.id) ?? { handles: new Map<string, UserConnectionHandle>() };
    const added = new Map<string, UserConnectionHandle>();
    try {
      for (const { id } of adapter.connectors) {
        if (!account.connectorIds.includes(id) || handles.has(id)) continue;
        added.set(id, this.#access.registerUserConnection(this.#connectionOf(account, id)));
      }
    } catch (error) {
      for (const handle of added.values()) handle.unregister({ retain: true });
      throw error;
    }
    this.#held.set(account.id, { providerId: adapter.id, handles: new Map([...handles, ...added]) });
  }

  /** Without `retain` the rows and what the user decided on them are deleted. */
  release(accountId: string, retain = true): void {
    for (const handle of this.#held.get(accountId)?.handles.values() ?? []) handle.unregister({ retain });
    this.#held.delete(accountId);
  }

  /** Deletes the account's connections, also those whose provider is away. */
  remove({ id, connectorIds }: AccountRecord): void {
    this.release(id, false);
    for (const connectorId of connectorIds) this.#access.deleteConnection(connectionId(connectorId, id));
  }

  releaseProvider(providerId: string): void {
    for (const [accountId, held] of this.#held) if (held.providerId === providerId) this.release(accountId);
  }

  /** Deletes the connections of every account that is not among these. */
  reconcile(accounts: readonly AccountRecord[]): void {
    const stored = new Set(accounts.map(({ id }) => id));
    for (const accountId of this.#held.keys()) if (!stored.has(accountId)) this.release(accountId, false);
  }

  #connectionOf({ id: accountId, label }: AccountRecord, connectorId: string): AccessConnection {
    const id = connectionId(connectorId, accountId);
    const visible = this.#access.connections(connectorId);
    return {
      id,
      connectorId,
      name: `${label.slice(0, MAX_NAME_LENGTH)} · ${accountId}`,
      owner: 'user',
      ref: accountId,
      isDefault: visible.find((it) => it.id === id)?.isDefault ?? visible.length === 0,
      account: label,
      authKind: 'oauth',
    };
  }
}

export function connectionId(connectorId: string, accountId: string): string {
  return `${connectorId}:${accountId}`;
}
