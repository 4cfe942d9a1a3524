import type { AppSettings } from '../../../shared/interface/app-settings.ts';
import type { WorkspaceResource, WorkspaceSnapshot } from '../../../shared/platform-contracts/workspace.ts';
import type { UiCommandBridge } from './ui-command-bridge.ts';

/** The workspaces as the agent may use them. */
export interface AppControlWorkspace {
  snapshot(key: string): WorkspaceSnapshot;
  select(input: { key: string; resourceId: string }): void;
  resource(key: string, id: string): WorkspaceResource | null;
  /** Removes the resource for good. */
  closeResource(key: string, resourceId: string): void;
  openPage(input: {
    key: string;
    url: string;
    contextResourceId: string | null;
    requestId: string;
  }): Promise<WorkspaceResource>;
}

export interface AppControlSettings {
  read(): AppSettings;
}

/** What the tools of one chat run act on. */
export interface AppControlRun {
  workspaceKey: string;
  runId: string;
  ui: UiCommandBridge;
  workspace: AppControlWorkspace;
  settings: AppControlSettings;
  signal: AbortSignal;
  allowLocalPages: boolean;
}
