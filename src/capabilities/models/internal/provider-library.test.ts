/*
 * Runs the real provider library against in-memory credential stores, so a new release that drops
 * a provider, a sign-in or a recognisable failure shows up here. The first tests go through
 * `loadModelsFactory` and `selectProviders` and look at what a registry holds. The last group
 * replaces `fetch`, forces a token refresh and checks how `refreshFailureKind` sorts the error
 * that the library raises.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { InMemoryCredentialStore } from '@earendil-works/pi-ai';
import { builtinProviders } from '@earendil-works/pi-ai/providers/all';
import { refreshFailureKind } from '../../../shared/models/model-failure.ts';
import { offeredModels } from './offered-models.ts';
import { loadModelsFactory, selectProviders } from './provider-library.ts';
import { ALLOWED_PROVIDERS } from './providers.ts';

test('every provider on offer is there, with models for runs and no key of the environment', async (t) => {
  const factory = loadModelsFactory();
  // Registered before the variable is set, so that a failing assertion cannot leave the key behind
  // for the tests that follow.
  t.after(() => delete process.env.OPENAI_API_KEY);
  process.env.OPENAI_API_KEY = 'from the environment';
  for (const { id } of ALLOWED_PROVIDERS) {
    const models = factory(id, new InMemoryCredentialStore());
    assert.deepEqual(
      models.getProviders().map((provider) => provider.id),
      [id],
    );
    assert.ok(offeredModels(models.getModels(id)).length > 0, id);
    // The store is empty, so a result here could only come from the environment. For `openai` the
    // key set above would count if the factory did not pass an `authContext` that finds nothing.
    assert.equal(await models.getAuth(id), undefined);
  }
});

test('a library without one of the sign-ins is refused by name', () => {
  const providers = builtinProviders();
  // Copies only the changed provider and its `auth`; the shared `providers` list stays whole for
  // the next assertion.
  const without = (id: string, method: 'oauth' | 'apiKey') =>
    providers.map((it) => (it.id === id ? { ...it, auth: { ...it.auth, [method]: undefined } } : it));
  assert.throws(() => selectProviders(without('xai', 'oauth')), /no longer provides the OAuth login of xai/);
  assert.throws(() => selectProviders(without('google', 'apiKey')), /no longer provides the API key login of google/);
  // A provider that is missing altogether fails in the same check as one without its login, so
  // matching its id is enough.
  assert.throws(() => selectProviders(providers.filter(({ id }) => id !== 'meta')), /meta/);
});

test('no request to OpenRouter asks for an answer that a small balance could not pay', () => {
  const offered = loadModelsFactory()('openrouter', new InMemoryCredentialStore()).getModels('openrouter');
  // `every` holds for an empty list too, hence the length check. A model listed with 128,000
  // tokens comes out with 32,000, one with 8,000 keeps them.
  assert.ok(offered.length > 0 && offered.every(({ maxTokens }) => maxTokens <= 32_000));
});

/**
 * The 503 in the text is a trap: the response has status 400, and a number in the description must
 * not turn a refusal into an outage.
 */
const invalid = { error: 'invalid_grant', error_description: 'Not valid since 503 days' };
const timeOut = () => {
  throw new DOMException('The operation was aborted due to timeout', 'TimeoutError');
};

for (const { name, respond, kind } of [
  { name: 'an outage', respond: () => new Response('Service Unavailable', { status: 503 }), kind: 'connection' },
  { name: 'a rate limit', respond: () => Response.json({}, { status: 429 }), kind: 'connection' },
  { name: 'a timeout', respond: timeOut, kind: 'connection' },
  { name: 'the sign-in page of a network', respond: () => new Response('<html>', { status: 511 }), kind: 'connection' },
  { name: 'a refusal', respond: () => Response.json(invalid, { status: 400 }), kind: 'sign-in' },
  { name: 'a refusal as unauthorized', respond: () => Response.json({}, { status: 401 }), kind: 'sign-in' },
]) {
  test(`${name} is told apart in what the library makes of it`, async (t) => {
    t.mock.method(globalThis, 'fetch', async () => respond());
    const factory = loadModelsFactory();
    // Kimi's sign-in is left out: it tries again for seconds.
    for (const id of ['openai-codex', 'anthropic', 'github-copilot', 'meta', 'radius', 'xai']) {
      const store = new InMemoryCredentialStore();
      // `expires: 0` lies in the past, so `getAuth` has to refresh first, and that request meets
      // the mocked `fetch`.
      await store.modify(id, async () => ({ type: 'oauth', access: 'a.b.c', refresh: 'r', expires: 0 }));
      await assert.rejects(factory(id, store).getAuth(id), (failure) => {
        assert.equal(refreshFailureKind(failure), kind, `${id}: ${failure}`);
        return true;
      });
    }
  });
}
