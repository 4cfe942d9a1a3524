import type { ModuleContext } from '../../../platform/context/index.ts';
import type { RunPrivacy, RunResource } from '../../../platform/tool-base/index.ts';
import type { AppControlRun, AppControlSettings, AppControlWorkspace } from './app-control-run.ts';
import { appControlPlatformEntries } from './entries.ts';
import { UiCommandBridge } from './ui-command-bridge.ts';
import { UiCommandHub } from './ui-command-hub.ts';

export interface AppControlDeps {
  workspace: AppControlWorkspace;
  settings: AppControlSettings;
}

export function install({ entries, testMode }: ModuleContext, { workspace, settings }: AppControlDeps) {
  const hub = new UiCommandHub();
  const ui = new UiCommandBridge((command) => hub.send(command));
  entries.platform.register(appControlPlatformEntries(hub, ui));
  const allowLocalPages = testMode !== null;

  return {
    /** What the tools of one chat run need in its tool context. */
    runRequest(workspaceKey: string, privacy: RunPrivacy, signal: AbortSignal, runId: string): RunResource {
      const appControl: AppControlRun = { workspaceKey, runId, ui, workspace, settings, signal, allowLocalPages };
      return { key: 'app-control', exclusive: false, context: { appControl, appControlPrivacy: privacy } };
    },
  };
}
