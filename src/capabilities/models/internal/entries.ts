import { type Entry, EntryError, entryFactory } from '../../../platform/registry/index.ts';
import type { PlatformEntries } from '../../../shared/bridge/platform-entries.ts';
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

const entry = entryFactory<PlatformEntries>();

export function modelsPlatformEntries({ access, logins, hub, dataDir, revealDataDir }: ModelsEntriesDeps): Entry[] {
  const owner = 'models';
  const providers = async () => ({ providers: await access.providers() });
  return [
    entry('models.providers', { ...modelsContracts['models.providers'], kind: 'read', owner, read: providers }),
    entry('models.dataDir', {
      ...modelsContracts['models.dataDir'],
      kind: 'mutate',
      owner,
      run({ reveal }) {
        if (reveal) revealDataDir();
        return { path: dataDir };
      },
    }),
    entry('models.loginStart', {
      ...modelsContracts['models.loginStart'],
      kind: 'mutate',
      owner,
      run: ({ provider }) => {
        refuseUnknown(provider);
        if (!authKinds(provider).includes('oauth')) {
          throw new EntryError('invalid_args', `${providerName(provider)} has no sign-in`);
        }
        return { sessionId: logins.start(provider) };
      },
    }),
    entry('models.loginAnswer', {
      ...modelsContracts['models.loginAnswer'],
      kind: 'mutate',
      owner,
      run({ sessionId, promptId, value }) {
        logins.answer(sessionId, promptId, value);
        return {};
      },
    }),
    entry('models.loginCancel', {
      ...modelsContracts['models.loginCancel'],
      kind: 'mutate',
      owner,
      run({ sessionId }) {
        logins.cancel(sessionId);
        return {};
      },
    }),
    entry('models.loginMessages', {
      ...modelsContracts['models.loginMessages'],
      kind: 'subscribe',
      owner,
      open: (_args, _caller, emit) => ({ initial: { kind: 'none' }, close: hub.listen(emit) }),
    }),
    entry('models.saveApiKey', {
      ...modelsContracts['models.saveApiKey'],
      kind: 'mutate',
      owner,
      run({ provider, key }) {
        refuseUnknown(provider);
        return told(async () => {
          await access.saveApiKey(provider, key);
          return providers();
        });
      },
    }),
    entry('models.disconnect', {
      ...modelsContracts['models.disconnect'],
      kind: 'mutate',
      owner,
      run: ({ connectionId }) =>
        told(async () => {
          await access.disconnect(connectionId);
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
    return await run();
  } catch (error) {
    if (error instanceof EntryError) throw error;
    throw new EntryError('invalid_args', (error instanceof Error && error.message) || undefined);
  }
}
