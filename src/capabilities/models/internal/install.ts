/*
 * Builds model access over its credential store, removes leftovers, then ties sign-ins to the hub
 * and registers the platform entries. The caller gets model access and a way to wipe the
 * credentials. Test mode takes another model access and returns before the encrypted store is
 * created.
 */
import type { AccessService } from '../../../platform/access/index.ts';
import type { ModuleContext } from '../../../platform/context/index.ts';
import type { SecretStore } from '../../../platform/secrets/index.ts';
import { ConnectionModels } from './connection-models.ts';
import { createEncryptedCredentialStore } from './credential-store.ts';
import { modelsPlatformEntries } from './entries.ts';
import { ModelAccess } from './model-access.ts';
import { loadModelsFactory } from './provider-library.ts';
import { LoginHub, ProviderLogins } from './provider-logins.ts';

export interface ModelsDeps {
  access: AccessService;
  secrets: SecretStore;
  /** Opens the page of a sign-in in the default browser. */
  openExternal(url: string): void;
  /** The folder of the user's data. */
  dataDir: string;
  /** Shows it in the file manager. */
  revealDataDir(): void;
}

export interface ModelsModule {
  access: ModelAccess;
  clearCredentials(): void;
}

export async function install(ctx: ModuleContext, deps: ModelsDeps): Promise<ModelsModule> {
  const access = await createModelAccess(ctx, deps);
  // Must come before the entries are registered: a sign-in stores its credential before its
  // connection exists, and this sweep would delete it.
  access.removeOldConnections((text) => ctx.log.warn(text));
  const hub = new LoginHub();
  const logins = new ProviderLogins({
    login: (providerId, interaction) => access.login(providerId, interaction),
    send: (message) => hub.emit(message),
    openExternal: deps.openExternal,
  });
  // The spread comes first because deps.access is access control, which model access has to
  // override here.
  ctx.entries.platform.register(modelsPlatformEntries({ ...deps, access, logins, hub }));
  return { access, clearCredentials: () => access.clear() };
}

async function createModelAccess(ctx: ModuleContext, { access, secrets, dataDir }: ModelsDeps): Promise<ModelAccess> {
  const factory = loadModelsFactory();
  const { settings } = ctx.db;
  if (ctx.testMode) {
    const { testModeModelAccess } = await import('./testing/model-access.ts');
    return testModeModelAccess(ctx.testMode, { access, factory, settings });
  }
  const store = createEncryptedCredentialStore(dataDir, secrets);
  // Both get the same store: its write queue and unwritten refreshes live in memory, so a second
  // one would not know them.
  return new ModelAccess({ models: new ConnectionModels(factory, store), store, access, settings });
}
