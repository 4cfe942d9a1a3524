import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Credential } from '@earendil-works/pi-ai';
import { type AccountInfo, accountInfo, CODEX_CLAIMS } from './account-info.ts';

const { profile, auth } = CODEX_CLAIMS;
const token = (payload: unknown) => `h.${Buffer.from(JSON.stringify(payload)).toString('base64url')}.s`;
const oauth = (access: string, more = {}): Credential => ({ type: 'oauth', access, refresh: 'r', expires: 1, ...more });
const nothing = { account: null, plan: null };

const cases: { name: string; provider: string; credential: Credential; answer?: Response; info: AccountInfo }[] = [
  {
    name: 'a Codex token tells e-mail and plan',
    provider: 'openai-codex',
    credential: oauth(token({ [profile]: { email: 'jörg@example.com' }, [auth]: { chatgpt_plan_type: 'pro' } })),
    info: { account: 'jörg@example.com', plan: 'ChatGPT Pro' },
  },
  {
    name: 'a Codex token without a plan',
    provider: 'openai-codex',
    credential: oauth(token({ [profile]: { email: 'a@example.com' } })),
    info: { account: 'a@example.com', plan: null },
  },
  { name: 'a token of two parts', provider: 'openai-codex', credential: oauth('a.b'), info: nothing },
  { name: 'a token that holds a list', provider: 'xai', credential: oauth(token([])), info: nothing },
  { name: 'a token that is none', provider: 'xai', credential: oauth('a.b.c'), info: nothing },
  {
    name: 'a Grok token tells its e-mail',
    provider: 'xai',
    credential: oauth(token({ email: 'a@example.com' })),
    info: { account: 'a@example.com', plan: null },
  },
  {
    name: 'GitHub is asked for the login',
    provider: 'github-copilot',
    credential: oauth('a'),
    answer: Response.json({ login: 'ann' }),
    info: { account: 'ann', plan: null },
  },
  {
    name: 'GitHub refuses',
    provider: 'github-copilot',
    credential: oauth('a'),
    answer: Response.json({ login: 'ann' }, { status: 401 }),
    info: nothing,
  },
  { name: 'a key', provider: 'anthropic', credential: { type: 'api_key', key: 'k' }, info: nothing },
];

for (const { name, provider, credential, answer, info } of cases) {
  test(name, async (t) => {
    t.mock.method(globalThis, 'fetch', async () => answer ?? assert.fail());
    assert.deepEqual(await accountInfo(provider, credential), info);
  });
}

test('the token goes only to the GitHub that it is for', async (t) => {
  const fetch = t.mock.method(globalThis, 'fetch', async () => Response.json({}));
  await accountInfo('github-copilot', oauth('a'));
  await accountInfo('github-copilot', oauth('a', { enterpriseUrl: 'company.ghe.com' }));
  const addresses = fetch.mock.calls.map(({ arguments: [url] }) => url);
  assert.deepEqual(addresses, ['https://api.github.com/user', 'https://api.company.ghe.com/user']);
});
