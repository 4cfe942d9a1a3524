/*
 * Keeps the records of accounts at outside providers and keeps access control's view of their
 * connections in step with them. The vault holds the accounts; this class has no list of its own
 * and asks the vault for each operation. Finished sign-ins and `connect()` end in `#store`, and
 * changes from token handling come back through `#replace`. Both write inside a transaction, give
 * the record a new revision and then tell the listeners. The helpers for tokens, requests and
 * sign-ins receive callbacks into this class, so lookups and writes stay here.
 */
import { randomUUID } from 'node:crypto';
import { guarded } from '../../../shared/guarded.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { AccountSummary, AccountsState } from '../../../shared/platform-contracts/accounts.ts';
import type { AccessService } from '../../access/index.ts';
import type { DatabaseHandle } from '../../context/index.ts';
import { EntryError } from '../../registry/index.ts';
import { AccessTokens, withRefreshToken } from './access-tokens.ts';
import { type AccountCredentials, type AccountRecord, isLabel, isSubject, validateCredentials } from './account.ts';
import { type AccountOperation, AccountRequests } from './account-requests.ts';
import { AccountSignIns } from './account-sign-ins.ts';
import { OAuthCodeBroker } from './oauth-code-broker.ts';
import {
  type AuthorizationBroker,
  type ProviderAdapter,
  type ProviderHttp,
  type ProviderRegistration,
  type ProviderResponse,
  providerUnavailable,
} from './provider.ts';
import { ProviderHttpTransport } from './provider-http-transport.ts';
import { Providers } from './providers.ts';
import { AccountResources } from './resources.ts';
import { type AccountVault, MAX_ACCOUNTS } from './vault.ts';

const REFRESH_LIMIT_MS = 15_000;

export interface AccountsOptions {
  now?(): number;
  refreshLimitMs?: number;
  http?: ProviderHttpTransport;
  /**
   * When this is given, `openExternal` goes unused, because the default broker that would take it
   * is not built.
   */
  broker?: AuthorizationBroker;
  /** Opens the page of a sign-in in the user's browser. */
  openExternal?(url: string): Promise<void>;
}

/**
 * The user's accounts at outside providers. Tokens never leave the main process, and no listing, log line or error
 * holds one.
 */
export class Accounts {
  readonly #vault: AccountVault;
  readonly #transaction: DatabaseHandle['transaction'];
  readonly #now: () => number;
  readonly #http: ProviderHttpTransport;
  readonly #resources: AccountResources;
  readonly #providers: Providers;
  readonly #tokens: AccessTokens;
  readonly #requests: AccountRequests;
  readonly #signIns: AccountSignIns;
  readonly #listeners = new Listeners();
  readonly #forgetAccess: () => void;
  #isClosed = false;

