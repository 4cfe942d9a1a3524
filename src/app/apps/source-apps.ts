import { install as installFilesystem } from '../../capabilities/filesystem/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import { type PackageSnapshot, sourcePackage } from '../../platform/app-host/index.ts';
import type { ModuleContext } from '../../platform/context/index.ts';
import type { ViewContext } from '../../platform/ingress/ipc/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { seedVfsContent } from '../../platform/vfs-content/index.ts';
import type { Late } from '../../shared/late.ts';
import type { AppSourceReview, LoadedApp } from '../../shared/sdk/index.ts';
import type { Page } from '../../shell/types.ts';

/** The mini apps, as what is made before them needs them. */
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
  views: {
    /** Of an open view. */
    context(viewId: string): ViewContext | null;
    documentClosed(): Promise<void>;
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
  installed: Late<Pick<InstalledApps, 'sources' | 'catalog'>>,
) {
  const apps = () => installed.current ?? refuse();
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

/** Ends every app view and source preview once the document that showed them is gone. */
export function closeSourceViewsWithDocument(
  contents: Page,
  apps: Late<{ views: Pick<InstalledApps['views'], 'documentClosed'> }>,
): void {
  const close = () => {
    apps.current?.views.documentClosed().catch(() => {}); // nobody is left to hear of it
  };
  contents.on('navigationStarted', ({ isMainFrame }) => {
    if (isMainFrame) close();
  });
  contents.on('rendererGone', close);
  contents.on('destroyed', close);
}
