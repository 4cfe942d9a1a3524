import { type ProviderAdapter, ReconnectRequired } from '../../../platform/accounts/index.ts';
import { EntryError } from '../../../platform/registry/index.ts';
import { GOOGLE_CONNECTORS } from '../connector.ts';
import { ORIGINS } from './google-reads.ts';
import { type GoogleResponse, invalid, json, text } from './google-response.ts';

type Refresh = ProviderAdapter['refresh'];
type Credentials = Parameters<Refresh>[0];
type Http = Parameters<Refresh>[2];

const API = 'https://www.googleapis.com';
const TOKENS = 'https://oauth2.googleapis.com';
const USERS = 'https://openidconnect.googleapis.com';

/** One for each connector, and no more than it needs. */
export const GOOGLE_SCOPES = {
  gmail: `${API}/auth/gmail.readonly`,
  drive: `${API}/auth/drive.metadata.readonly`,
  docs: `${API}/auth/documents.readonly`,
};

const MAX_TOKEN = 16_384;
const MAX_SCOPES = 100;
const YEAR_SECONDS = 31_536_000;

const failed = () => new EntryError('unavailable', 'Google sign-in could not finish');

/** The sign-in of a desktop program, which has no secret. */
export function googleProvider(clientId: string, now: () => number = Date.now): ProviderAdapter {
  return {
    id: 'google',
    name: 'Google',
    connectors: GOOGLE_CONNECTORS,
    catalog: 'static',
    httpOrigins: [TOKENS, USERS, ORIGINS.gmail, ORIGINS.drive, ORIGINS.docs],
    authorization: {
      endpoint: 'https://accounts.google.com/o/oauth2/v2/auth',
      clientId,
      scopes: ['openid', 'email', ...Object.values(GOOGLE_SCOPES)],
      parameters: { access_type: 'offline', prompt: 'consent select_account' },
      async exchange({ code, codeVerifier, redirectUri }, signal, http) {
        const form = {
          client_id: clientId,
          grant_type: 'authorization_code',
          code,
          code_verifier: codeVerifier,
          redirect_uri: redirectUri,
        };
        const credentials = readCredentials(await requestToken(form, signal, http), null, now());
        const { accessToken: bearerToken } = credentials;
        const user = json(await http.request({ url: `${USERS}/v1/userinfo`, bearerToken }, signal));
        const label = user.email_verified === true ? text(user.email, 160) : 'Google account';
        return { subject: oneLine(text(user.sub, 255)), label: oneLine(label), credentials };
      },
    },
    async refresh(prior, signal, http) {
      if (!prior.refreshToken) throw new ReconnectRequired();
      const form = { client_id: clientId, grant_type: 'refresh_token', refresh_token: prior.refreshToken };
      const response = await requestToken(form, signal, http);
      if (isRefusedForGood(response)) throw new ReconnectRequired();
      return readCredentials(response, prior, now());
    },
  };
}

async function requestToken(form: Record<string, string>, signal: AbortSignal, http: Http): Promise<GoogleResponse> {
  signal.throwIfAborted();
  const request = {
    url: `${TOKENS}/token`,
    method: 'POST',
    contentType: 'application/x-www-form-urlencoded',
    body: String(new URLSearchParams(form)),
  } as const;
  const response = await http.request(request, signal).catch(() => {
    throw failed();
  });
  signal.throwIfAborted();
  return response;
}

function isRefusedForGood({ status, contentType, body }: GoogleResponse): boolean {
  if (status !== 400 || contentType !== 'application/json') return false;
  try {
    return JSON.parse(body)?.error === 'invalid_grant';
  } catch {
    return false;
  }
}

/** What a refresh leaves out stays as it was. */
function readCredentials(response: GoogleResponse, prior: Credentials | null, now: number): Credentials {
  const answer = successful(response);
  const accessToken = text(answer.access_token, MAX_TOKEN);
  const refreshToken = answer.refresh_token === undefined ? prior?.refreshToken : text(answer.refresh_token, MAX_TOKEN);
  const scope = answer.scope === undefined && prior ? prior.scopes.join(' ') : text(answer.scope, 25_600);
  const scopes = [...new Set(scope.split(' ').filter(Boolean))];
  const seconds = answer.expires_in as number;
  const expiresAt = now + seconds * 1_000;
  const isSound =
    /^[\w\-.~+/]+=*$/.test(accessToken) &&
    refreshToken &&
    !/[\r\n]/.test(refreshToken) &&
    answer.token_type === 'Bearer' &&
    Number.isInteger(seconds) &&
    seconds >= 1 &&
    seconds <= YEAR_SECONDS &&
    Number.isSafeInteger(expiresAt) &&
    expiresAt >= 0 &&
    scopes.length >= 1 &&
    scopes.length <= MAX_SCOPES &&
    scopes.every((it) => /^[!#-[\]-~]{1,256}$/.test(it));
  if (!isSound) throw failed();
  return { accessToken, refreshToken, expiresAt, scopes };
}

function successful(response: GoogleResponse): Record<string, unknown> {
  try {
    return json(response);
  } catch {
    throw failed();
  }
}

function oneLine(value: string): string {
  if (!value.trim() || /[\r\n]/.test(value)) throw invalid();
  return value;
}
