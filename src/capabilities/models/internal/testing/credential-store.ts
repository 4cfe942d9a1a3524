import type { Credential, OAuthCredential } from '@earendil-works/pi-ai';
import { aiConnectionId } from '../connection-id.ts';
import type { CredentialStore } from '../credential-store.ts';

/** Connected from the start and again once all data is deleted, so that a run finds a model without a sign-in. */
export const BASELINE_CONNECTION = aiConnectionId('openai-codex', 1);

export interface TestModeCredentialStore extends CredentialStore {
  /** Always empty: nothing in memory can be damaged. */
  unavailable(): string[];
}

export function createTestModeCredentialStore(): TestModeCredentialStore {
  const credentials = new Map<string, Credential>();
  const clearAll = () => {
    credentials.clear();
    credentials.set(BASELINE_CONNECTION, lastingCredential('test access', 'test refresh'));
  };
  clearAll();
  return {
    async read(connectionId) {
      return credentials.get(connectionId);
    },
    async list(connectionIds) {
      return connectionIds.flatMap((connectionId) => {
        const credential = credentials.get(connectionId);
        return credential ? [{ connectionId, type: credential.type }] : [];
      });
    },
    async modify(connectionId, change) {
      const current = credentials.get(connectionId);
      const next = await change(current);
      if (next) credentials.set(connectionId, next);
      return next ?? current;
    },
    async delete(connectionId) {
      credentials.delete(connectionId);
    },
    unavailable: () => [],
    clearAll,
    deleteUnlisted(keep) {
      for (const id of credentials.keys()) if (!keep.includes(id)) credentials.delete(id);
    },
  };
}

/** A sign-in that never expires. */
export function lastingCredential(access: string, refresh: string): OAuthCredential {
  return { type: 'oauth', access, refresh, expires: Number.MAX_SAFE_INTEGER };
}
