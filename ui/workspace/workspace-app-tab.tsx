import { useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { AppViewHost } from '../shell/app-view-host.tsx';
import { AppsStore } from '../shell/apps-store.ts';
import { readyAppView } from '../shell/kept-app-views.ts';
import { closeWorkspaceSheet } from '../shell/layout-store.ts';
import { type WorkspaceAppChoice, WorkspaceAppSelection } from './pane-stores.ts';

/** What the picked app is drawn in. It moves into the pane that shows the app, and out of it when that goes. */
const appElement = document.createElement('div');
appElement.style.display = 'contents';
const AppTabStore = createStore(() => ({ isActive: false }));

/** Keeps the picked app open until its tab is closed, as the user left it, also while no pane is there. */
export function WorkspaceAppKeeper() {
  const { key, app } = useStore(WorkspaceAppSelection);
  const { isActive } = useStore(AppTabStore);
  if (!app) return null;
  const tab = <WorkspaceAppTab key={JSON.stringify([key, app])} app={app} active={isActive} />;
  return createPortal(tab, appElement);
}

/** Where a pane shows the picked app. */
export function WorkspaceAppPlace({ active }: { active: boolean }) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    place.current!.append(appElement);
    return () => appElement.remove();
  }, []);
  useLayoutEffect(() => {
    AppTabStore.setState({ isActive: active });
    return () => AppTabStore.setState({ isActive: false });
  }, [active]);
  return <div ref={place} style={{ display: 'contents' }} />;
}

/** A view of a mini app. While another tab is shown it stays as it is, only hidden. */
function WorkspaceAppTab({ app, active }: { app: WorkspaceAppChoice; active: boolean }) {
  const isOffered = useStore(
    AppsStore,
    ({ apps }) => readyAppView(apps, app.appId, app.view)?.revision === app.revision,
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape closes the sheet, which does not hear what a portal holds
    <div className="pane-kept" hidden={!active} onKeyDown={({ key }) => key === 'Escape' && closeWorkspaceSheet()}>
      {isOffered ? (
        <AppViewHost appId={app.appId} view={app.view} active={active} />
      ) : (
        <p className="empty" role="status">
          This app view is unavailable. Close this tab and open an available app.
        </p>
      )}
    </div>
  );
}
