import Type from 'typebox';
import { matchesSchema } from '../../src/shared/sdk/matches-schema.ts';
import { isEmailAddress } from '../../src/shared/zivra-account-contracts.ts';
import type { SignInMail } from './mail.ts';
import type { Sessions, TokenAnswer } from './sessions.ts';
import type { SignIns } from './sign-ins.ts';

export interface ApiRequest {
  query: URLSearchParams;
  /** Null when there is none that can be read. */
  body: unknown;
  accessToken: string;
}

export interface ApiAnswer {
  status: number;
  body?: object;
}

export interface ApiOptions {
  signIns: SignIns;
  sessions: Sessions;
  codeMinutes: number;
  /** Settles once the message is on its way. */
  send(mail: SignInMail): unknown;
}

/** Any other place could take the sign-in over, since the mailed link leads there. */
const CALLBACK = /^http:\/\/127\.0\.0\.1:[1-9]\d{0,4}\/(?:zivra-account|remote-access)\/callback$/;

const SignInBody = Type.Object({
  email: Type.String(),
  code_challenge: Type.String({ pattern: '^[A-Za-z0-9_-]{43}$' }),
  code_challenge_method: Type.Literal('s256'),
});
const CodeBody = Type.Object({ type: Type.Literal('email'), email: Type.String(), token: Type.String() });
const LinkBody = Type.Object({ auth_code: Type.String(), code_verifier: Type.String() });
const RefreshBody = Type.Object({ refresh_token: Type.String() });

const INVALID = refusal(400, 'invalid_request');

/** Every operation by its path. */
export function createApi({ signIns, sessions, codeMinutes, send }: ApiOptions) {
  const api: Record<string, (request: ApiRequest) => ApiAnswer | Promise<ApiAnswer>> = {
    async '/auth/v1/otp'({ query, body }) {
      const callback = query.get('redirect_to') ?? '';
      if (!matchesSchema(SignInBody, body) || !CALLBACK.test(callback)) return INVALID;
      const email = normalized(body.email);
      if (!isEmailAddress(email)) return INVALID;
      const signIn = signIns.begin(email, body.code_challenge);
      if (!signIn) return refusal(429, 'too_many_requests');
      await send({ email, code: signIn.code, link: `${callback}?code=${signIn.link}`, codeMinutes });
      signIns.open(signIn); // not before: an earlier code counts until the new one is on its way
      return { status: 200, body: {} };
    },
    '/auth/v1/verify'({ body }) {
      if (!matchesSchema(CodeBody, body)) return INVALID;
      const email = normalized(body.email);
      return tokens(signIns.takeCode(email, body.token) ? sessions.start(email) : null);
    },
    '/auth/v1/token'({ query, body }) {
      const grant = query.get('grant_type');
      if (grant === 'refresh_token' && matchesSchema(RefreshBody, body)) {
        return tokens(sessions.refresh(body.refresh_token));
      }
      if (grant !== 'pkce' || !matchesSchema(LinkBody, body)) return INVALID;
      const email = signIns.takeLink(body.auth_code, body.code_verifier);
      return tokens(email === null ? null : sessions.start(email));
    },
    '/auth/v1/logout'({ accessToken }) {
      return sessions.end(accessToken) ? { status: 204 } : refusal(401, 'invalid_token');
    },
  };
  return new Map(Object.entries(api));
}

/** Mail goes to this form too. Otherwise two addresses that only look alike to us could share one account. */
function normalized(email: string): string {
  return email.trim().toLowerCase();
}

function tokens(answer: TokenAnswer | null): ApiAnswer {
  return answer ? { status: 200, body: answer } : refusal(403, 'invalid_grant');
}

export function refusal(status: number, error: string): ApiAnswer {
  return { status, body: { error } };
}
