import assert from 'node:assert/strict';
import { test } from 'node:test';
import { InMemoryCredentialStore } from '@earendil-works/pi-ai';
import { builtinProviders } from '@earendil-works/pi-ai/providers/all';
import { offeredModels } from './offered-models.ts';
import { loadModelsFactory, selectProviders } from './provider-library.ts';
import { ALLOWED_PROVIDERS } from './providers.ts';

test('every provider on offer is there, with models for runs and no key of the environment', async (t) => {
  const factory = loadModelsFactory();
  t.after(() => delete process.env.OPENAI_API_KEY);
  process.env.OPENAI_API_KEY = 'from the environment';
  for (const { id } of ALLOWED_PROVIDERS) {
    const models = factory(id, new InMemoryCredentialStore());
    assert.deepEqual(
      models.getProviders().map((provider) => provider.id),
      [id],
    );
    assert.ok(offeredModels(models.getModels(id)).length > 0, id);
    assert.equal(await models.getAuth(id), undefined);
  }
});

test('a library without one of the sign-ins is refused by name', () => {
  const providers = builtinProviders();
  const without = (id: string, method: 'oauth' | 'apiKey') =>
    providers.map((it) => (it.id === id ? { ...it, auth: { ...it.auth, [method]: undefined } } : it));
  assert.throws(() => selectProviders(without('xai', 'oauth')), /no longer provides the OAuth login of xai/);
  assert.throws(() => selectProviders(without('google', 'apiKey')), /no longer provides the API key login of google/);
  assert.throws(() => selectProviders(providers.filter(({ id }) => id !== 'meta')), /meta/);
});
