/*
 * Loads the catalog page by page and downloads the package of a chosen submission, which then
 * waits as an offer. All of it lives in one state object. A press first goes through begin, which
 * refuses while another action is busy, and then through run, which awaits the call and merges its
 * result or an error text. A new category or attempt starts again from LOADING, and the generation
 * counter drops answers that come too late.
 */
import { useEffect, useRef, useState } from 'react';
import type { InstallPreview } from '../../src/shared/platform-contracts/apps.ts';
import type { MarketplacePage } from '../../src/shared/sdk/index.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { type CategoryChoice, marketplaceSubmissionKey, type Submission } from './submissions.ts';

interface Offer {
  preview: InstallPreview;
  submission: Submission;
}

interface CatalogState {
  page: MarketplacePage | null;
  error: string;
  isBusy: boolean;
  /** The key of the submission whose package comes. */
  downloading: string | null;
  /** A package that waits for the user's consent to install it. */
  offer: Offer | null;
}

/**
 * A null page with an empty error means that the first page is still on its way; isBusy stands
 * only for later actions.
 */
const LOADING: CatalogState = { page: null, error: '', isBusy: false, downloading: null, offer: null };

/** The catalog as far as it has been loaded, of one category or of all. */
export function useMarketplace(category: CategoryChoice) {
  const [state, setState] = useState(LOADING);
  const [attempt, setAttempt] = useState(0);
  const generation = useRef(0); // what was asked for an earlier one is dropped
  const query = category === 'all' ? {} : { category };

  /** Takes over what the action gives, or says why it failed. */
  async function run(action: () => Promise<(last: CatalogState) => Partial<CatalogState>>): Promise<void> {
    // Taken before the wait, to be compared with the counter after it.
    const started = generation.current;
    let change: (last: CatalogState) => Partial<CatalogState>;
    try {
      change = await action();
    } catch (failure) {
      change = () => ({ error: marketplaceErrorText(failure) });
    }
    if (started !== generation.current) return;
    // The change is worked out from the newest state, not from the one at the time of the press.
    // It is spread last, while a failed action leaves the page and its cursor as they were, so the
    // same step can be repeated.
    setState((last) => ({ ...last, isBusy: false, downloading: null, ...change(last) }));
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt loads anew
  useEffect(() => {
    setState(LOADING);
    run(async () => {
      const page = await callPlatform('marketplace.list', query);
      return () => ({ page });
    });
    // React runs this before the next effect, so the new load starts with the raised number and an
    // answer for the previous category no longer counts.
    return () => {
      generation.current++;
    };
  }, [category, attempt]);

  function begin(downloading: string | null = null): boolean {
    if (state.isBusy) return false;
    setState((last) => ({ ...last, error: '', isBusy: true, downloading }));
    return true;
  }

  function get(submission: Submission) {
    if (!begin(marketplaceSubmissionKey(submission))) return;
    const { appId, revision, zipSha256 } = submission;
    run(async () => {
      const preview = await callPlatform('marketplace.download', { appId, revision, zipSha256 });
      return () => ({ offer: { preview, submission } });
    });
  }

  function loadMore(after: string) {
    if (!begin()) return;
    run(async () => {
      const { submissions, nextCursor } = await callPlatform('marketplace.list', { after, ...query });
      // Appends to the pages already there and takes the new cursor: 20 submissions and 20 more
      // give 40. Without a further cursor, loadMore becomes null.
      return ({ page }) => ({ page: { submissions: [...(page?.submissions ?? []), ...submissions], nextCursor } });
    });
  }

  const { page, ...rest } = state;
  const cursor = page?.nextCursor;
  return {
    ...rest,
    submissions: page?.submissions,
    get,
    loadMore: cursor ? () => loadMore(cursor) : null,
    tryAgain: () => setAttempt(attempt + 1),
    closeOffer: () => setState((last) => ({ ...last, offer: null })),
  };
}

function marketplaceErrorText(failure: unknown): string {
  return failureText(failure, 'The Marketplace is not available. Try again.');
}
