/*
 * Turns calls on the models contract into calls on model access and on the sign-in sessions.
 * Failures of saving a key or disconnecting reach the caller as entry errors that keep their text.
 * A sign-in spans several entries: starting one gives a session id, which answering and cancelling
 * take, while messages go out through the hub.
 */
import { type Entry, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import { modelsContracts } from '../../../shared/platform-contracts/models.ts';
import type { ModelAccess } from './model-access.ts';
import type { LoginHub, ProviderLogins } from './provider-logins.ts';
import { authKinds, isAllowedProviderId, providerName } from './providers.ts';

export interface ModelsEntriesDeps {
  access: ModelAccess;
  logins: ProviderLogins;
  hub: LoginHub;
  dataDir: string;
  revealDataDir(): void;
}

const entry = entryFactory(modelsContracts, { owner: 'models' });

export function modelsPlatformEntries({ access, logins, hub, dataDir, revealDataDir }: ModelsEntriesDeps): Entry[] {
  // Asked anew at each use, so the list returned after a save or a disconnect already holds the
  // change.
  const providers = async () => ({ providers: await access.providers() });
  return [
    entry('models.providers', { read: providers }),
    entry('models.dataDir', {
      run({ reveal }) {
        if (reveal) revealDataDir();
        return { path: dataDir };
      },
    }),
    entry('models.loginStart', {
      run: ({ provider }) => {
        refuseUnknown(provider);
        // A provider whose kinds are just ['api_key'] is refused here, before a session starts.
        if (!authKinds(provider).includes('oauth')) {
          throw new EntryError('invalid_args', `${providerName(provider)} has no sign-in`);
        }
        return { sessionId: logins.start(provider) };
      },
    }),
    entry('models.loginAnswer', {
      run({ sessionId, promptId, value }) {
        logins.answer(sessionId, promptId, value);
        return {};
      },
    }),
    entry('models.loginCancel', {
      run({ sessionId }) {
        logins.cancel(sessionId);
        return {};
      },
    }),
    entry('models.loginMessages', {
      // A new listener begins with 'none', whatever was sent before; closing calls what listen
      // returned.
      open: (_args, _caller, emit) => ({ initial: { kind: 'none' }, close: hub.listen(emit) }),
    }),
    entry('models.saveApiKey', {
      run({ provider, key }) {
        refuseUnknown(provider);
        return told(async () => {
          const connectionId = await access.saveApiKey(provider, key);
          return { ...(await providers()), connectionId };
        });
      },
    }),
    entry('models.disconnect', {
      run: ({ connectionId, replacedBy }) =>
        told(async () => {
          await access.disconnect(connectionId, replacedBy);
          return providers();
        }),
    }),
  ];
}

function refuseUnknown(provider: string): void {
  if (!isAllowedProviderId(provider)) throw new EntryError('invalid_args', `Unknown provider '${provider}'`);
}

/** Passes failures on with their text: model access writes them for the user. */
async function told<Result>(run: () => Promise<Result>): Promise<Result> {
  try {
    // Without the await, a rejection would pass by the catch below and reach the caller
    // unconverted.
    return await run();
  } catch (error) {
    if (error instanceof EntryError) throw error;
    // An empty message, or a thrown value that is no Error, becomes undefined rather than an empty
    // text.
    throw new EntryError('invalid_args', (error instanceof Error && error.message) || undefined);
  }
}
