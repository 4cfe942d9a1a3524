import type { AccessState, ConnectionView } from '../../src/shared/access-state.ts';

export interface ProviderMark {
  mark: string;
  color: string;
  /** How it connects. */
  how: string;
}

/** Every AI provider that can be connected. */
export const PROVIDER_MARKS: Record<string, ProviderMark> = {
  'openai-codex': { mark: '◎', color: '#10a37f', how: 'browser sign-in' },
  anthropic: { mark: 'C', color: '#d97757', how: 'sign-in or API key' },
  'github-copilot': { mark: 'GH', color: '#24292f', how: 'device code' },
  'kimi-coding': { mark: 'K', color: '#1f6feb', how: 'device code' },
  meta: { mark: 'M', color: '#0866ff', how: 'device code' },
  openrouter: { mark: 'OR', color: '#6467f2', how: 'browser sign-in' },
  radius: { mark: 'R', color: '#8b5cf6', how: 'browser sign-in' },
  xai: { mark: 'X', color: '#000000', how: 'device code' },
  openai: { mark: 'O', color: '#111111', how: 'API key' },
  google: { mark: 'G', color: '#4285f4', how: 'API key' },
};

/** The provider in the id of an AI connection, `ai:<provider>:<n>`. */
export function connectionProvider(connectionId: string): string {
  return connectionId.split(':')[1] ?? '';
}

export function aiConnections(state: AccessState | null): ConnectionView[] {
  return state?.connectors.find(({ id }) => id === 'ai')?.connections ?? [];
}
