import { useCallback, useEffect, useRef, useState } from 'react';
import { callPlatform } from '../bridge/calls.ts';
import { isCutOff } from '../shell/follow-box.ts';
import { type LayOut, useNativePlace } from '../shell/use-native-place.ts';

export interface SourcePreviewHostProps {
  /** Of the review that the preview belongs to. */
  token: string;
  viewId: string;
  view: string;
  testId?: string;
}

/** A view of an app that is not installed, as its source makes it. */
export function SourcePreviewHost({ token, viewId, view, testId }: SourcePreviewHostProps) {
  const place = useRef<HTMLDivElement>(null);
  const [isHidden, setIsHidden] = useState(false);
  const layOut = useCallback<LayOut>(
    (bounds, visible) => {
      // Scrolled half out, it would lie over the rest of the window: nothing can cut it.
      const isOut = place.current !== null && isCutOff(place.current);
      setIsHidden(isOut);
      return callPlatform('app.source.layout', { token, viewId, bounds, visible: visible && !isOut });
    },
    [token, viewId],
  );
  useNativePlace(place, layOut, true);
  useEffect(() => {
    place.current!.scrollIntoView({ block: 'nearest' });
  }, []);
  return (
    <section className="source-preview" aria-label="App view preview" data-testid={testId}>
      <p className="muted">Preview · {view}</p>
      <div ref={place} className="source-preview-place">
        {isHidden && <p className="source-preview-hint">The preview shows when all of it is in view.</p>}
      </div>
    </section>
  );
}
