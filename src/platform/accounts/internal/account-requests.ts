import type { AccessService, ConnectorAction } from '../../access/index.ts';
import { EntryError, type Invocation } from '../../registry/index.ts';
import { reconnect } from './access-tokens.ts';
import { requireScopes } from './account.ts';
import type { ProviderRegistration, ProviderRequest, ProviderResponse } from './provider.ts';
import { connectionId } from './resources.ts';
import type { AccountVault } from './vault.ts';

/** One request for a capability call that was admitted on the connection of an account. */
export interface AccountOperation {
  providerId: string;
  /** The action as which the call was admitted. */
  action: string;
  /** What the operation itself needs, never what an app says. */
  scopes: readonly string[];
  request: Omit<ProviderRequest, 'bearerToken'>;
  invocation: Invocation | undefined;
}

export interface AccountRequestsDeps {
  vault: Pick<AccountVault, 'list'>;
  access: Pick<AccessService, 'connections'>;
  providers: { get(id: string): ProviderRegistration | undefined };
  token(providerId: string, accountId: string, isLive: () => boolean, scopes: readonly string[]): Promise<string>;
  /** Has the next caller refresh a token that the provider refuses. */
  expire(providerId: string, accountId: string, token: string): void;
  onChange(listener: () => void): () => void;
}

/** Sends requests in the name of an account. The callers can neither bring a token nor see one. */
export class AccountRequests {
  readonly #deps: AccountRequestsDeps;

  constructor(deps: AccountRequestsDeps) {
    this.#deps = deps;
  }

  /**
   * Gives up when the account or the caller's authority changes on the way. What was sent by then may have taken
   * effect, so nothing is sent twice, except once what the provider has refused for its token.
   */
  async request({ providerId, action, invocation, ...operation }: AccountOperation): Promise<ProviderResponse> {
    const { vault, providers, token, expire, onChange } = this.#deps;
    if (invocation?.resource?.action !== action || invocation.signal.aborted || !invocation.isLive()) {
      throw new EntryError('unauthorized');
    }
    const provider = providers.get(providerId);
    if (!provider) throw changed();
    const { kind, connectorId, accountId } = this.#target(provider, invocation.resource);
    const request = { ...operation.request };
    const scopes = [...operation.scopes];
    if ('bearerToken' in request || (kind === 'read' && (request.method ?? 'GET') !== 'GET')) {
      throw new EntryError('invalid_args', 'Invalid account operation request');
    }

    const isLive = () => invocation.isLive() && !invocation.signal.aborted && providers.get(providerId) === provider;
    const usableAccount = () => {
      if (!isLive()) throw new EntryError('unauthorized');
      const account = vault.list().find((it) => it.id === accountId && it.providerId === providerId);
      if (!account?.connectorIds.includes(connectorId)) throw changed();
      if (account.needsReconnect) throw reconnect();
      requireScopes(account.credentials, scopes);
      return account;
    };
    const send = async () => {
      usableAccount(); // a missing consent starts no refresh
      const bearerToken = await token(providerId, accountId, isLive, scopes);
      const { revision } = usableAccount();
      const check = () => {
        const account = usableAccount();
        if (account.revision !== revision || account.credentials.accessToken !== bearerToken) throw changed();
      };

      check();
      const change = new AbortController();
      const stopListening = onChange(() => {
        try {
          check();
        } catch {
          change.abort();
        }
      });
      try {
        const signal = AbortSignal.any([invocation.signal, change.signal]);
        const response = await provider.http.port.request({ ...request, bearerToken }, signal);
        check();
        if (change.signal.aborted) throw changed();
        return { response, bearerToken };
      } finally {
        stopListening();
      }
    };

    const { response, bearerToken } = await send();
    if (response.status !== 401) return response;
    expire(providerId, accountId, bearerToken);
    return (await send()).response;
  }

  /** The account behind the admitted connection, whichever the connector's default is by now. */
  #target({ adapter }: ProviderRegistration, resource: NonNullable<Invocation['resource']>): Target {
    for (const connector of adapter.connectors) {
      const action = connector.actions.find(({ id }) => id === resource.action);
      if (!action) continue;
      const connection = this.#deps.access.connections(connector.id).find(({ id }) => id === resource.connectionId);
      if (connection?.owner !== 'user' || connection.id !== connectionId(connector.id, connection.ref)) break;
      return { kind: action.kind, connectorId: connector.id, accountId: connection.ref };
    }
    throw new EntryError('unauthorized');
  }
}

interface Target {
  kind: ConnectorAction['kind'];
  connectorId: string;
  accountId: string;
}

function changed(): EntryError {
  return new EntryError('unavailable', 'Account changed during the operation');
}
