/*
 * Holds the state of one source review and makes its platform calls, all by the review's token.
 * The files are read when the card mounts. Opening a view, stopping, discarding and installing all
 * go through act, which lets one run at a time and collects its failure. Unmounting stops the
 * preview.
 */
import { useEffect, useRef, useState } from 'react';
import type { PlatformEntries } from '../../src/shared/bridge/platform-entries.ts';
import type { ViewDescriptor } from '../../src/shared/platform-contracts/apps.ts';
import { callPlatform } from '../bridge/calls.ts';
import { failureText } from '../bridge/failure-text.ts';

export type SourceFile = PlatformEntries['app.source.read']['result']['files'][number];
type LastAction = 'app.source.install' | 'app.source.discard' | 'app.source.stop';

/** One review: its files, and the view of it that runs. That ends with the card. */
export function useSourceReview(token: string) {
  const [files, setFiles] = useState<SourceFile[]>([]);
  const [preview, setPreview] = useState<ViewDescriptor | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  // A ref, because answers arriving after the card has gone must see the present value, not that
  // of their render.
  const isShown = useRef(false);

  useEffect(() => {
    isShown.current = true;
    callPlatform('app.source.read', { token }).then(
      (read) => isShown.current && setFiles(read.files),
      () => isShown.current && setError('Review expired. Read the source again.'),
    );
    return () => {
      isShown.current = false;
      // Sent even when no view was opened; stopPreview ignores the failure.
      stopPreview(token);
    };
  }, [token]);

  async function act(action: () => Promise<unknown>) {
    if (isBusy) return;
    setIsBusy(true);
    setError('');
    // The old preview goes before any action starts, so a failed one leaves none on the card.
    setPreview(null);
    try {
      await action();
    } catch (failure) {
      if (isShown.current) setError(failureText(failure, 'The app source action failed.'));
    }
    if (isShown.current) setIsBusy(false);
  }

  return {
    files,
    preview,
    isBusy,
    error,
    open: (view: string) =>
      act(async () => {
        const opened = await callPlatform('app.source.open', { token, view });
        if (isShown.current) setPreview(opened);
        else stopPreview(token);
      }),
    run: (action: LastAction) => act(() => callPlatform(action, { token })),
  };
}

function stopPreview(token: string): void {
  callPlatform('app.source.stop', { token }).catch(() => {}); // it may have ended with its review
}
