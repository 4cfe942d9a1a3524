import { useCallback, useRef } from 'react';
import { callPlatform } from '../bridge/calls.ts';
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
  const layOut = useCallback<LayOut>(
    (bounds, visible) => callPlatform('app.source.layout', { token, viewId, bounds, visible }),
    [token, viewId],
  );
  useNativePlace(place, layOut, true);
  return (
    <section className="source-preview" aria-label="App view preview" data-testid={testId}>
      <p className="muted">Preview · {view}</p>
      <div ref={place} className="source-preview-place" />
    </section>
  );
}
