import { Link } from 'react-router';
import type { AppSourceReview } from '../../../src/shared/sdk/index.ts';
import { watchPlatform } from '../../bridge/calls.ts';
import { useWatched } from '../../bridge/use-watched.ts';
import { buttonClass } from '../../kit/index.ts';

export function SourceReviewNotice() {
  const { value } = useWatched<{ reviews: AppSourceReview[] }>('app.source.watch', (onValue, onEnd) =>
    watchPlatform('app.source.watch', {}, onValue, onEnd),
  );
  if (!value?.reviews.length) return null;
  return (
    <Link to="/apps" className={buttonClass('ghost', 'sm')}>
      App review ready ({value.reviews.length})
    </Link>
  );
}
