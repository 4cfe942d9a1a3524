/*
 * Shows a form that asks the platform to review the source in a directory, with a card below for
 * each review in a watched list. A request yields only success or failure here: the result of the
 * call is dropped, and a new review appears when the watched value brings it. The form thus tracks
 * no more than whether a request is running and why the last one failed.
 */
import { FolderCode } from 'lucide-react';
import { useEffect, useId, useRef, useState } from 'react';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';
import { useWatchedEntry } from '../bridge/use-watched.ts';
import {
  Button,
  catchLostFocus,
  classNames,
  Failure,
  inputClass,
  labelClass,
  SectionCard,
  Spinner,
} from '../kit/index.ts';
import { SourceReviewCard } from './source-review-card.tsx';
import './source-reviews.css';

/** Reviews apps whose source lies on the virtual disk, and installs them. */
export function VirtualFileAppsCard() {
  const { value, hasEnded } = useWatchedEntry('app.source.watch');
  const { isBusy, failure, review } = useNewReview();
  const [path, setPath] = useState('/apps/hello-app');
  // One line serves both errors, and a failed request hides the notice that the watch has ended.
  // With an empty failure and a running watch this is false, and nothing is drawn.
  const error = failure || (hasEnded && 'App source reviews could not load.');
  const field = useId();
  const card = useRef<HTMLElement>(null);
  useEffect(() => catchLostFocus(card.current!), []); // a review goes with the button that ended it
  return (
    <SectionCard
      ref={card}
      tabIndex={-1}
      className="source-reviews"
      aria-label="Apps from virtual files"
      icon={<FolderCode />}
      title="Apps from virtual files"
    >
      <form
        className="source-form"
        onSubmit={(event) => {
          event.preventDefault();
          // The button is only marked with aria-disabled, which does not stop a submit by itself,
          // so this check keeps a second request from starting.
          if (!isBusy) review(path);
        }}
      >
        <div>
          <label className={labelClass} htmlFor={field}>
            Source directory
          </label>
          <input
            id={field}
            className={classNames(inputClass, 'mono')}
            placeholder="/apps/hello-app"
            required
            value={path}
            onChange={({ target }) => setPath(target.value)}
          />
        </div>
        <Button type="submit" icon={isBusy && <Spinner />} aria-disabled={isBusy}>
          Review source
        </Button>
      </form>
      {error && <Failure>{error}</Failure>}
      {value?.reviews.map((it) => (
        <SourceReviewCard key={it.token} review={it} />
      ))}
    </SectionCard>
  );
}

/** The review itself comes with the list. */
function useNewReview() {
  const [isBusy, setIsBusy] = useState(false);
  const [failure, setFailure] = useState('');
  async function review(path: string) {
    setIsBusy(true);
    setFailure('');
    try {
      await callPlatform('app.source.review', { path });
    } catch (error) {
      setFailure(failureText(error, 'App source could not load.'));
    }
    // The catch has ended the error by now, so this runs after a failure too and the form can be
    // sent again.
    setIsBusy(false);
  }
  return { isBusy, failure, review };
}
