import { loadWorkloadImageKey } from '../../capabilities/harness/index.ts';
import { installScriptCapabilities } from '../../capabilities/scripts/index.ts';
import { readAppZip } from '../../platform/app-host/index.ts';
import type { InteractionService } from '../../platform/interactions/index.ts';
import { SandboxService } from '../../platform/sandbox/index.ts';
import { ScriptService, scriptEntries } from '../../platform/scripts/index.ts';
import type { ChromeViewHost } from '../../platform/window/index.ts';
import type { Late } from '../../shared/late.ts';
import { runAll } from '../../shared/run-all.ts';
import type { installAgents } from '../agents/install-agents.ts';
import type { AppRuns } from '../chat-tools/shell-read-slot.ts';
import type { Program } from '../start/program.ts';
import { type AppCatalogDeps, type InstalledApps, installAppCatalog } from './install-app-catalog.ts';
import { pickAppPackage } from './pick-app-package.ts';

export interface AppsDeps
  extends Pick<AppCatalogDeps, 'access' | 'collections' | 'dispatcher' | 'readSource' | 'workspace'> {
  host: ChromeViewHost;
  interactions: InteractionService;
  /** Of the values in the user's profile. */
  redactor: { redact(text: string): string };
  agents: ReturnType<typeof installAgents>;
  runs: AppRuns;
  apps: Late<InstalledApps>;
}

/** Installs the small apps, with the sandboxes in which their views and scripts run. */
export async function installApps(
  { composition, databases, entries, shell }: Program,
  { host, access, interactions, redactor, dispatcher, agents, runs, apps, ...deps }: AppsDeps,
) {
  const { execution } = agents;
  const available = (appId: string) => access.available(appId);
  const sandbox = new SandboxService({
    shell,
    dispatcher,
    available,
    host,
    onViewAttached: () => host.railOverlay.raise(),
  });
  const scripts = new ScriptService({
    db: databases.chat,
    key: loadWorkloadImageKey(databases.chat),
    interactions,
    sandbox,
    children: execution,
    available,
    onAccessChange: (listener) => access.onChange(listener),
    redact: (text) => redactor.redact(text),
  });
  runs.script.current = scripts;
  const { resources, bindScheduler } = installScriptCapabilities(entries.cap, scripts, access);
  entries.platform.register(scriptEntries(scripts));
  const pickPackage = () => pickAppPackage(shell.boxes, host.window, readAppZip);
  const catalogDeps = { ...deps, access, dispatcher, execution, scripts, sandbox, resources, pickPackage };
  const installed = await composition.install(
    'app-host',
    () => installAppCatalog({ ...catalogDeps, db: databases.apps, entries: entries.platform }),
    {
      close: (it) => runAll([() => it.close(), () => scripts.close(), () => agents.close(), () => sandbox.close()]),
    },
  );
  bindScheduler(installed.scheduler);
  apps.current = installed;
  return installed;
}
