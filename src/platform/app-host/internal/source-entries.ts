/*
 * Connects the app.source contracts to the reviews, most entries being a thin call to the method
 * that does the work. A review starts from a folder, which is read into a snapshot first; the
 * later steps name the review by its token and do not read the folder again here. All entries
 * share one owner and one admission check, set by the factory.
 */
import { appSourceContracts } from '../../../shared/platform-contracts/apps.ts';
import { type Entry, entryFactory, requireUserInterface } from '../../registry/index.ts';
import type { PackageSnapshot } from './package-snapshot.ts';
import type { AppSourceReviews } from './source-reviews.ts';

/** The app whose source a folder of the virtual disk holds. */
export interface SourceRead {
  snapshot: PackageSnapshot;
  path: string;
  /** Of the folder: it changes with every change below it. */
  revision: string;
}

const entry = entryFactory(appSourceContracts, { owner: 'app-host', admit: requireUserInterface });

/** Through these the user reviews the source of an app before he installs it. */
export function sourceEntries(
  reviews: AppSourceReviews,
  readSource: (path: string, revision?: string) => SourceRead,
): Entry[] {
  return [
    entry('app.source.review', {
      run({ path, expectedRevision }) {
        // The caller's expected revision goes to the reader. The review is given the path and
        // revision that the read returned, not those of the request.
        const source = readSource(path, expectedRevision);
        return reviews.review(source.snapshot, source.path, source.revision, 'user');
      },
    }),
    entry('app.source.watch', {
      // Emits a function, so the list is taken when that is called.
      open: (_args, _caller, emit) => ({
        initial: reviews.list(),
        close: reviews.onChange(() => emit(() => reviews.list())),
      }),
    }),
    entry('app.source.read', { read: ({ token }) => reviews.read(token) }),
    entry('app.source.open', { run: ({ token, view }) => reviews.open(token, view) }),
    entry('app.source.layout', {
      run({ token, viewId, bounds, visible }) {
        reviews.layout(token, viewId, bounds, visible);
        return {};
      },
    }),
    entry('app.source.stop', {
      // Answers after stopping has finished, and a failure there reaches the caller.
      async run({ token }) {
        await reviews.stop(token);
        return {};
      },
    }),
    entry('app.source.discard', {
      async run({ token }) {
        await reviews.discard(token);
        return {};
      },
    }),
    entry('app.source.install', { run: ({ token }) => reviews.install(token) }),
  ];
}
