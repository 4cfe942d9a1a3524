import { useEffect } from 'react';
import { useRouteError } from 'react-router';
import { Button } from '../kit/index.ts';

/** Stands in the place of a screen that threw while it was drawn. */
export function FailedPage() {
  const error = useRouteError();
  useEffect(() => reportError(error), [error]); // the router has caught it, and the main process logs only what is not caught
  return (
    <div className="empty" role="alert">
      <p>This page could not be shown.</p>
      <Button size="sm" onClick={() => location.reload()}>
        Try again
      </Button>
    </div>
  );
}
