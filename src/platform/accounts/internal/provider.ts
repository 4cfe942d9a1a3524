import type { ConnectorManifest } from '../../access/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { AccountCredentials } from './account.ts';

/** What an outside provider of accounts brings to the program. */
export interface ProviderAdapter {
  id: string;
  /** For the owner; the id when absent. */
  name?: string;
  connectors: readonly ConnectorManifest[];
  /** `static`: access control knows exactly these connectors already, so that apps can name them before any sign-in. */
  catalog?: 'static';
  /** The only addresses that a request for this provider may go to. */
  httpOrigins?: readonly string[];
  /** Without it the provider has no sign-in in the browser. */
  authorization?: ProviderAuthorization;
  /** Throws `ReconnectRequired` only when the provider has refused the refresh for good. */
  refresh(
    credentials: AccountCredentials,
    signal: AbortSignal,
    http: ProviderHttp,
  ): AccountCredentials | Promise<AccountCredentials>;
}

/** The refresh grant is gone: only a new sign-in of the user helps. */
export class ReconnectRequired extends Error {
  override readonly name = 'ReconnectRequired';

  constructor() {
    super('Account needs reconnect');
  }
}

/** What the browser's half of a sign-in needs to know. */
export interface AuthorizationConfig {
  endpoint: string;
  clientId: string;
  scopes: readonly string[];
  /** Further parameters of the query. */
  parameters?: Readonly<Record<string, string>>;
}

export interface ProviderAuthorization extends AuthorizationConfig {
  exchange(code: AuthorizationCode, signal: AbortSignal, http: ProviderHttp): SignedInAs | Promise<SignedInAs>;
}

export interface AuthorizationCode {
  code: string;
  codeVerifier: string;
  redirectUri: string;
}

export interface SignedInAs {
  /** The provider's own stable id of the person. */
  subject: string;
  label: string;
  credentials: AccountCredentials;
}

/** Gets the user's consent in the browser. */
export interface AuthorizationBroker {
  authorize(config: AuthorizationConfig, signal: AbortSignal): Promise<AuthorizationCode>;
}

export interface ProviderRequest {
  url: string;
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  body?: string;
  contentType?: 'application/json' | 'application/x-www-form-urlencoded';
  bearerToken?: string;
}

export interface ProviderResponse {
  status: number;
  /** Without parameters; empty when the answer names none. */
  contentType: string;
  body: string;
  bytes: number;
}

/** Reaches only the origins of one provider. */
export interface ProviderHttp {
  request(input: ProviderRequest, signal: AbortSignal): Promise<ProviderResponse>;
}

export interface OriginScope {
  port: ProviderHttp;
  /** Ends the requests under way. */
  cancel(): void;
  /** Ends them and refuses every later one. */
  close(): void;
}

/** A provider that is there at the moment. */
export interface ProviderRegistration {
  readonly adapter: ProviderAdapter;
  readonly http: OriginScope;
  /** Ends its requests and hides its accounts from access control. */
  close(): void;
}

export function providerUnavailable(): EntryError {
  return new EntryError('unavailable', 'Account provider is unavailable');
}
