import type { AuthContext, CredentialStore, Models, Provider } from '@earendil-works/pi-ai';
import { builtinModels, builtinProviders } from '@earendil-works/pi-ai/providers/all';
import { errorMessage } from '../../../shared/error-message.ts';
import { ALLOWED_PROVIDERS } from './providers.ts';

/** Makes the registry of one provider, which reads and writes its credential through the given store only. */
export type ModelsFactory = (providerId: string, credentials: CredentialStore) => Models;

/** Longer than any word, shorter than any token. */
const TOKEN = /[\w.~+=-]{32,}/g;
const PAID_TOKENS = 32_000;
const MAX_FAILURE_LENGTH = 300;
/** A run's failure is read by the program as well, which looks for signs in it. */
const MAX_ANSWER_FAILURE_LENGTH = 4_000;
/** In Google's name of a limit, by which the program knows how long to wait. */
const LIMIT_NAME = /Per(?:Minute|Day)/;

export const UNREACHED = 'The provider could not be reached. Check your connection, then try again.';

/** Only what the user has saved counts: no key in the environment or in a file ever takes effect. */
const NOTHING_AROUND: AuthContext = {
  env: async () => undefined,
  fileExists: async () => false,
};

/**
 * Throws when the library lacks one of the sign-ins that the system offers. The library itself has loaded with the rest
 * of the program, while the engine booted: from here on, every millisecond would hold up the window. Its main entry
 * would load every wire protocol as well.
 */
export function loadModelsFactory(): ModelsFactory {
  selectProviders(builtinProviders());
  return (providerId, credentials) => {
    const models = builtinModels({ credentials, authContext: NOTHING_AROUND });
    const provider = selectProviders(models.getProviders()).find(({ id }) => id === providerId)!;
    models.clearProviders();
    models.setProvider(withShorterAnswers(provider));
    return models;
  };
}

/** OpenRouter refuses every request whose longest possible answer the user's balance could not pay. */
function withShorterAnswers(provider: Provider): Provider {
  if (provider.id !== 'openrouter') return provider;
  const shorter = provider.getModels().map((it) => ({ ...it, maxTokens: Math.min(it.maxTokens, PAID_TOKENS) }));
  return { ...provider, getModels: () => shorter };
}

export function selectProviders(builtin: readonly Provider[]): Provider[] {
  return ALLOWED_PROVIDERS.map(({ id, authKinds }) => {
    const provider = builtin.find((it) => it.id === id);
    if (authKinds.includes('oauth') && !provider?.auth.oauth) {
      throw new Error(`the provider library no longer provides the OAuth login of ${id}`);
    }
    if (authKinds.includes('api_key') && !provider?.auth.apiKey?.login) {
      throw new Error(`the provider library no longer provides the API key login of ${id}`);
    }
    return provider!;
  });
}

/** Whether a sign-in could not be refreshed, be it that the provider refused or that it was not reached. */
export function isSignInFailure(error: unknown): boolean {
  return codeOf(error) === 'oauth';
}

/**
 * A failure of the library as others may see it. The library quotes whole answers of a provider, with the tokens that
 * they hold, adds its stack, and wraps what the credential store says.
 */
export function publicFailure(error: unknown): unknown {
  if (codeOf(error) === 'auth' && error instanceof Error && error.cause) return publicFailure(error.cause);
  // What `fetch` fails with when nobody answers; its own text says only that it failed.
  if (error instanceof TypeError && error.cause) {
    return new Error(UNREACHED);
  }
  if (codeOf(error) === 'EADDRINUSE') {
    return new Error('Another program holds the port that this sign-in needs. Close it, then try again.');
  }
  const message = errorMessage(error);
  const [firstLine = ''] = message.split('\n', 1);
  const shown = firstLine.replaceAll(TOKEN, '…').slice(0, MAX_FAILURE_LENGTH);
  return shown === message ? error : new Error(shown);
}

/** What a provider said instead of an answer, for the log and the conversation: it may quote the key and the request. */
export function withoutSecrets(text: string, secret: string): string {
  const hidden = secret ? text.replaceAll(secret, '…') : text;
  const shown = hidden.replaceAll(TOKEN, (it) => (LIMIT_NAME.test(it) ? it : '…'));
  return shown.slice(0, MAX_ANSWER_FAILURE_LENGTH);
}

function codeOf(error: unknown): unknown {
  return error instanceof Error && 'code' in error ? error.code : undefined;
}
