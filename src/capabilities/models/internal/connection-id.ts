import { isAllowedProviderId } from './providers.ts';

const AI_CONNECTION_ID = /^ai:([a-z0-9-]+):([1-9][0-9]*)$/;

export function aiConnectionId(provider: string, n: number): string {
  return `ai:${provider}:${n}`;
}

export function parseAiConnectionId(id: string): { provider: string; n: number } | undefined {
  const [, provider, n] = AI_CONNECTION_ID.exec(id) ?? [];
  return isAllowedProviderId(provider) ? { provider, n: Number(n) } : undefined;
}

export function requireAiConnectionId(id: string): { provider: string; n: number } {
  const parsed = parseAiConnectionId(id);
  if (!parsed) throw new Error(`'${id}' is not an AI connection`);
  return parsed;
}

/** Safe on every file system, since provider ids hold only lower-case letters, digits and dashes. */
export function credentialFileName(id: string): string {
  return `${id.replaceAll(':', '_')}.bin`;
}
