import type { Entry } from '../../registry/index.ts';
import { ownerEntry, ownerWatch } from './owner-entries.ts';
import type { PackageSnapshot } from './package-snapshot.ts';
import type { AppSourceReviews } from './source-reviews.ts';

/** The app whose source a folder of the virtual disk holds. */
export interface SourceRead {
  snapshot: PackageSnapshot;
  path: string;
  /** Of the folder: it changes with every change below it. */
  revision: string;
}

/** Through these the user reviews the source of an app before he installs it. */
export function sourceEntries(
  reviews: AppSourceReviews,
  readSource: (path: string, revision?: string) => SourceRead,
): Entry[] {
  return [
    ownerEntry('app.source.review', ({ path, expectedRevision }) => {
      const source = readSource(path, expectedRevision);
      return reviews.review(source.snapshot, source.path, source.revision, 'user');
    }),
    ownerWatch('app.source.watch', reviews),
    ownerEntry('app.source.read', ({ token }) => reviews.read(token)),
    ownerEntry('app.source.open', ({ token, view }) => reviews.open(token, view)),
    ownerEntry('app.source.layout', ({ token, viewId, bounds, visible }) => {
      reviews.layout(token, viewId, bounds, visible);
      return {};
    }),
    ownerEntry('app.source.stop', async ({ token }) => {
      await reviews.stop(token);
      return {};
    }),
    ownerEntry('app.source.discard', async ({ token }) => {
      await reviews.discard(token);
      return {};
    }),
    ownerEntry('app.source.install', ({ token }) => reviews.install(token)),
  ];
}
