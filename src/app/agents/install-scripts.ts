/*
 * Builds the sandboxes and the script service on top of them, then registers the entries for the
 * user interface and the capabilities for apps. The order follows the needs: the script service
 * takes the sandbox, and the capabilities take the script service. The execution is passed in as
 * the maker of a script's child runs, so it must exist before this is called.
 */
import { type AppExecutionService, loadWorkloadImageKey } from '../../capabilities/harness/index.ts';
import { installScriptCapabilities } from '../../capabilities/scripts/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import type { DesktopDispatcher } from '../../platform/ingress/ipc/index.ts';
import type { InteractionService } from '../../platform/interactions/index.ts';
import { SandboxService } from '../../platform/sandbox/index.ts';
import { ScriptService, scriptEntries } from '../../platform/scripts/index.ts';
import { type ChromeViewHost, offerEditMenu } from '../../platform/window/index.ts';
import type { Page } from '../../shell/types.ts';
import type { AppRuns } from '../chat-tools/shell-read-slot.ts';
import type { Program } from '../start/program.ts';

export interface ScriptsDeps {
  host: ChromeViewHost;
  access: AccessService;
  dispatcher: DesktopDispatcher;
  interactions: InteractionService;
  /** Of the values in the user's profile. */
  redactor: { redact(text: string): string };
  execution: AppExecutionService;
  runs: AppRuns;
}

/** Lets apps run scripts. Each has a sandbox of its own, as the views of apps do. */
export function installScripts(
  { databases, entries, shell }: Program,
  { host, access, dispatcher, interactions, redactor, execution, runs }: ScriptsDeps,
) {
  const available = (appId: string) => access.available(appId);
  // Runs for each page that the sandbox attaches. Raising the rail overlay again keeps it above a
  // view that has just been added.
  const onViewAttached = (page: Page) => {
    host.railOverlay.raise();
    offerEditMenu(shell, host.window, page);
  };
  const sandbox = new SandboxService({ shell, dispatcher, available, host, onViewAttached });
  // Its key comes from the same chat database as the key of the interaction service, so both work
  // with one key.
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
  // Closes the circle with the execution, which looks up a script's liveness and deadline here.
  // While the slot is empty, each script counts as not live.
  runs.script.current = scripts;
  entries.platform.register(scriptEntries(scripts));
  return { sandbox, scripts, scriptCapabilities: installScriptCapabilities(entries.cap, scripts, access) };
}
