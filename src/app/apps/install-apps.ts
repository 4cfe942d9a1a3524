/*
 * Installs the app catalog in the composition as 'app-host', then links it back to the agents and
 * models that were built before it. The two Late holders, apps and previews, are filled only after
 * the install has succeeded, so whoever holds them must cope with their being empty until then.
 */
import type { ChromeViewHost } from '../../platform/window/index.ts';
import type { Late } from '../../shared/late.ts';
import { runAll } from '../../shared/run-all.ts';
import type { installAgents } from '../agents/install-agents.ts';
import type { installModels } from '../agents/install-models.ts';
import { ChatAppPreviews } from '../chat-tools/chat-app-previews.ts';
import type { Program } from '../start/program.ts';
import { type AppCatalogDeps, type InstalledApps, installAppCatalog } from './install-app-catalog.ts';
import { pickAppPackage } from './pick-app-package.ts';

export interface AppsDeps
  extends Pick<AppCatalogDeps, 'access' | 'collections' | 'dispatcher' | 'readSource' | 'workspace'> {
  host: ChromeViewHost;
  agents: ReturnType<typeof installAgents>;
  models: Awaited<ReturnType<typeof installModels>>['access'];
  apps: Late<InstalledApps>;
  previews: Late<ChatAppPreviews>;
}

/** Installs the small apps. They end before whatever runs their agents and scripts. */
export async function installApps(
  { composition, databases, entries, shell }: Program,
  { host, agents, models, apps, previews, ...deps }: AppsDeps,
): Promise<InstalledApps> {
  const { execution, scripts, sandbox, scriptCapabilities } = agents;
  // The closer passed along ends the agents too, not just the catalog. It looks up the previews
  // when it runs, because they are made only after this install and may not exist yet.
  const installed = await composition.install(
    'app-host',
    () =>
      installAppCatalog({
        ...deps,
        execution,
        scripts,
        sandbox,
        resources: scriptCapabilities.resources,
        db: databases.apps,
        entries: entries.platform,
        pickPackage: () => pickAppPackage(shell.boxes, host.window),
      }),
    { close: (it) => runAll([() => previews.current?.close(), () => it.close(), () => agents.close()]) },
  );
  // The catalog needs the agents' execution and scripts, and the scheduler comes out of the
  // catalog, so this link can be made only now.
  scriptCapabilities.bindScheduler(installed.scheduler);
  models.onReplace((replaced) => {
    installed.scheduler.replaceModels(replaced);
    agents.chat.replaceModels(replaced);
  });
  apps.current = installed;
  previews.current = new ChatAppPreviews({ ...deps, sandbox, sources: installed.sources });
  return installed;
}
