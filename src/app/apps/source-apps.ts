import { install as installFilesystem, type SourceFiles } from '../../capabilities/filesystem/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import type { ModuleContext } from '../../platform/context/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { seedVfsContent } from '../../platform/vfs-content/index.ts';
import type { AppSourceReview, LoadedApp } from '../../shared/sdk/index.ts';
import type { Page } from '../../shell/types.ts';

/** An app as its source files make it, checked and unchangeable. */
export interface PackageSnapshot {
  readonly revision: string;
}

/** What takes the source of apps: the reviews, and the catalog of the installed apps. */
export interface InstalledApps {
  sources: {
    review(
      snapshot: PackageSnapshot,
      path: string,
      sourceRevision: string,
      creator: string,
    ): AppSourceReview | Promise<AppSourceReview>;
  };
  catalog: {
    installSnapshot(snapshot: PackageSnapshot): Promise<LoadedApp>;
    updateSnapshot(appId: string, snapshot: PackageSnapshot, expectedInstalledRevision: string): Promise<LoadedApp>;
  };
}

export interface SourceRead {
  snapshot: PackageSnapshot;
  path: string;
  /** Of the folder: it changes with every change below it. */
  revision: string;
}

/** Installs the virtual disk, joined to the mini apps that are written on it. */
export function installSourceApps(
  ctx: ModuleContext,
  access: AccessService,
  sourcePackage: (files: SourceFiles) => PackageSnapshot = refuse,
) {
  let installed: InstalledApps | undefined;
  const apps = () => installed ?? refuse();
  const { service, seed: seedMounts } = installFilesystem(ctx, access, {
    preview: (files, path, revision, creator) => apps().sources.review(sourcePackage(files), path, revision, creator),
    load: (files) => apps().catalog.installSnapshot(sourcePackage(files)),
    update: (appId, files, expectedInstalledRevision) =>
      apps().catalog.updateSnapshot(appId, sourcePackage(files), expectedInstalledRevision),
  });

  const seedContent = () => seedVfsContent(service);
  seedContent();
  ctx.testMode?.onReset(seedContent); // after the disk's own reset, which makes the mounts anew

  return {
    service,
    /** Gives an emptied disk its mounts, guides and skills again. */
    seed() {
      seedMounts();
      seedContent();
    },
    /** The apps are installed after the disk. */
    attach(runtime: InstalledApps): void {
      installed = runtime;
    },
    /** The app whose source the folder holds now, or at the given revision. */
    readSource(path: string, revision = service.stat(path)?.revision): SourceRead {
      if (!revision) throw new EntryError('not_found');
      const { directory, files } = service.readTree(path, revision);
      return { snapshot: sourcePackage(files), path: directory.path, revision: directory.revision };
    },
  };
}

function refuse(): never {
  throw new EntryError('unavailable');
}

export interface AppViews {
  documentClosed(): Promise<void>;
}

/** Ends every app view and source preview once the document that showed them is gone. */
export function closeSourceViewsWithDocument(contents: Page | undefined, views: () => AppViews | undefined): void {
  if (!contents) return;
  const close = () => {
    views()
      ?.documentClosed()
      .catch(() => {}); // nobody is left to hear of it
  };
  contents.on('navigationStarted', ({ isMainFrame }) => {
    if (isMainFrame) close();
  });
  contents.on('rendererGone', close);
  contents.on('destroyed', close);
}
