import { untilAborted } from '../../network/index.ts';
import { EntryError } from '../../registry/index.ts';
import { type AccountCredentials, type AccountRecord, requireScopes, validateCredentials } from './account.ts';
import { type ProviderRegistration, providerUnavailable, ReconnectRequired } from './provider.ts';

/** A token that ends sooner is refreshed before it is handed out. */
const MIN_LIFE_MS = 60_000;
const MAX_PENDING = 4;
const CALLER_CHECK_MS = 25;

export interface AccessTokensDeps {
  now(): number;
  refreshLimitMs: number;
  assertOpen(): void;
  /** Refuses while the provider is away. */
  provider(id: string): ProviderRegistration;
  isRegistered(provider: ProviderRegistration): boolean;
  account(providerId: string, id: string): AccountRecord;
  /** Refuses when the account has changed since it was read. */
  replace(read: AccountRecord, changes: Partial<AccountRecord>): void;
}

interface PendingRefresh {
  accountId: string;
  providerId: string;
  revision: string;
  controller: AbortController;
  done: Promise<void>;
}

/** Hands out the access tokens and refreshes them before they end. Callers of one account share a refresh. */
export class AccessTokens {
  readonly #deps: AccessTokensDeps;
  readonly #pending = new Map<string, PendingRefresh>();

  constructor(deps: AccessTokensDeps) {
    this.#deps = deps;
  }

  async get(
    providerId: string,
    accountId: string,
    isLive: () => boolean,
    requirements: readonly string[],
  ): Promise<string> {
    const checkCaller = () => {
      this.#deps.assertOpen();
      if (!isLive()) throw new EntryError('unauthorized');
    };
    checkCaller();
    const provider = this.#deps.provider(providerId);
    const account = this.#connected(providerId, accountId);
    const scopes = requireScopes(account.credentials, requirements);
    if (!this.#isDue(account.credentials)) return account.credentials.accessToken;

    await whileAllowed(this.#refreshOf(account, provider).done, checkCaller);
    checkCaller(); // everything may have changed meanwhile
    if (!this.#deps.isRegistered(provider)) throw providerUnavailable();
    const { credentials } = this.#connected(providerId, accountId);
    requireScopes(credentials, scopes);
    return credentials.accessToken;
  }

  /** Has the next caller refresh a token that the provider refuses before its time. */
  expire(providerId: string, accountId: string, token: string): void {
    const account = this.#deps.account(providerId, accountId);
    if (account.credentials.accessToken !== token) return; // another caller has had it refreshed
    this.#deps.replace(account, { credentials: { ...account.credentials, expiresAt: 0 } });
  }

  /** Ends the refreshes under way that match. What they still bring is not stored. */
  abort(matches: (refresh: Pick<PendingRefresh, 'accountId' | 'providerId'>) => boolean = () => true): void {
    for (const refresh of this.#pending.values()) if (matches(refresh)) refresh.controller.abort();
  }

  #connected(providerId: string, accountId: string): AccountRecord {
    const account = this.#deps.account(providerId, accountId);
    if (account.needsReconnect) throw reconnect();
    return account;
  }

  #isDue({ expiresAt }: AccountCredentials): boolean {
    return expiresAt !== null && expiresAt <= this.#deps.now() + MIN_LIFE_MS;
  }

  #refreshOf(account: AccountRecord, provider: ProviderRegistration): PendingRefresh {
    if (account.credentials.refreshToken === undefined) {
      this.#deps.replace(account, { needsReconnect: true });
      throw reconnect();
    }
    const pending = this.#pending.get(account.id);
    if (pending?.revision === account.revision) return pending;
    if (this.#pending.size >= MAX_PENDING) throw new EntryError('unavailable', 'Account refresh is busy');

    const controller = new AbortController();
    const refresh: PendingRefresh = {
      accountId: account.id,
      providerId: account.providerId,
      revision: account.revision,
      controller,
      done: this.#refresh(account, provider, controller).finally(() => {
        if (this.#pending.get(account.id) === refresh) this.#pending.delete(account.id);
      }),
    };
    this.#pending.set(account.id, refresh);
    return refresh;
  }

  async #refresh(account: AccountRecord, provider: ProviderRegistration, controller: AbortController): Promise<void> {
    const { replace, isRegistered, refreshLimitMs } = this.#deps;
    const { signal } = controller;
    const { adapter, http } = provider;
    const isWanted = () => !signal.aborted && isRegistered(provider);
    const limit = setTimeout(() => controller.abort(), refreshLimitMs);
    try {
      const fresh = await untilAborted(signal, () => adapter.refresh(account.credentials, signal, http.port));
      validateCredentials(fresh);
      if (!isWanted() || this.#isDue(fresh)) throw new Error('the refreshed token is of no use');
      replace(account, { credentials: withRefreshToken(fresh, account.credentials) });
    } catch (error) {
      if (!(error instanceof ReconnectRequired && isWanted())) {
        throw new EntryError('unavailable', 'Account refresh failed');
      }
      replace(account, { needsReconnect: true });
      throw reconnect();
    } finally {
      clearTimeout(limit);
    }
  }
}

/** Many providers send the refresh token only the first time. */
export function withRefreshToken(fresh: AccountCredentials, previous?: AccountCredentials): AccountCredentials {
  const refreshToken = fresh.refreshToken ?? previous?.refreshToken;
  return { ...fresh, ...(refreshToken !== undefined && { refreshToken }) };
}

/** Waits for work that others may need too, until the check refuses this caller. */
function whileAllowed(work: Promise<void>, check: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    const timer = setInterval(() => {
      try {
        check();
      } catch (error) {
        clearInterval(timer);
        reject(error);
      }
    }, CALLER_CHECK_MS);
    void work.then(resolve, reject).finally(() => clearInterval(timer));
  });
}

export function reconnect(): EntryError {
  return new EntryError('unavailable', 'Reconnect this account');
}
