import { createStore } from 'zustand/vanilla';
import { errorMessage } from '../../src/shared/error-message.ts';
import type { ProviderStatus } from '../../src/shared/platform-contracts/models.ts';
import { UiLogger } from '../app/ui-logger.ts';
import { callPlatform } from '../bridge/calls.ts';

const log = UiLogger('providers');

/** The AI providers with the state of the user's accounts there, as they were read last. */
export const ProviderStore = createStore<{ providers: ProviderStatus[] }>(() => ({ providers: [] }));

export async function loadProviders(): Promise<{ providers: ProviderStatus[] }> {
  try {
    const answer = await callPlatform('models.providers', {});
    ProviderStore.setState(answer, true);
    return answer;
  } catch (error) {
    log.error('load provider states failed:', errorMessage(error));
    throw error;
  }
}

/** For callers that can go on with what was known. */
export function loadProvidersQuietly(): void {
  loadProviders().catch(() => {});
}
