import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { errorMessage } from '../../../shared/error-message.ts';
import { guarded } from '../../../shared/guarded.ts';
import { Listeners } from '../../../shared/listeners.ts';
import type { AppSummary, appSourceContracts, ViewDescriptor } from '../../../shared/platform-contracts/apps.ts';
import type { AppSourceReview, EntryTypes } from '../../../shared/sdk/index.ts';
import type { Rectangle } from '../../../shell/types.ts';
import { createLogger } from '../../logging/index.ts';
import { EntryError } from '../../registry/index.ts';
import type { AppCatalog } from './app-catalog.ts';
import type { ViewSandboxes } from './contract.ts';
import type { PackageSnapshot } from './package-snapshot.ts';
import { openSourcePreview, type PreviewDeps, type SourcePreview } from './source-preview.ts';

const REVIEW_MS = 300_000;
const MAX_REVIEWS = 8;
const MAX_PREVIEWS = 8;
/** Where the user reviews apps himself. Every other place is the workspace of a chat. */
const APPS_SCREEN = 'apps';

const log = createLogger('app-host');

type ReviewedCatalog = Pick<AppCatalog, 'checkImport' | 'installedRevision' | 'installSnapshot'>;
type ReviewFiles = EntryTypes<typeof appSourceContracts>['app.source.read']['result'];

interface Review {
  summary: AppSourceReview;
  snapshot: PackageSnapshot;
  /** The app that asked for it, or `user`. */
  creator: string;
  expiry: NodeJS.Timeout;
  isBusy: boolean;
  /** By the place where each shows. */
  previews: Map<string, SourcePreview>;
}

/**
 * Apps that are written on the virtual disk, as they were when somebody asked to see them. For five minutes each can be
 * read, tried and installed exactly as it was.
 */
export class AppSourceReviews {
  readonly #catalog: ReviewedCatalog;
  readonly #deps: PreviewDeps;
  readonly #changes = new Listeners();
  /** A new map for each document of the user interface, since reviews end with the one that shows them. */
  #reviews = new Map<string, Review>();

  constructor(catalog: ReviewedCatalog, sandboxes: ViewSandboxes, access: PreviewDeps['access']) {
    this.#catalog = catalog;
    this.#deps = { sandboxes, access };
  }

  onChange(listener: () => void): () => void {
    return this.#changes.listen(guarded(listener));
  }