  constructor(
    vault: AccountVault,
    access: AccessService,
    transaction: DatabaseHandle['transaction'],
    options: AccountsOptions = {},
  ) {
    this.#vault = vault;
    this.#transaction = transaction;
    this.#now = options.now ?? Date.now;
    this.#http = options.http ?? new ProviderHttpTransport();
    this.#resources = new AccountResources(access);
    this.#providers = new Providers({ vault, access, resources: this.#resources, http: this.#http, transaction });
    this.#tokens = new AccessTokens({
      now: this.#now,
      refreshLimitMs: options.refreshLimitMs ?? REFRESH_LIMIT_MS,
      assertOpen: () => this.#assertOpen(),
      provider: (id) => this.#provider(id),
      isRegistered: (provider) => this.#providers.has(provider),
      account: (providerId, id) => this.#account(providerId, id),
      replace: (read, changes) => this.#replace(read, changes),
    });
    this.#requests = new AccountRequests({
      vault,
      access,
      providers: this.#providers,
      token: (...call) => this.accessToken(...call),
      expire: (...token) => this.#tokens.expire(...token),
      onChange: (listener) => this.onChange(listener),
    });
    this.#signIns = new AccountSignIns({
      broker: options.broker ?? new OAuthCodeBroker(options.openExternal ?? noBrowser),
      changed: () => this.#changed(),
      provider: (id) => this.#provider(id).adapter,
      http: (id) => this.#provider(id).http.port,
      connect: (...account) => this.#store(...account),
    });
    // The returned function ends this subscription; `close()` calls it, so a later access reset no
    // longer reaches a closed service.
    this.#forgetAccess = access.onReset(() => this.#afterAccessReset());
  }

  list(): Pick<AccountsState, 'accounts' | 'storageAvailable'> {
    this.#assertOpen();
    return {
      storageAvailable: this.#vault.available(),
      accounts: this.#vault.list().map((account) => this.#summary(account)),
    };
  }

  /** What the owner sees. Accounts that cannot be read are reported, not refused. */
  state(): AccountsState {
    this.#assertOpen();
    // Gathered outside the `try` below, so a failure to read accounts still leaves the providers
    // and the current sign-in to show.
    const rest = {
      providers: this.#providers.list().map(({ adapter: { id, name, connectors, authorization } }) => ({
        id,
        name: name ?? id,
        connectorIds: connectors.map((connector) => connector.id),
        canSignIn: authorization !== undefined,
      })),
      ...this.#signIns.status(),
    };
    // `list()` either gives both of its fields or throws, so the failure branch has to ask for
    // `storageAvailable` again. A closed service never gets this far: the check at the top throws
    // instead of being reported as an unreadable vault.
    try {
      return { ...rest, ...this.list(), error: null };
    } catch {
      const error = 'Saved accounts could not be read. They have been kept.';
      return { ...rest, accounts: [], storageAvailable: this.#vault.available(), error };
    }
  }

  onChange(listener: () => void): () => void {
    this.#assertOpen();
    return this.#listeners.listen(guarded(listener));
  }

  registerProvider(adapter: ProviderAdapter): { http: ProviderHttp; unregister(): void } {
    this.#assertOpen();
    const provider = this.#providers.register(adapter);
    this.#changed();
    return { http: provider.http.port, unregister: () => this.#removeProvider(provider) };
  }

  /** Stores an account that a trusted adapter has signed in itself. */
  connect(providerId: string, subject: string, label: string, credentials: AccountCredentials): AccountSummary {
    this.#assertOpen();
    const account = this.#store(providerId, subject, label, credentials);
    // Comes after the store, so an account that is refused leaves a waiting sign-in of this
    // provider running.
    this.#signIns.cancel(undefined, providerId);
    return account;
  }

  /** What the user allowed the provider to grant stays there until the user withdraws it at the provider. */
  disconnect(id: string): void {
    this.#assertOpen();
    const accounts = this.#vault.list();
    const account = accounts.find((it) => it.id === id);
    // An unknown id, such as that of an account already disconnected, is no error and notifies
    // nobody.
    if (!account) return;
    this.#changeAccount(id, account, () => {
      this.#vault.write(accounts.filter((it) => it !== account));
      this.#resources.remove(account);
    });
    // Reached after the commit alone: a failed write throws above and leaves refreshes, requests
    // and sign-ins as they were.
    this.#endWorkOf(account);
    this.#signIns.cancel(undefined, account.providerId);
    this.#changed();
  }

  signInStart(providerId: string): { sessionId: string } {
    this.#assertOpen();
    if (!this.#vault.available()) throw new EntryError('unavailable', 'Account protection is unavailable');
    this.#vault.list(); // refuses now what could not be stored after the sign-in
    return this.#signIns.start(providerId);
  }

  signInStatus(): Pick<AccountsState, 'signIn'> {
    this.#assertOpen();
    return this.#signIns.status();
  }

  signInCancel(sessionId: string): void {
    this.#assertOpen();
    this.#signIns.cancel(sessionId);
  }

  /** Sends one request for a call that access control has admitted. */
  async request(operation: AccountOperation): Promise<ProviderResponse> {
    // Inside an async method this throw becomes a rejected promise, so callers meet a closed
    // service the same way as a failed request.
    this.#assertOpen();
    return this.#requests.request(operation);
  }

  /** For adapters in the main process whose operation access control has admitted. */
  async accessToken(
    providerId: string,
    accountId: string,
    isLive: () => boolean,
    requiredScopes: readonly string[] = [],
  ): Promise<string> {
    return this.#tokens.get(providerId, accountId, isLive, requiredScopes);
  }

  /** Forgets every account, also when what is stored cannot be read. The providers stay. */
  clear(): void {
    this.#assertOpen();
    this.#signIns.reset();
    this.#http.cancelRequests();
    // The vault is emptied without being listed first, since listing throws when the stored
    // accounts cannot be read. Removing the connections belongs to the same transaction, so
    // neither is left without the other.
    this.#transaction(() => {
      this.#vault.clear();
      this.#resources.reconcile([]);
    });
    // No filter, unlike the other calls in this class: this is not limited to one account or
    // provider.
    this.#tokens.abort();
    this.#changed();
  }

  /** What is stored stays for the next start. */
  close(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    // Must come before the providers are removed below, because each removal calls `#changed()`
    // and would otherwise notify listeners of a service that is closing.
    this.#listeners.clear();
    this.#signIns.close();
    // A transport passed in through the options is closed too; it belongs to this object from
    // construction on.
    this.#http.close();
    this.#forgetAccess();
    this.#tokens.abort();
    for (const provider of this.#providers.list()) this.#removeProvider(provider);
  }

  /**
   * An account is recognized by provider and subject, never by label, so signing in again updates
   * the same record. Provider, credentials and identity are checked before the vault is read, and
   * bad input changes nothing.
   */
  #store(providerId: string, subject: string, label: string, credentials: AccountCredentials): AccountSummary {
    const provider = this.#provider(providerId);
    validateCredentials(credentials);
    if (!isSubject(subject) || !isLabel(label)) throw new EntryError('invalid_args', 'Invalid account identity');
    const accounts = this.#vault.list();
    const previous = accounts.find((it) => it.providerId === providerId && it.subject === subject);
    // The limit holds for new accounts alone: with full storage, a known subject can still sign in
    // again.
    if (!previous && accounts.length >= MAX_ACCOUNTS) throw new EntryError('unavailable', 'Account storage is full');

    const now = this.#now();
    const connectorIds = provider.adapter.connectors.map(({ id }) => id);
    // A repeated sign-in keeps the id, the first label and the creation time, and clears
    // `needsReconnect`. Connector ids are merged without duplicates: stored [a, b] and an adapter
    // that now offers [b, c] give [a, b, c]. The fresh revision makes a `#replace` that started
    // from the older record fail.
    const account: AccountRecord = {
      id: previous?.id ?? randomUUID(),
      revision: randomUUID(),
      providerId,
      subject,
      label: previous?.label ?? label.trim(),
      connectorIds: [...new Set([...(previous?.connectorIds ?? []), ...connectorIds])],
      createdAt: previous?.createdAt ?? now,
      updatedAt: now,
      needsReconnect: false,
      credentials: withRefreshToken(credentials, previous?.credentials),
    };
    this.#changeAccount(account.id, previous, () => {
      this.#vault.write([...accounts.filter((it) => it !== previous), account]);
      this.#resources.restore(account, provider.adapter);
    });
    this.#endWorkOf(account);
    this.#changed();
    return this.#summary(account);
  }

  /** Changes an account and its connections together, or leaves both as they were. */
  #changeAccount(id: string, previous: AccountRecord | undefined, change: () => void): void {
    try {
      this.#transaction(change);
    } catch (error) {
      // The rollback has restored the rows, but not which of them access control shows.
      this.#resources.release(id);
      // A new account has no previous record, so releasing it is enough. An existing one is shown
      // again from its old record, provided its provider is still registered.
      const provider = previous && this.#providers.get(previous.providerId);
      if (provider) this.#resources.restore(previous, provider.adapter);
      throw error;
    }
  }

  /**
   * Writes changes to a record that was read earlier, but only if nobody has changed it since. If
   * a token refresh starts from revision A and a new sign-in stores revision B meanwhile, the
   * search gives -1 and the late result is refused instead of overwriting the newer credentials.
   * Reading and writing share one transaction, so nothing comes between the comparison and the
   * write.
   */
  #replace(read: AccountRecord, changes: Partial<AccountRecord>): void {
    this.#transaction(() => {
      const accounts = this.#vault.list();
      const index = accounts.findIndex((it) => it.id === read.id && it.revision === read.revision);
      if (index < 0) throw new EntryError('unavailable', 'Account changed; try again');
      // Revision and time stand last, so `changes` cannot override them.
      const next = { ...read, ...changes, revision: randomUUID(), updatedAt: this.#now() };
      this.#vault.write(accounts.with(index, next));
    });
    this.#changed();
  }

  /** Nothing may go on with tokens that are gone or replaced. */
  #endWorkOf({ id, providerId }: AccountRecord): void {
    this.#tokens.abort((refresh) => refresh.accountId === id);
    // This call names no account, so it concerns the provider's port as a whole; a provider that
    // is no longer registered is skipped.
    this.#providers.get(providerId)?.http.cancel();
  }

  #removeProvider(provider: ProviderRegistration): void {
    // Both `unregister()` and `close()` lead here, so a second removal of the same registration
    // has to do nothing.
    if (!this.#providers.has(provider)) return;
    const { id } = provider.adapter;
    this.#providers.remove(provider);
    this.#signIns.cancel(undefined, id);
    this.#tokens.abort((refresh) => refresh.providerId === id);
    this.#changed();
  }

  /**
   * Brings everything back in line with what the vault still holds. Refreshes for accounts that
   * are gone are aborted; sign-ins and requests are ended only when no account is left. The
   * connections are then reconciled with the remaining records.
   */
  #afterAccessReset(): void {
    const accounts = this.#vault.list();
    const stored = new Set(accounts.map(({ id }) => id));
    this.#tokens.abort((refresh) => !stored.has(refresh.accountId));
    if (accounts.length === 0) {
      this.#signIns.reset();
      this.#http.cancelRequests();
    }
    this.#resources.reconcile(accounts);
    this.#changed();
  }

  #summary({
    id,
    providerId,
    label,
    needsReconnect,
    credentials,
    createdAt,
    updatedAt,
  }: AccountRecord): AccountSummary {
    const connected = needsReconnect ? 'reconnect' : 'connected';
    // A missing provider outweighs the need to reconnect: an expired account whose provider is
    // gone shows as 'unavailable', and as 'reconnect' once the provider is back.
    const state = this.#providers.get(providerId) ? connected : 'unavailable';
    return { id, providerId, label, state, scopes: [...credentials.scopes], createdAt, updatedAt };
  }

  #provider(id: string): ProviderRegistration {
    const provider = this.#providers.get(id);
    if (!provider) throw providerUnavailable();
    return provider;
  }

  #account(providerId: string, id: string): AccountRecord {
    // Both must match: a valid id asked for under another provider fails just like an unknown one.
    const account = this.#vault.list().find((it) => it.id === id && it.providerId === providerId);
    if (!account) throw new EntryError('unavailable', 'Account is unavailable');
    return account;
  }

  #assertOpen(): void {
    if (this.#isClosed) throw new EntryError('unavailable', 'Accounts is closed');
  }

  #changed(): void {
    this.#listeners.emit();
  }
}

/**
 * Lets the service be built without a browser; the error appears when a sign-in tries to open its
 * page.
 */
async function noBrowser(): Promise<void> {
  throw new Error('this program has no browser to open');
}
