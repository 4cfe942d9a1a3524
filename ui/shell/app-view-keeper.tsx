/*
 * Decides between the routed screen and the views of apps. Views that were opened stay mounted
 * side by side, with the one that matches the path active and the others hidden, so going back to
 * one finds its state.
 */
import { type ReactNode, useState } from 'react';
import { Link, useMatch } from 'react-router';
import { useStore } from 'zustand';
import { AppViewHost } from './app-view-host.tsx';
import { AppsStore } from './apps-store.ts';
import { appViewKey, type KeptAppView, keepAppViews, readyAppView } from './kept-app-views.ts';

/** Shows the routed screen or the view of an app, and keeps every view that was opened as the user left it. */
export function AppViewKeeper({ children }: { children: ReactNode }) {
  // "/apps/notes/main" gives both names; "/apps/notes" doesn't match and shows the routed screen.
  const { appId, view } = useMatch('/apps/:appId/:view')?.params ?? {};
  const apps = useStore(AppsStore, (it) => it.apps);
  const shown = appId && view ? readyAppView(apps, appId, view) : null;

  const [before, setKept] = useState<KeptAppView[]>([]);
  const kept = keepAppViews(before, apps, shown);
  // Setting state while rendering makes React render again at once. This ends because
  // `keepAppViews` gives back the same array when nothing has changed.
  if (kept !== before) setKept(kept);

  return (
    <>
      {!appId && children}
      {appId && !shown && (
        <div className="empty">
          <h1>App unavailable.</h1>
          <Link className="button-link" to={`/apps/${appId}`}>
            Open app details
          </Link>
        </div>
      )}
      {kept.map((it) => (
        <AppViewHost
          key={appViewKey(it)}
          appId={it.appId}
          view={it.view}
          active={it.appId === appId && it.view === view}
        />
      ))}
    </>
  );
}
