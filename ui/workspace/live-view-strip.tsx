/*
 * Follows the live state of one owner and renders a strip for the latest value, or nothing while
 * that is 'none'. The button only sends a request: the strip changes when the subscription reports
 * a new state.
 */
import { useEffect, useState } from 'react';
import { callPlatform, watchPlatform } from '../bridge/calls.ts';
import { Button } from '../kit/index.ts';

/** Says that the paired phone watches or controls a page of the workspace. */
export function LiveViewStrip({ owner }: { owner: string }) {
  const [state, setState] = useState<'none' | 'live' | 'controlled'>('none');
  useEffect(() => {
    // The cleanup calls this too, so the state of a former owner does not stay on screen after the
    // owner changes.
    const reset = () => setState('none');
    const stop = watchPlatform('browser.liveState', { owner }, (live) => setState(live.state), reset);
    return () => {
      stop();
      reset();
    };
  }, [owner]);

  if (state === 'none') return null;
  return (
    <div className="live-view">
      <span role="status">{state === 'live' ? 'Live on iPhone' : 'Your iPhone controls this page'}</span>
      {state === 'controlled' && (
        <Button size="sm" onClick={() => void callPlatform('browser.liveTakeBack', { owner }).catch(() => {})}>
          Take back
        </Button>
      )}
    </div>
  );
}
