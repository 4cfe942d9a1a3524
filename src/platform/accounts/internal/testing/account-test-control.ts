/*
 * Plays an account provider together with its browser sign-in, so that test messages can steer
 * both. A script given to configure registers the provider and a demo app and decides how sign-ins
 * end. authorize turns that script into a one-time code, either at once or after a completion
 * message, or refuses; the provider's exchange then trades the code for made-up credentials. The
 * handlers and the provider's callbacks share the private fields, so a sign-in can succeed only
 * after configure has run.
 */
import { randomUUID } from 'node:crypto';
import type { Static } from 'typebox';
import { matchesSchema } from '../../../../shared/sdk/index.ts';
import { closed, oneOf, text } from '../../../../shared/sdk/schemas.ts';
import type { AccessApp, AccessService, ConnectorManifest } from '../../../access/index.ts';
import type { TestModeRegistrar } from '../../../context/index.ts';
import { EntryError, type RegistrationHandle } from '../../../registry/index.ts';
import type { AccountCredentials } from '../account.ts';
import type { Accounts } from '../accounts.ts';
import {
  type AuthorizationBroker,
  type AuthorizationCode,
  type AuthorizationConfig,
  ReconnectRequired,
  type SignedInAs,
} from '../provider.ts';
import type { AccountVault } from '../vault.ts';

const PROVIDER_ID = 'example-accounts';
/**
 * One hour in milliseconds, added to the current time for each new set of credentials.
 */
const LIFE_MS = 3_600_000;
/**
 * connector is a function declaration further down, so it can already be called while the module
 * loads.
 */
const CONNECTORS = [connector('example-mail', 'Example Mail'), connector('example-docs', 'Example Docs')];

/** The endpoint is never contacted. */
const AUTHORIZATION: AuthorizationConfig = {
  endpoint: 'https://accounts.example.com/authorize',
  clientId: 'isolated-test',
  scopes: ['example-mail.read'],
};

const DEMO_APP: AccessApp = {
  id: 'test-account-reader',
  name: 'Account demo',
  description: 'Reads isolated test resources.',
  connectors: ['example-mail', 'example-docs'],
  actions: ['example-mail.read', 'example-docs.read'],
};

const NO_NUL = '^[^\\x00]+$';
const Script = closed({
  outcome: oneOf('success', 'wait', 'failure'),
  subject: text(1, 512, NO_NUL),
  label: text(1, 160, NO_NUL),
});
type Script = Static<typeof Script>;

/** Lets the test driver say how the sign-ins of a made-up provider end. No browser opens, and no provider is asked. */
export class AccountTestControl implements AuthorizationBroker {
  readonly #accounts: Accounts;
  readonly #vault: AccountVault;
  readonly #access: AccessService;
  /**
   * Codes handed out but not yet exchanged, each with the script that was in force when its
   * sign-in began.
   */
  readonly #issued = new Map<string, Script>();
  #script: Script | null = null;
  /**
   * Ends the wait of a sign-in whose outcome is 'wait'; null when there is none to complete.
   */
  #complete: (() => void) | null = null;
  #provider: RegistrationHandle | null = null;
  #app: RegistrationHandle | null = null;
  /**
   * Set just while expire runs, to make refresh refuse for good.
   */
  #refusesRefresh = false;

