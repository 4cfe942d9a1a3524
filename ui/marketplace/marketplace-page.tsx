/*
 * Lists the apps that can be fetched from the marketplace and lets the user narrow them down, load
 * more and install one. The category goes to the useMarketplace hook, which supplies the
 * submissions, while the search text filters here what has already been loaded. Getting an app
 * goes through the hook as well; once it returns an offer, the install dialog opens on top of the
 * list.
 */
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { onOneLine } from '../../src/shared/plain-characters.ts';
import { AppInstallDialog } from '../apps/app-install-dialog.tsx';
import { AppsHeader } from '../apps/apps-header.tsx';
import { Button, catchLostFocus, Failure, Loading } from '../kit/index.ts';
import { AppsStore } from '../shell/apps-store.ts';
import './marketplace.css';
import { SubmissionCard } from './submission-card.tsx';
import { type CategoryChoice, categoryFilters, marketplaceSubmissionKey, matchesQuery } from './submissions.ts';
import { useMarketplace } from './use-marketplace.ts';

/** The catalog of apps that others have published. */
export function MarketplacePage() {
  // Does not reach the hook, so a search covers only the submissions loaded so far; loading more
  // can bring further matches.
  const [query, setQuery] = useState('');
  const [category, setCategory] = useState<CategoryChoice>('all');
  const { submissions, error, isBusy, downloading, offer, get, loadMore, tryAgain, closeOffer } =
    useMarketplace(category);
  // The element is rendered whatever the state, even without a button in it, so the ref is set by
  // the time the effect runs. Its tabIndex of -1 lets a script focus it while the Tab key passes
  // it by.
  const end = useRef<HTMLDivElement>(null);
  useEffect(() => catchLostFocus(end.current!), []); // the button for more goes with the last page
  // Undefined as long as there are no submissions, which is not the same as an empty list: the
  // first shows the loading text unless there is an error, the second one of the two messages for
  // no apps.
  const shown = submissions?.filter((it) => matchesQuery(it, query));
  // Judged before the search is applied. With 5 submissions and a query that fits none, this is
  // false and the message speaks of the filters; an empty category other than 'all' gets that
  // message too.
  const isEmptyCatalog = submissions?.length === 0 && category === 'all';
  return (
    <div>
      <AppsHeader section="marketplace" query={query} onQuery={setQuery} />
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is for fields */}
      <div className="filters" role="group" aria-label="App category">
        {categoryFilters.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === category}
            disabled={isBusy}
            onClick={() => setCategory(id)}
          >
            {label}
          </button>
        ))}
      </div>
      {error && (
        <Failure className="failure-above">
          {error}
          <Button size="sm" disabled={isBusy} onClick={tryAgain}>
            Try again
          </Button>
        </Failure>
      )}
      {!submissions && !error && <Loading role="status">Loading Marketplace…</Loading>}
      {isEmptyCatalog && <p className="empty">Apps appear here after admin approval.</p>}
      {shown?.length === 0 && !isEmptyCatalog && <p className="empty">No apps match these filters.</p>}
      {shown && shown.length > 0 && (
        <ul className="app-grid">
          {shown.map((it) => {
            // Compared with the hook's `downloading`, so one card can show the download while
            // `isBusy` applies to all of them.
            const key = marketplaceSubmissionKey(it);
            return (
              <SubmissionCard
                key={key}
                submission={it}
                isBusy={isBusy}
                isDownloading={key === downloading}
                onGet={() => get(it)}
              />
            );
          })}
        </ul>
      )}
      <div ref={end} tabIndex={-1} className="more">
        {loadMore && (
          <Button size="sm" aria-disabled={isBusy} onClick={loadMore}>
            Load more
          </Button>
        )}
      </div>
      {offer && (
        <InstallOffer
          key={offer.preview.token}
          {...offer}
          onClose={closeOffer}
          onReviewAgain={() => {
            // Takes the present offer away before asking for the same submission again. `offer`
            // still holds the value of this render, so it can be read after closing.
            closeOffer();
            get(offer.submission);
          }}
        />
      )}
    </div>
  );
}

/**
 * Joins the offer with the installed apps to fill the install dialog.
 */
function InstallOffer({
  preview,
  submission: { publisherName, description },
  ...actions
}: NonNullable<ReturnType<typeof useMarketplace>['offer']> & { onClose(): void; onReviewAgain(): void }) {
  // Needed to tell an update from a first install: it is an update if an app with the same id is
  // there in another revision. The same revision, or no such app, gives false.
  const apps = useStore(AppsStore, (it) => it.apps);
  return (
    <AppInstallDialog
      {...actions}
      preview={preview}
      updating={apps.some(({ id, revision }) => id === preview.id && revision !== preview.revision)}
      sourceLabel={
        publisherName
          ? `By ${onOneLine(publisherName)} · Zivra Marketplace`
          : 'Zivra Marketplace · Publisher not listed'
      }
      description={description}
    />
  );
}
