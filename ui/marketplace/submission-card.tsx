/*
 * Draws one catalog entry as a list item, with its name, category, description, publisher, the
 * actions it asks for and a short revision, and a button to get it. The card keeps no state of its
 * own. The caller tells it through isBusy and isDownloading what is under way, and a press goes
 * back through onGet.
 */
import { onOneLine } from '../../src/shared/plain-characters.ts';
import { AppInitial } from '../apps/app-marks.tsx';
import { shortRevision } from '../apps/app-texts.ts';
import { Button, Spinner } from '../kit/index.ts';
import { categoryLabel, type Submission } from './submissions.ts';

export function SubmissionCard({
  submission,
  isBusy,
  isDownloading,
  onGet,
}: {
  submission: Submission;
  /** With this one or another. */
  isBusy: boolean;
  /**
   * Set for the one card whose package comes. It outweighs isBusy for the disabled attribute,
   * because a disabled button cannot hold the focus; the button then has only aria-disabled.
   */
  isDownloading: boolean;
  onGet(): void;
}) {
  const { description, publisherName, actions, revision } = submission;
  // The initial, the heading and its tooltip share this one-line form, so they agree.
  const name = onOneLine(submission.name);
  return (
    <li className="card app offer">
      <header>
        <AppInitial name={name} />
        <div>
          <h2 className="ellipsis" title={name}>
            {name}
          </h2>
          <p>{categoryLabel(submission)}</p>
        </div>
      </header>
      <p className="small offer-text" title={description}>
        {description}
      </p>
      <dl className="facts">
        <dt>Publisher:</dt>
        <dd>{publisherName ? onOneLine(publisherName) : 'Not listed'}</dd>
        <dt>Asks for:</dt>
        <dd>{actions.length > 0 ? actions.join(', ') : 'No shared resources'}</dd>
      </dl>
      <footer>
        <span className="version mono">Version {shortRevision(revision)}</span>
        <span className="buttons">
          {/* The pressed one keeps the focus, which comes back to it from the dialog. */}
          <Button
            size="sm"
            variant="primary"
            icon={isDownloading && <Spinner />}
            disabled={isBusy && !isDownloading}
            aria-disabled={isDownloading}
            onClick={onGet}
          >
            {isDownloading ? 'Downloading…' : 'Get'}
          </Button>
        </span>
      </footer>
    </li>
  );
}