  constructor(accounts: Accounts, vault: AccountVault, access: AccessService, registrar: TestModeRegistrar) {
    this.#accounts = accounts;
    this.#vault = vault;
    this.#access = access;
    registrar.handle('test:account_script', (_sender, script) => this.configure(script));
    registrar.handle('test:account_complete', () => this.#completeSignIn());
    registrar.handle('test:account_expire', (_sender, id) => this.expire(id));
    registrar.handle('test:account_remove_provider', () => this.#removeProvider());
  }

  /**
   * A refused script throws before any field changes, so the earlier script stays in force.
   */
  configure(script: unknown): void {
    // A label of one space has a length and no NUL, so blank texts need a check of their own.
    if (!matchesSchema(Script, script) || script.subject.trim() === '' || script.label.trim() === '') {
      throw new Error('Invalid test account script');
    }
    this.#script = script;
    // Later scripts reuse the registration. After #removeProvider the field is null, and the next
    // script registers the provider again.
    this.#provider ??= this.#accounts.registerProvider({
      id: PROVIDER_ID,
      name: 'Example accounts',
      connectors: CONNECTORS,
      authorization: { ...AUTHORIZATION, exchange: (code, signal) => this.#exchange(code, signal) },
      refresh: () => {
        if (this.#refusesRefresh) throw new ReconnectRequired();
        return freshCredentials();
      },
    });
    this.#app ??= this.#access.register({ apps: [DEMO_APP] });
  }

  async authorize({ endpoint, clientId }: AuthorizationConfig, signal: AbortSignal): Promise<AuthorizationCode> {
    // Kept in a local variable, because configure or reset can replace the field while this
    // sign-in waits.
    const script = this.#script;
    if (!script || endpoint !== AUTHORIZATION.endpoint || clientId !== AUTHORIZATION.clientId) {
      throw new EntryError('unavailable', 'Browser sign-in is disabled in test mode');
    }
    if (signal.aborted) throw new EntryError('unavailable');
    if (script.outcome === 'failure') throw new EntryError('denied');
    if (script.outcome === 'wait') await this.#completion(signal);
    const code = randomUUID();
    this.#issued.set(code, script);
    // A sign-in aborted before its exchange loses its code; after the exchange the code is gone
    // already and this does nothing.
    signal.addEventListener('abort', () => this.#issued.delete(code), { once: true });
    return { code, codeVerifier: 'isolated-test-verifier', redirectUri: 'http://127.0.0.1/test' };
  }

  /** Leaves the account as it is after its provider has refused a refresh for good. */
  async expire(id: unknown): Promise<void> {
    const account = this.#vault.list().find((it) => it.id === id && it.providerId === PROVIDER_ID);
    if (!account) throw new Error('Unknown test account');
    const { subject, label, credentials } = account;
    // An expiry of 1 is one millisecond into 1970, so the stored token is long out of date and the
    // request below has to refresh it.
    this.#accounts.connect(PROVIDER_ID, subject, label, { ...credentials, expiresAt: 1 });
    this.#refusesRefresh = true;
    try {
      await this.#accounts.accessToken(PROVIDER_ID, account.id, () => true);
    } catch (error) {
      const { state } = this.#accounts.list().accounts.find((it) => it.id === id) ?? {};
      // The refusal is the wanted result, so it is swallowed, but only as an EntryError that left
      // the account in 'reconnect'. If the account is no longer listed, state is undefined and the
      // error goes on to the caller.
      if (!(error instanceof EntryError) || state !== 'reconnect') throw error;
    } finally {
      this.#refusesRefresh = false;
    }
  }

  /**
   * Does not touch #refusesRefresh, which expire sets back itself in its finally block.
   */
  reset(): void {
    this.#removeProvider();
    this.#app?.unregister();
    this.#app = null;
    this.#script = null;
    this.#complete = null;
    this.#issued.clear();
  }

  #completion(signal: AbortSignal): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#complete = resolve;
    const stop = () => {
      // A later wait may have put its own resolve here, and an abort of this one must not clear
      // that.
      if (this.#complete === resolve) this.#complete = null;
      reject(new EntryError('unavailable'));
    };
    signal.addEventListener('abort', stop, { once: true });
    return promise;
  }

  #completeSignIn(): void {
    if (!this.#complete) throw new Error('No test sign-in is waiting');
    this.#complete();
    // Without this a second completion message would pass silently instead of reporting that
    // nothing waits.
    this.#complete = null;
  }

  #exchange({ code }: AuthorizationCode, signal: AbortSignal): SignedInAs {
    const script = this.#issued.get(code);
    if (!script || signal.aborted) throw new EntryError('unavailable');
    // Deleted before the answer, so a code works once; a second exchange ends in 'unavailable'.
    this.#issued.delete(code);
    return { subject: script.subject, label: script.label, credentials: freshCredentials() };
  }

  #removeProvider(): void {
    this.#provider?.unregister();
    this.#provider = null;
  }
}

function connector(id: string, name: string): ConnectorManifest {
  return {
    id,
    name,
    description: 'Isolated test account resource.',
    icon: 'globe',
    group: 'account',
    multiple: true,
    add: 'sign-in',
    actions: [{ id: `${id}.read`, label: 'Read', kind: 'read', defaultLevel: 'ask', tools: [] }],
  };
}

function freshCredentials(): AccountCredentials {
  return {
    accessToken: 'isolated-test-access',
    refreshToken: 'isolated-test-refresh',
    expiresAt: Date.now() + LIFE_MS,
    scopes: ['example-mail.read', 'example-docs.read'],
  };
}
