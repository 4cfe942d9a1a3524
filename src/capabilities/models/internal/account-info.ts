import type { Credential, OAuthCredential } from '@earendil-works/pi-ai';

export interface AccountInfo {
  account: string | null;
  plan: string | null;
}

/** Under which a Codex access token tells of its account. */
export const CODEX_CLAIMS = { profile: 'https://api.openai.com/profile', auth: 'https://api.openai.com/auth' };

const USER_REQUEST_MS = 5_000;
const UNKNOWN: AccountInfo = { account: null, plan: null };

/** What the provider tells of a new sign-in, as far as it can be learned. Never rejects. */
export async function accountInfo(providerId: string, credential: Credential): Promise<AccountInfo> {
  const read = readers[providerId];
  if (credential.type !== 'oauth' || !read) return UNKNOWN;
  try {
    return await read(credential);
  } catch {
    return UNKNOWN; // the connection is then named by its number
  }
}

const readers: Record<string, (credential: OAuthCredential) => AccountInfo | Promise<AccountInfo>> = {
  'openai-codex'({ access }) {
    const payload = tokenPayload(access);
    const plan = textMember(payload[CODEX_CLAIMS.auth], 'chatgpt_plan_type');
    return {
      account: textMember(payload[CODEX_CLAIMS.profile], 'email'),
      plan: plan && `ChatGPT ${plan[0]!.toUpperCase()}${plan.slice(1)}`,
    };
  },
  xai: ({ access }) => ({ account: textMember(tokenPayload(access), 'email'), plan: null }),
  async 'github-copilot'({ refresh, enterpriseUrl }) {
    // The token of a company's own GitHub is for nobody else.
    const response = await fetch(`https://api.${enterpriseUrl || 'github.com'}/user`, {
      headers: { Authorization: `Bearer ${refresh}`, Accept: 'application/vnd.github+json' },
      signal: AbortSignal.timeout(USER_REQUEST_MS),
    });
    return { account: response.ok ? textMember(await response.json(), 'login') : null, plan: null };
  },
};

/** The payload of a JWT. Whoever sent it is known, so its signature is not checked. */
function tokenPayload(token: string): Record<string, unknown> {
  const parts = token.split('.');
  const payload = parts.length === 3 ? JSON.parse(Buffer.from(parts[1]!, 'base64url').toString()) : null;
  return typeof payload === 'object' && !Array.isArray(payload) && payload ? payload : {};
}

function textMember(value: unknown, name: string): string | null {
  const member = typeof value === 'object' && value ? (value as Record<string, unknown>)[name] : null;
  return typeof member === 'string' && member ? member : null;
}
