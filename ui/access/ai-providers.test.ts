/*
 * Checks the line and the kind of button that `providerRows` gives a provider, depending on its
 * ways to connect and its connected accounts. Each case passes a list with a single provider.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AccessState } from '../../src/shared/access-state.ts';
import type { AuthKind, ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { providerRows } from './ai-providers.ts';

/**
 * The cast allows a state with just the ids the function reads. Anthropic has the numbers 1 and 3,
 * so the expected 2 is a count and not the highest number.
 */
const access = {
  connectors: [{ id: 'ai', connections: [{ id: 'ai:anthropic:1' }, { id: 'ai:anthropic:3' }, { id: 'ai:xai:1' }] }],
} as unknown as AccessState;

/**
 * The last provider has no entry among the marks, so its line is just "AI"; its two kinds still
 * give it a menu.
 */
const cases: { id: string; authKinds: AuthKind[]; how: string; button: string }[] = [
  {
    id: 'anthropic',
    authKinds: ['oauth', 'api_key'],
    how: 'AI · sign-in or API key · 2 connected',
    button: 'add-menu',
  },
  { id: 'xai', authKinds: ['oauth'], how: 'AI · device code · 1 connected', button: 'add' },
  { id: 'openai', authKinds: ['api_key'], how: 'AI · API key', button: 'connect' },
  { id: 'brand-new', authKinds: ['oauth', 'api_key'], how: 'AI', button: 'connect-menu' },
];

for (const { how, button, ...provider } of cases) {
  test(`${provider.id} is offered as “${how}” with ${button}`, () => {
    const [row] = providerRows(access, [provider as unknown as ProviderStatus]);
    assert.deepEqual([row?.how, row?.button], [how, button]);
  });
}
