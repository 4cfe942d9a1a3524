import type { AccessService } from '../../../../platform/access/index.ts';
import type { TestModeRegistrar } from '../../../../platform/context/index.ts';
import type { ScopedSettings } from '../../../../platform/db/index.ts';
import { AI_CONNECTOR } from '../../connector.ts';
import { ConnectionModels } from '../connection-models.ts';
import { ModelAccess, newConnection } from '../model-access.ts';
import type { ModelsFactory } from '../provider-library.ts';
import { BASELINE_CONNECTION, createTestModeCredentialStore, lastingCredential } from './credential-store.ts';
import { createScriptedLogin, type LoginScript } from './scripted-login.ts';

/** The real model access over credentials in memory and a sign-in that the test driver scripts. */
export function testModeModelAccess(
  registrar: TestModeRegistrar,
  { access, factory, settings }: { access: AccessService; factory: ModelsFactory; settings: ScopedSettings },
): ModelAccess {
  const store = createTestModeCredentialStore();
  const login = createScriptedLogin(store);
  const models = new ConnectionModels(factory, store);
  const modelAccess = new ModelAccess({ models, store, access, settings, runLogin: login.run });

  addBaseline(access);
  // Who deletes everything in the demo begins as a new user, and connects an account.
  if (process.env.ZIVRA_DEMO !== '1') access.onReset(() => addBaseline(access));
  // Runs after the baseline is added and covers it too, so each AI connection listed at this point
  // has a credential.
  for (const { id } of access.connections(AI_CONNECTOR.id)) {
    void store.modify(id, async () => lastingCredential('test access', 'test refresh')); // an earlier run forgot it
  }
  registrar.handle('test:set_provider_login_script', (_sender, script) =>
    login.setScript(script as LoginScript | null | undefined),
  );
  // Called without an argument, `setScript` returns to the default script, so one test's script
  // does not reach the next.
  registrar.onReset(() => {
    modelAccess.clear();
    login.setScript();
  });
  return modelAccess;
}

function addBaseline(access: AccessService): void {
  // The connection may be listed already, and adding it again is avoided.
  if (access.connections(AI_CONNECTOR.id).some(({ id }) => id === BASELINE_CONNECTION)) return;
  access.addConnection(newConnection(BASELINE_CONNECTION, 'oauth', { account: null, plan: null }));
}
