import type { RemoteAccessSlot } from '../../platform/ingress/remote/index.ts';
import type { EntryRegistry } from '../../platform/registry/index.ts';
import type { Shell } from '../../shell/types.ts';
import type { Databases } from '../settings/delete-all-data.ts';
import type { Composition } from './composition.ts';
import type { PlatformWiring, StartedLogging } from './platform-wiring.ts';

/** What there is before the first module that is installed on it. */
export interface Program extends Omit<PlatformWiring, 'databases'>, Pick<StartedLogging, 'fileSink'> {
  shell: Shell;
  /** The user interface comes from the development server. */
  isDev: boolean;
  composition: Composition;
  entries: { platform: EntryRegistry; cap: EntryRegistry };
  /** Open. */
  databases: Databases;
  remoteAccess: RemoteAccessSlot;
}
