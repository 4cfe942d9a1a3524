/*
 * Builds the registry entries with which an app or agent gets a description of apps and has the
 * files of a folder previewed, loaded or put in place of an installed app. The three that take a
 * path read the tree at the revision the caller expects and pass its files to the port, along with
 * what `callingApp` gives for the caller. No state is kept between calls.
 */
import { callingApp, type Entry, entryFactory } from '../../../platform/registry/index.ts';
import type { VfsTree, VirtualFileSystem } from '../../../platform/vfs/index.ts';
import { type AppSourceReview, appsContracts, type LoadedApp } from '../../../shared/sdk/index.ts';
import { describeApps } from './describe-apps.ts';
import { mountAccess } from './mount-access.ts';

/** The files of one folder at one revision. */
export type SourceFiles = VfsTree['files'];

/** Hands the source of apps to whatever reviews, installs and runs them. */
export interface SourceAppPort {
  preview(
    files: SourceFiles,
    path: string,
    revision: string,
    creator: string,
  ): AppSourceReview | Promise<AppSourceReview>;
  load(files: SourceFiles, loader: string): Promise<LoadedApp>;
  /**
   * Two revisions are in play: that of the folder has been used up by `readTree`, and
   * `expectedInstalledRevision` speaks of the app that is being replaced.
   */
  update(appId: string, files: SourceFiles, expectedInstalledRevision: string, loader: string): Promise<LoadedApp>;
}

const entry = entryFactory(appsContracts, {
  owner: 'filesystem',
  sandbox: ['app-view', 'app-script'],
  admit: callingApp,
});

/** Through these an app or the agent learns to write an app, has its source reviewed, and installs it. */
export function sourceAppEntries(fs: Pick<VirtualFileSystem, 'readTree'>, port: SourceAppPort): Entry[] {
  return [
    entry('apps.describe', { appScoped: true, read: () => describeApps() }),
    entry('apps.preview', {
      access: mountAccess('fs.read'),
      run({ path, expectedRevision }, caller) {
        const creator = callingApp(caller);
        const { directory, files } = fs.readTree(path, expectedRevision);
        // Path and revision come from the tree that was read, not from the request, so they belong
        // to the same read as the files.
        return port.preview(files, directory.path, directory.revision, creator);
      },
    }),
    entry('apps.load', {
      access: mountAccess('fs.loadApp'),
      run: ({ path, expectedRevision }, caller) =>
        port.load(fs.readTree(path, expectedRevision).files, callingApp(caller)),
    }),
    entry('apps.update', {
      access: mountAccess('fs.loadApp'),
      run({ appId, path, expectedRevision, expectedInstalledRevision }, caller) {
        const { files } = fs.readTree(path, expectedRevision);
        return port.update(appId, files, expectedInstalledRevision, callingApp(caller));
      },
    }),
  ];
}
