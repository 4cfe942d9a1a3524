import { createHash, randomBytes } from 'node:crypto';
import { LowerUuid, matchesSchema } from '../../../shared/sdk/index.ts';
import { isEmailAddress } from '../../../shared/zivra-account-contracts.ts';
import { type CallbackListener, listenForCallback } from './callback-listener.ts';

const REQUEST_TIMEOUT_MS = 15_000;
const SIGN_IN_TIMEOUT_MS = 15 * 60_000;
const DEFAULT_EXPIRES_S = 3_600;

/** The makers' account service and the key that names this program to it. */
export interface IssuerConfig {
  issuerUrl: string;
  publishableKey: string;
}

export interface AccountTokens {
  accessToken: string;
  refreshToken: string | null;
  accountId: string;
  email: string | null;
  expiresAt: number;
}

export interface EmailSignInHandle {
  /** Settles once the link has come and was exchanged, or the attempt has failed. It may be left unheard. */
  session: Promise<AccountTokens>;
  /** Without effect once the link has come. */
  cancel(): void;
}

export type AccountErrorCode =
  'invalid_email' | 'send_failed' | 'timeout' | 'cancelled' | 'callback_failed' | 'exchange_failed' | 'invalid_code';

/** Carries no cause: the texts of a failed request may quote what was sent, and that is a secret. */
export class AccountError extends Error {
  override readonly name = 'AccountError';
  readonly code: AccountErrorCode;

  constructor(code: AccountErrorCode) {
    super(code);
    this.code = code;
  }
}

/** Has a code and a link mailed to the address. Settles once the service has accepted that. */
export async function startEmailSignIn(
  config: IssuerConfig,
  email: string,
  callbackPath: string,
  { timeoutMs = SIGN_IN_TIMEOUT_MS }: { timeoutMs?: number } = {},
): Promise<EmailSignInHandle> {
  const address = email.trim();
  if (!isEmailAddress(address)) throw new AccountError('invalid_email');
  const { verifier, challenge } = pkcePair();
  const listener = await listenForCallback(callbackPath);
  try {
    const answer = await post(config, `otp?redirect_to=${encodeURIComponent(listener.url)}`, 'send_failed', {
      body: { email: address, create_user: true, code_challenge: challenge, code_challenge_method: 's256' },
    });
    if (!answer.ok) throw new AccountError('send_failed');
  } catch (error) {
    listener.close();
    throw error;
  }
  return awaitCallback(listener, timeoutMs, (code) =>
    tokenRequest(config, 'pkce', { auth_code: code, code_verifier: verifier }),
  );
}

export async function verifyEmailCode(config: IssuerConfig, email: string, code: string): Promise<AccountTokens> {
  const answer = await post(config, 'verify', 'exchange_failed', {
    body: { type: 'email', email: email.trim(), token: code },
  });
  if (answer.status >= 400 && answer.status <= 499) throw new AccountError('invalid_code');
  return readTokens(answer);
}

export function refreshSession(config: IssuerConfig, refreshToken: string): Promise<AccountTokens> {
  return tokenRequest(config, 'refresh_token', { refresh_token: refreshToken });
}

/** Never rejects: a token that is not signed out expires by itself. */
export async function signOutAccount(config: IssuerConfig, accessToken: string): Promise<void> {
  await post(config, 'logout?scope=local', 'exchange_failed', { accessToken }).catch(() => {});
}

function pkcePair(): { verifier: string; challenge: string } {
  const verifier = randomBytes(32).toString('base64url');
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') };
}

function awaitCallback(
  listener: CallbackListener,
  timeoutMs: number,
  exchange: (code: string) => Promise<AccountTokens>,
): EmailSignInHandle {
  const stopped = Promise.withResolvers<never>();
  const stop = (code: AccountErrorCode) => stopped.reject(new AccountError(code));
  const timer = setTimeout(stop, timeoutMs, 'timeout');
  const session = Promise.race([listener.code, stopped.promise])
    .then((code) => {
      if (!code) throw new AccountError('callback_failed');
      return exchange(code);
    })
    .finally(() => {
      clearTimeout(timer);
      listener.close();
    });
  session.catch(() => {});
  return { session, cancel: () => stop('cancelled') };
}

async function tokenRequest(config: IssuerConfig, grant: string, body: object): Promise<AccountTokens> {
  return readTokens(await post(config, `token?grant_type=${grant}`, 'exchange_failed', { body }));
}

interface Answer {
  ok: boolean;
  status: number;
  text: string;
}

async function post(
  { issuerUrl, publishableKey }: IssuerConfig,
  path: string,
  failure: AccountErrorCode,
  { body, accessToken }: { body?: object; accessToken?: string },
): Promise<Answer> {
  try {
    const response = await fetch(`${issuerUrl}/auth/v1/${path}`, {
      method: 'POST',
      headers: {
        apikey: publishableKey,
        ...(body && { 'content-type': 'application/json' }),
        ...(accessToken && { authorization: `Bearer ${accessToken}` }),
      },
      ...(body && { body: JSON.stringify(body) }),
      redirect: 'error',
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    return { ok: response.ok, status: response.status, text: await response.text() };
  } catch {
    throw new AccountError(failure);
  }
}

function readTokens({ ok, text }: Answer): AccountTokens {
  const answer = ok ? parseObject(text) : {};
  const user = asObject(answer.user);
  const accessToken = boundedText(answer.access_token, 8_192);
  if (!accessToken || !matchesSchema(LowerUuid, user.id)) throw new AccountError('exchange_failed');
  return {
    accessToken,
    refreshToken: boundedText(answer.refresh_token, 4_096),
    accountId: user.id,
    email: boundedText(user.email, 254),
    expiresAt: Date.now() + lifetimeSeconds(answer.expires_in) * 1_000,
  };
}

function lifetimeSeconds(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : DEFAULT_EXPIRES_S;
}

function boundedText(value: unknown, max: number): string | null {
  return typeof value === 'string' && value.length > 0 && value.length <= max ? value : null;
}

function parseObject(text: string): Record<string, unknown> {
  try {
    return asObject(JSON.parse(text));
  } catch {
    return {};
  }
}

function asObject(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};
}
