/*
 * Lists the apps that come with the program, each with a snapshot, the page that shows its main
 * view, the platform calls in its scope and an icon.
 */
import { type BuiltinApp, PackageSnapshot } from '../../platform/app-host/index.ts';
import { schedulesContracts } from '../../shared/sdk/index.ts';

/** The apps that are part of the program. Pages of the user interface show their views. */
export const BUNDLED_APPS: readonly BuiltinApp[] = [
  {
    snapshot: withoutFiles('profile', 'Profile', ['profile.read', 'profile.save']),
    trustedViews: { main: 'profile.main' },
    platformScope: [],
    icon: 'user',
  },
  {
    snapshot: withoutFiles('schedules', 'Schedules'),
    trustedViews: { main: 'schedules.main' },
    platformScope: Object.keys(schedulesContracts),
    icon: 'clock',
  },
];

/**
 * Makes a snapshot from a manifest alone, with an empty list of files. As a function declaration
 * it is hoisted, so the constant above can call it while the module loads.
 */
function withoutFiles(id: string, name: string, actions: string[] = []): PackageSnapshot {
  return new PackageSnapshot(
    id,
    { formatVersion: 2, id, name, actions, profiles: [], collections: [], views: [], scripts: [] },
    [],
  );
}
