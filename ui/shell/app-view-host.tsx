/*
 * Opens a view of an app over the bridge, shows it and closes it again. A sandbox view is native:
 * the page holds an empty place for it and sends its bounds. A trusted view is a React page, drawn
 * here with a client for its view id. If opening or placing fails, the error takes the place of
 * the view and offers a new attempt. What has been opened must also be closed, so the promise of
 * the opening is kept for the cleanup.
 */
import { Component, type ReactNode, Suspense, useEffect, useMemo, useRef, useState } from 'react';
import type { ViewDescriptor } from '../../src/shared/platform-contracts/apps.ts';
import { TRUSTED_UI_PAGES } from '../app/trusted-ui-pages.ts';
import { callPlatform, viewClient } from '../bridge/calls.ts';
import { Button, Loading } from '../kit/index.ts';
import { ViewActiveContext } from '../kit/view-active.ts';
import { type LayOut, useNativePlace } from './use-native-place.ts';

type OpenedView = { descriptor: ViewDescriptor } | { error: string };

interface AppViewProps {
  appId: string;
  view: string;
  active: boolean;
}

/** One view of an app. The user can open it anew after it has failed. */
export function AppViewHost(props: AppViewProps) {
  // A new number gives the child a new key: the old one unmounts and closes its view, and the new
  // one opens another.
  const [attempt, setAttempt] = useState(0);
  return <OpenedAppView key={attempt} {...props} onRetry={() => setAttempt(attempt + 1)} />;
}

/** Opens the view, keeps it in its place and closes it when it goes. */
function OpenedAppView({ appId, view, active, onRetry }: AppViewProps & { onRetry(): void }) {
  const place = useRef<HTMLDivElement>(null);
  const [opened, setOpened] = useOpenedView(appId, view);
  const descriptor = opened && 'descriptor' in opened ? opened.descriptor : null;
  // Also null while the view is opening and after an error, so there is nothing to lay out then.
  const nativeViewId = descriptor?.runtime === 'sandbox' ? descriptor.viewId : null;
  // Stays the same function between renders until the view id changes.
  const layOut = useMemo<LayOut | null>(
    () =>
      nativeViewId === null
        ? null
        : (bounds, visible) => callPlatform('app.layout', { viewId: nativeViewId, bounds, visible }),
    [nativeViewId],
  );
  // The error replaces the descriptor in the state, but the view can still be closed, as the
  // cleanup takes it from the promise.
  useNativePlace(place, layOut, active, () => setOpened({ error: 'The app view is unavailable.' }));

  return (
    <div className="app-view" hidden={!active}>
      <div ref={place} className="app-view-place">
        <ViewActiveContext value={active}>
          {!opened && <LoadingApp />}
          {opened && 'error' in opened && (
            <div className="empty" role="alert">
              <p>{opened.error}</p>
              <Button size="sm" onClick={onRetry}>
                Try again
              </Button>
            </div>
          )}
          {descriptor?.runtime === 'trusted-ui' && <TrustedView key={descriptor.viewId} descriptor={descriptor} />}
        </ViewActiveContext>
      </div>
    </div>
  );
}

function useOpenedView(appId: string, view: string) {
  const [opened, setOpened] = useState<OpenedView | null>(null);
  useEffect(() => {
    // An answer that comes after the cleanup belongs to a view no longer wanted and must not
    // replace the state of the next one.
    let isGone = false;
    const show = (it: OpenedView) => isGone || setOpened(it);
    const opening = openView(appId, view);
    opening.then(
      (descriptor) => show({ descriptor }),
      () => show({ error: LOAD_FAILED }),
    );
    // Goes through the promise because the state may hold an error by now. A failed opening left
    // nothing to close, and the empty handler keeps its rejection from going unhandled.
    return () => {
      isGone = true;
      setOpened(null);
      opening.then(closeView, () => {}); // also when the answer is still to come
    };
  }, [appId, view]);
  return [opened, setOpened] as const;
}

async function openView(appId: string, view: string): Promise<ViewDescriptor> {
  const descriptor = await callPlatform('app.open', { appId, view });
  // Main has opened the view by then. It must be closed before the throw, since a rejected promise
  // gives the cleanup no descriptor.
  if (descriptor.runtime === 'trusted-ui' && !pageOf(descriptor)) {
    closeView(descriptor);
    throw new Error(`the interface has no page for ${descriptor.module}`);
  }
  return descriptor;
}

function closeView({ viewId }: ViewDescriptor): void {
  callPlatform('app.close', { viewId }).catch(() => {}); // then main has closed it already
}

const pageOf = ({ module }: ViewDescriptor) => TRUSTED_UI_PAGES[module ?? ''];

function TrustedView({ descriptor }: { descriptor: ViewDescriptor }) {
  const client = useMemo(() => viewClient(descriptor.viewId), [descriptor.viewId]);
  // There is a page: `openView` has turned away a trusted view without one.
  const Page = pageOf(descriptor)!;
  // After a failure the view is closed here and once more by the cleanup; `closeView` ignores the
  // error of a second call.
  return (
    <AppViewErrorBoundary onFailure={() => closeView(descriptor)}>
      <Suspense fallback={<LoadingApp />}>
        <Page client={client} />
      </Suspense>
    </AppViewErrorBoundary>
  );
}

const LoadingApp = () => (
  <div className="empty">
    <Loading role="status">Loading app…</Loading>
  </div>
);

const LOAD_FAILED = 'The app view could not load.';

/** Keeps a page that cannot be drawn from taking the whole interface with it. */
export class AppViewErrorBoundary extends Component<{ onFailure(): void; children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  /**
   * Runs after the message is in place of the page, so closing the view is kept out of rendering.
   */
  override componentDidCatch() {
    this.props.onFailure();
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <p className="empty" role="alert">
        {LOAD_FAILED}
      </p>
    );
  }
}
