import { install as installFilesystem } from '../../capabilities/filesystem/index.ts';
import type { AccessService } from '../../platform/access/index.ts';
import {
  type AppCatalog,
  type AppSourceReviews,
  type AppViews,
  type PackageSnapshot,
  type SourceRead,
  sourcePackage,
} from '../../platform/app-host/index.ts';
import { CHAT_APP_ID } from '../../platform/chat/index.ts';
import type { ModuleContext } from '../../platform/context/index.ts';
import { EntryError } from '../../platform/registry/index.ts';
import { seedVfsContent } from '../../platform/vfs-content/index.ts';
import type { Late } from '../../shared/late.ts';
import type { AppSummary } from '../../shared/platform-contracts/apps.ts';
import type { Page } from '../../shell/types.ts';

/** What is written on the virtual disk can become one of the small apps. */
export interface SourceApps {
  sources: Pick<AppSourceReviews, 'review' | 'settle'>;
  catalog: Pick<AppCatalog, 'installSnapshot' | 'updateSnapshot'>;
}

/** Installs the virtual disk, joined to the mini apps that are written on it. */
export function installSourceApps(ctx: ModuleContext, access: AccessService, installed: Late<SourceApps>) {
  const apps = () => installed.current ?? refuse();
  const settled = async (app: AppSummary) => {
    await apps().sources.settle(app.revision);
    return app;
  };
  const { service, seed: seedMounts } = installFilesystem(ctx, access, {
    preview: (files, path, revision, creator) => apps().sources.review(writtenPackage(files), path, revision, creator),
    load: async (files, loader) =>
      settled(await apps().catalog.installSnapshot(writtenPackage(files), { loadedBy: loadingApp(loader) })),
    update: async (appId, files, expectedRevision, loader) => {
      const options = { expectedRevision, loadedBy: loadingApp(loader) };
      return settled(await apps().catalog.updateSnapshot(appId, writtenPackage(files), options));
    },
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

/** The agent or app that wrote the files can mend them only if it hears where the fault lies. */
function writtenPackage(files: Parameters<typeof sourcePackage>[0]): PackageSnapshot {
  try {
    return sourcePackage(files);
  } catch (error) {
    if (!(error instanceof EntryError) || !error.detail) throw error;
    throw new EntryError(error.code, `${error.userMessage} ${error.detail}`);
  }
}

/** What the assistant loads, the user has had it write. */
function loadingApp(loader: string): string | undefined {
  return loader === CHAT_APP_ID ? undefined : loader;
}

function refuse(): never {
  throw new EntryError('unavailable');
}

/** Ends every app view and source preview once the document that showed them is gone. */
export function closeSourceViewsWithDocument(
  contents: Page,
  apps: Late<{ views: Pick<AppViews, 'documentClosed'> }>,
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
