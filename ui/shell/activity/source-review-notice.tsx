/*
 * Links to the apps page with the number of reviews, and draws nothing while there are none or no
 * value.
 */
import { Link } from 'react-router';
import { useWatchedEntry } from '../../bridge/use-watched.ts';
import { buttonClass } from '../../kit/index.ts';

export function SourceReviewNotice() {
  const { value } = useWatchedEntry('app.source.watch');
  if (!value?.reviews.length) return null;
  return (
    <Link to="/apps" className={buttonClass('ghost', 'sm')}>
      App review ready ({value.reviews.length})
    </Link>
  );
}
