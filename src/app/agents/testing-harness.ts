/*
 * Opens a harness for tests with the program's own wiring, but on a shell in memory and with a
 * single model. The platform gives the databases, the composition installs access and then the
 * harness, and a connection is added for the model in between. The databases lie in the given
 * folder, so opening it again after disposal continues with the same data. Each harness must be
 * disposed of, or its files stay open.
 */
import { install as installHarness } from '../../capabilities/harness/index.ts';
import { type AccessService, install as installAccess } from '../../platform/access/index.ts';
import type { DbConnection } from '../../platform/db/index.ts';
import { createLogger } from '../../platform/logging/index.ts';
import { EntryRegistry } from '../../platform/registry/index.ts';
import { formatModelRef } from '../../shared/models/model-ref.ts';
import { createMemoryShell } from '../../shell/memory/index.ts';
import { ACCESS_REGISTRATION } from '../access-registration.ts';
import { CLOSE_LIMIT_MS, Composition } from '../start/composition.ts';
import { type DatabaseName, wirePlatform } from '../start/platform-wiring.ts';

type HarnessDeps = Parameters<typeof installHarness>[1];
type Model = Awaited<ReturnType<HarnessDeps['models']['resolve']>>;

export interface TestHarness extends AsyncDisposable {
  harness: ReturnType<typeof installHarness>;
  access: AccessService;
  databases: Record<DatabaseName, DbConnection>;
  resolveDbKeyHex(): string | null;
  entries: { platform: EntryRegistry; cap: EntryRegistry };
}

/** The app whose runs these tests make. */
export const TEST_APP = { id: 'notes', name: 'Notes', description: '', connectors: ['ai', 'browser'] };

/**
 * The installed harness over the encrypted files of a folder, as a start of the program makes it. Its user has one AI
 * connection with one model.
 */
export async function openHarness(
  userData: string,
  model: Model,
  {
    resolve = async () => model,
    redactor = { redact: (text) => text, restore: (text) => text },
  }: { resolve?: HarnessDeps['models']['resolve']; redactor?: HarnessDeps['redactor'] } = {},
): Promise<TestHarness> {
  // All three folders are the one given, so everything a test writes stays in its own folder.
  const shell = createMemoryShell({ folders: { userData, temp: userData, crashes: userData } });
  const { databases, resolveDbKeyHex } = wirePlatform(shell, false);
  const { zivra, chat, apps } = databases;
  const entries = { platform: new EntryRegistry(), cap: new EntryRegistry() };
  // Runs without the test mode of the composition. The databases are passed as functions, which
  // fetch the open connection when it is needed.
  const composition = new Composition({
    order: ['access', 'harness'],
    entries,
    testMode: false,
    databases: { zivra: () => zivra.get(), chat: () => chat.get(), apps: () => apps.get() },
    ipc: shell.ipc,
    closeLimitMs: CLOSE_LIMIT_MS,
    log: createLogger('main'),
  });
  const access = await composition.install('access', (ctx) =>
    installAccess(ctx, { registration: ACCESS_REGISTRATION }),
  );
  access.register({ apps: [TEST_APP] });
  const { connection, modelId } = model;
  // A folder used before may already hold the connection from its earlier opening. Adding it only
  // when it is missing lets a test close the harness and open it again.
  if (!access.connections('ai').some(({ id }) => id === connection)) {
    access.addConnection({ id: connection, connectorId: 'ai', name: 'AI', owner: 'user', ref: 'ai', isDefault: true });
  }
  const ref = formatModelRef(model);
  // `resolve` may be replaced by a test, for instance to fail or to change the model, while the
  // list of models still offers the same single one.
  const models = {
    resolve,
    workloadModels: async () => [{ connection, label: 'AI', models: [{ ref, id: modelId, name: modelId }] }],
  };
  // Only the harness is given a way to close here; `composition.close()` makes use of it on
  // disposal.
  const harness = await composition.install(
    'harness',
    (ctx) => installHarness(ctx, { resolveDbKeyHex, models, redactor, profiles: [], access }),
    { close: (installed) => installed.close() },
  );
  return {
    harness,
    access,
    databases,
    resolveDbKeyHex,
    entries,
    async [Symbol.asyncDispose]() {
      // The installed parts work on the databases, so the files close only after the composition
      // has ended.
      await composition.close();
      for (const file of [apps, chat, zivra]) file.close();
    },
  };
}
