/**
 * Loaded into the program before anything else, it plays what a release has around it: an AI provider, whose model is the
 * assistant of the demo, and the service for phones at `PHONE_SERVICE`.
 */
import { registerHooks } from 'node:module';
import type { CredentialStore } from '@earendil-works/pi-ai';
import { demoTalk } from '../src/app/test-mode/demo-talk.ts';
import { answer, scriptedModel } from '../src/capabilities/harness/testing.ts';
import * as library from '../src/capabilities/models/internal/provider-library.ts';
import * as config from '../src/platform/config/internal/app-config.ts';

export * from '../src/capabilities/models/internal/provider-library.ts';
export * from '../src/platform/config/internal/app-config.ts';

registerHooks({
  resolve: (specifier, context, next) =>
    /\/(provider-library|app-config)\.ts$/.test(specifier) && context.parentURL !== import.meta.url
      ? { url: import.meta.url, shortCircuit: true }
      : next(specifier, context),
});

export function loadModelsFactory(): library.ModelsFactory {
  const factory = library.loadModelsFactory();
  return (providerId: string, credentials: CredentialStore) => {
    const models = factory(providerId, credentials);
    models.streamSimple = (_model, context, options) => {
      const { model, models: played, answers } = scriptedModel();
      answers(answer(...demoTalk(context).content));
      return played.streamSimple(model, context, options);
    };
    return models;
  };
}

export function getAppConfig(isPackaged: boolean): config.AppConfig {
  const real = config.getAppConfig(isPackaged);
  const service = { environment: 'development', accessApiUrl: process.env.PHONE_SERVICE! } as const;
  return { ...real, remoteAccess: { ...real.remoteAccess, ...service }, liveView: true };
}
