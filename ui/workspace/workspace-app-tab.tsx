import { useStore } from 'zustand';
import { AppViewHost } from '../shell/app-view-host.tsx';
import { AppsStore } from '../shell/apps-store.ts';
import { readyAppView } from '../shell/kept-app-views.ts';
import type { WorkspaceAppChoice } from './pane-stores.ts';

/** A view of a mini app. While another tab is shown it stays as it is, only hidden. */
export function WorkspaceAppTab({ app, active }: { app: WorkspaceAppChoice; active: boolean }) {
  const isOffered = useStore(
    AppsStore,
    ({ apps }) => readyAppView(apps, app.appId, app.view)?.revision === app.revision,
  );
  return (
    <div className="pane-kept" hidden={!active}>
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
