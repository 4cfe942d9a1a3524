import type { AppDefinition } from '../../../shared/sdk/index.ts';
import type { AccessConnection } from '../../access/index.ts';

/** The definition of an app that has code. */
export type PackageDefinition = Extract<AppDefinition, { formatVersion: 2 }>;

export interface PackageAsset {
  readonly key: string;
  readonly mime: string;
  readonly body: Uint8Array;
}

/** An app package, checked and unchangeable. */
export interface PackageSnapshot {
  readonly definition: PackageDefinition;
  readonly revision: string;
  readonly byteLength: number;
  keys(): string[];
  /** A copy of its own for whoever asks. */
  asset(key: string): PackageAsset | undefined;
}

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
