/*
 * Builds the address at which a provider asks the user for consent, as an OAuth authorization code
 * request with PKCE. The whole configuration is checked first, and a broken rule ends in an
 * `EntryError`. Of the verifier only its SHA-256 hash enters the URL, so the caller must keep the
 * verifier for the code exchange.
 */
import { createHash } from 'node:crypto';
import { EntryError } from '../../registry/index.ts';
import type { AuthorizationConfig } from './provider.ts';

/** The longest URL that every browser, provider and listener takes. */
export const MAX_URL_LENGTH = 8192;
/**
 * Counts the configuration's own parameters, not the eight that the program adds.
 */
const MAX_PARAMETERS = 20;

/** What the program itself says, and what must never stand in a URL. */
const RESERVED = new Set([
  'client_id',
  'client_secret',
  'redirect_uri',
  'response_type',
  'response_mode',
  'scope',
  'state',
  'code',
  'code_verifier',
  'code_challenge',
  'code_challenge_method',
  'access_token',
  'refresh_token',
  'request',
  'request_uri',
]);

/** Where the browser asks the user for consent; refuses a configuration that breaks the rules. */
export function authorizationUrl(
  config: AuthorizationConfig,
  redirectUri: string,
  state: string,
  verifier: string,
): string {
  const { endpoint, clientId, scopes, parameters = {} } = config;
  const url = URL.parse(endpoint);
  if (!url || !isEndpoint(endpoint, url) || !isClientId(clientId) || !areScopes(scopes) || !areFree(parameters)) {
    throw new EntryError('invalid_args', 'Invalid sign-in configuration');
  }
  // The program's values follow the spread and so win over equal names. Repeated scopes collapse:
  // [a, b, a] becomes "a b".
  url.search = new URLSearchParams({
    ...parameters,
    client_id: clientId,
    redirect_uri: redirectUri,
    response_type: 'code',
    response_mode: 'query',
    scope: [...new Set(scopes)].join(' '),
    state,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
  }).toString();
  if (url.href.length > MAX_URL_LENGTH) throw new EntryError('invalid_args', 'Sign-in request is too large');
  return url.href;
}

/**
 * The raw text is searched because a bare trailing "?" leaves the parsed `search` empty. An
 * explicit ":443" passes, since the parser drops the default port.
 */
function isEndpoint(text: string, { protocol, username, password, port }: URL): boolean {
  return protocol === 'https:' && username === '' && password === '' && port === '' && !/[?#]/.test(text);
}

function isClientId(text: string): boolean {
  return text.trim() !== '' && isLine(text);
}

function areScopes(scopes: readonly string[]): boolean {
  // Spaces are excluded because they separate scopes in the joined list.
  return scopes.length >= 1 && scopes.length <= 100 && scopes.every((it) => /^[!#-[\]-~]{1,256}$/.test(it));
}

function areFree(parameters: Readonly<Record<string, string>>): boolean {
  const entries = Object.entries(parameters);
  // Reserved names are compared in lower case, so "Client_ID" is refused too.
  const isFree = (name: string) => /^[a-z]\w{0,63}$/i.test(name) && !RESERVED.has(name.toLowerCase());
  return entries.length <= MAX_PARAMETERS && entries.every(([name, value]) => isFree(name) && isLine(value));
}

function isLine(text: string): boolean {
  return text.length <= 512 && !/[\0\r\n]/.test(text);
}
