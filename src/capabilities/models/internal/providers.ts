/*
 * Fixes which providers the system offers and which sign-ins each may use. `selectProviders` walks
 * the list and demands every listed sign-in from the library, so an entry that the library cannot
 * serve makes `loadModelsFactory` throw. The helpers below answer questions by id from a map built
 * out of the same list.
 */
import type { AuthKind, ProviderStatus } from '../../../shared/platform-contracts/models.ts';

/**
 * The unchanging part of a status; `providerStatus` spreads an entry and adds the state of the
 * connections.
 */
export type AllowedProvider = Pick<ProviderStatus, 'id' | 'name' | 'description' | 'authKinds'>;

/** What the system offers of the library's providers, in the order in which the user sees them. */
export const ALLOWED_PROVIDERS: readonly AllowedProvider[] = [
  {
    id: 'openai-codex',
    name: 'Codex',
    description: 'Your ChatGPT subscription, via browser sign-in.',
    authKinds: ['oauth'],
  },
  {
    id: 'anthropic',
    name: 'Claude',
    description: 'Your Claude Pro or Max subscription.',
    authKinds: ['oauth', 'api_key'],
  },
  {
    id: 'github-copilot',
    name: 'GitHub Copilot',
    description: 'Your GitHub Copilot plan, via a device code.',
    authKinds: ['oauth'],
  },
  {
    id: 'kimi-coding',
    name: 'Kimi',
    description: 'Your Kimi For Coding plan, via a device code.',
    authKinds: ['oauth'],
  },
  { id: 'meta', name: 'Muse', description: 'Your Meta Muse subscription, via a device code.', authKinds: ['oauth'] },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    description: 'Your OpenRouter account, via browser sign-in.',
    authKinds: ['oauth'],
  },
  { id: 'radius', name: 'Radius', description: 'Your Radius account.', authKinds: ['oauth'] },
  { id: 'xai', name: 'Grok', description: 'Your xAI Grok subscription, via a device code.', authKinds: ['oauth'] },
  { id: 'openai', name: 'OpenAI API', description: 'Your OpenAI API key.', authKinds: ['api_key'] },
  { id: 'google', name: 'Google Gemini API', description: 'Your Google Gemini API key.', authKinds: ['api_key'] },
];

/**
 * Built once when the module loads, from the same objects as the list.
 */
const byId = new Map(ALLOWED_PROVIDERS.map((provider) => [provider.id, provider]));

/**
 * Takes any value, so it can check an id before the two lookups below, which rely on a known one.
 */
export function isAllowedProviderId(value: unknown): value is string {
  return typeof value === 'string' && byId.has(value);
}

/** For ids of the allow-list only. */
export function providerName(id: string): string {
  // An unknown id throws a TypeError here instead of giving an empty name.
  return byId.get(id)!.name;
}

/** For ids of the allow-list only. */
export function authKinds(id: string): readonly AuthKind[] {
  return byId.get(id)!.authKinds;
}
