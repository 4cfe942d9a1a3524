import type { AccessState, ConnectionView } from '../../src/shared/access-state.ts';
import type { AuthKind, ProviderStatus } from '../../src/shared/platform-contracts/models.ts';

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

/** A provider as the user finds it where accounts are added. */
export interface ProviderRow {
  providerId: string;
  name: string;
  how: string;
  /** The accounts that are connected. */
  count: number;
  kinds: AuthKind[];
  /** With a menu where there is more than one way to connect. */
  button: 'connect' | 'connect-menu' | 'add' | 'add-menu';
}

export function providerRows(state: AccessState | null, providers: ProviderStatus[]): ProviderRow[] {
  const connections = aiConnections(state);
  return providers.map(({ id, name, authKinds: kinds }) => {
    const count = connections.filter((it) => connectionProvider(it.id) === id).length;
    const how = ['AI', PROVIDER_MARKS[id]?.how, count > 0 && `${count} connected`].filter(Boolean).join(' · ');
    const action = count > 0 ? 'add' : 'connect';
    return { providerId: id, name, how, count, kinds, button: kinds.length > 1 ? `${action}-menu` : action };
  });
}
