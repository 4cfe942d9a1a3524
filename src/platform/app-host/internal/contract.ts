import type { AppDefinition } from '../../../shared/sdk/index.ts';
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
