import type { AppDefinition } from '../../../shared/sdk/index.ts';
import type { Page, Rectangle } from '../../../shell/types.ts';
import type { AccessConnection } from '../../access/index.ts';
import type { PackageSnapshot } from './package-snapshot.ts';

/** What the host of the apps asks of each module that keeps something for every app. */
export interface AppHostService {
  /** Throws what the module could not host. Changes nothing. */
  validate(definition: AppDefinition, snapshot?: PackageSnapshot): void;
  /** Whether work of the app has to end before it may be registered again. */
  busy(appId: string): boolean;
  register(definition: AppDefinition, revision: string, snapshot?: PackageSnapshot): AppServiceHandle;
  /** The connections that the module owns for the app. */
  connections?(definition: AppDefinition): AccessConnection[];
}

export interface AppServiceHandle {
  /** Ends the app's work in the module. */
  stop(): Promise<void>;
  unregister(): void;
}

/** The sandboxes in which the views of apps run. */
export interface ViewSandboxes extends Pick<AppHostService, 'register'> {
  /** The view is ready, and hidden. */
  open(appId: string, viewName: string): Promise<{ viewId: string }>;
  layout(viewId: string, bounds: Rectangle, visible: boolean): void;
  closeView(viewId: string): Promise<void>;
  /** Also those that open now. */
  closeViews(): Promise<void>;
  /** Null once the view is gone. */
  contents(viewId: string): Page | null;
}