  list(): { reviews: AppSourceReview[] } {
    const live = [...this.#reviews.values()].filter(isLive);
    return { reviews: live.map(({ summary }) => structuredClone(summary)) };
  }

  /** The same source gives the same review again, which lives no longer for it. */
  review(snapshot: PackageSnapshot, path: string, sourceRevision: string, creator: string): AppSourceReview {
    this.#catalog.checkImport(snapshot);
    const { id, name, actions, views, schedules = [] } = snapshot.definition;
    const source = { path, sourceRevision, installedRevision: this.#catalog.installedRevision(id) };
    const reviews = [...this.#reviews.values()];
    const known = reviews.find(
      (it) => isLive(it) && it.creator === creator && isDeepStrictEqual({ ...it.summary, ...source }, it.summary),
    );
    if (known) return structuredClone(known.summary);
    if (reviews.length >= MAX_REVIEWS) {
      throw new EntryError('rate_limited', 'Discard an app review before creating another.');
    }

    const token = randomUUID();
    const summary: AppSourceReview = {
      token,
      ...source,
      expiresAt: Date.now() + REVIEW_MS,
      id,
      name,
      revision: snapshot.revision,
      byteLength: snapshot.byteLength,
      actions,
      views: views.map((view) => view.name),
      schedules: schedules.map(({ input: _, ...schedule }) => schedule),
    };
    const expire = () => {
      this.discard(token).catch((error) => log.warn(`an expired app preview did not end: ${errorMessage(error)}`));
    };
    const expiry = setTimeout(expire, REVIEW_MS).unref();
    this.#reviews.set(token, { summary, snapshot, creator, expiry, isBusy: false, previews: new Map() });
    this.#changes.emit();
    return structuredClone(summary);
  }

  read(token: string): ReviewFiles {
    const { summary, snapshot } = this.#live(token);
    const manifest = JSON.stringify(snapshot.definition, null, 2);
    const files: ReviewFiles['files'] = [
      { key: 'manifest.json', mime: 'application/json', encoding: 'utf8', content: manifest },
    ];
    for (const key of snapshot.keys()) {
      const { mime, body } = snapshot.asset(key)!;
      const encoding = mime.startsWith('text/') ? 'utf8' : 'base64';
      files.push({ key, mime, encoding, content: Buffer.from(body).toString(encoding) });
    }
    return { review: structuredClone(summary), files };
  }

  /** Each place shows one view of the review. A chat that asks again for the view it shows gets that one. */
  open(token: string, view: string, place: string = APPS_SCREEN): Promise<ViewDescriptor> {
    return this.#change(token, async ({ previews, snapshot, summary }, requireLive) => {
      const shown = this.view(token, place);
      if (place !== APPS_SCREEN && shown?.view === view) return shown;
      if (!previews.has(place) && previews.size >= MAX_PREVIEWS) throw new EntryError('rate_limited');
      if (!summary.views.includes(view)) throw new EntryError('not_found');
      await closePreview(previews, place);
      requireLive();
      const preview = await openSourcePreview(snapshot, view, this.#deps, requireLive);
      previews.set(place, preview);
      this.#changes.emit();
      return { ...preview.view };
    });
  }

  /** The view that shows there now. */
  view(token: string, place: string): ViewDescriptor | undefined {
    const review = this.#reviews.get(token);
    const view = review && isLive(review) ? review.previews.get(place)?.view : undefined;
    return view && this.#deps.sandboxes.contents(view.viewId) ? { ...view } : undefined; // it may have ended by itself
  }

  layout(token: string, viewId: string, bounds: Rectangle, visible: boolean): void {
    const previews = [...this.#live(token).previews.values()];
    if (!previews.some(({ view }) => view.viewId === viewId)) throw new EntryError('not_found');
    this.#deps.sandboxes.layout(viewId, bounds, visible);
  }

  stop(token: string, place: string = APPS_SCREEN): Promise<void> {
    return this.#change(token, async ({ previews }) => {
      await closePreview(previews, place);
      this.#changes.emit();
    });
  }

  /** After a failure the review still holds. */
  install(token: string): Promise<AppSummary> {
    return this.#change(token, async ({ previews, snapshot, summary }, requireLive) => {
      await Promise.all([...previews.keys()].map((place) => closePreview(previews, place)));
      requireLive();
      const installed = await this.#catalog.installSnapshot(snapshot, { expectedRevision: summary.installedRevision });
      await this.discard(token);
      return installed;
    });
  }

  /** This package is installed, by the agent: nobody has to decide on it any more. */
  async settle(revision: string): Promise<void> {
    const settled = [...this.#reviews.values()].filter(({ summary }) => summary.revision === revision);
    await Promise.all(settled.map(({ summary }) => this.discard(summary.token)));
  }

  async discard(token: string): Promise<void> {
    const review = this.#reviews.get(token);
    this.#reviews.delete(token);
    if (review) await this.#end([review]);
  }

  /** Ends every review, and what is under way in one. */
  async documentClosed(): Promise<void> {
    const reviews = [...this.#reviews.values()];
    this.#reviews = new Map();
    await this.#end(reviews);
  }

  async #end(reviews: Review[]): Promise<void> {
    for (const { expiry } of reviews) clearTimeout(expiry);
    this.#changes.emit();
    const previews = reviews.flatMap((review) => [...review.previews.values()]);
    await Promise.all(previews.map((preview) => preview.close()));
  }

  #live(token: string): Review {
    const review = this.#reviews.get(token);
    if (!review || !isLive(review)) throw new EntryError('invalid_args', 'Review the app source again.');
    return review;
  }

  /** One change of a review at a time. `requireLive` throws once the review or its document has ended. */
  async #change<Result>(
    token: string,
    run: (review: Review, requireLive: () => void) => Promise<Result>,
  ): Promise<Result> {
    const reviews = this.#reviews;
    const review = this.#live(token);
    if (review.isBusy) throw new EntryError('unavailable');
    review.isBusy = true;
    try {
      return await run(review, () => {
        if (this.#reviews !== reviews) throw new EntryError('unavailable');
        this.#live(token);
      });
    } finally {
      review.isBusy = false;
    }
  }
}

function isLive({ summary }: Review): boolean {
  return summary.expiresAt > Date.now();
}

async function closePreview(previews: Review['previews'], place: string): Promise<void> {
  const preview = previews.get(place);
  previews.delete(place);
  await preview?.close();
}
