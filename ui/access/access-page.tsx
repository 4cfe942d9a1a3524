/*
 * Frames the access pages: it follows the access state, chooses a heading and shows the page that
 * fits the address. The snapshot from `useAccessState` is handed down to each of them, so they are
 * shown only once there is one. Accounts and native sources are watched here for as long as the
 * frame is mounted, whichever page is open, and the providers are loaded again with each new
 * snapshot.
 */
import { useEffect } from 'react';
import { Link, Navigate, Route, Routes, useLocation } from 'react-router';
import { Failure, Loading } from '../kit/index.ts';
import '../styles/management.css';
import './access.css';
import './accounts.css';
import { AccessAppDetail } from './access-app-detail.tsx';
import { AccessAppsList } from './access-apps-list.tsx';
import { ACCESS_ROUTES } from './access-routes.ts';
import { AccountNotices } from './account-notices.tsx';
import { AccountSignInDialog } from './account-sign-in-dialog.tsx';
import { watchAccounts } from './accounts-store.ts';
import { AppResourceAccess } from './app-resource-access.tsx';
import { watchNativeSources } from './native-sources-store.ts';
import { loadProvidersQuietly } from './provider-store.ts';
import { ResourceDetail } from './resource-detail.tsx';
import { ResourceSetPage } from './resource-set-page.tsx';
import { ResourcesList } from './resources-list.tsx';
import { useAccessState } from './use-access-state.ts';

/** The frame of all pages that say what apps may use. */
export function AccessPage() {
  // A snapshot can outlive its stream, so `hasEnded` alone is no reason to show a failure: as long
  // as there is a state, the pages stay. `watchAgain` is offered only when there is none.
  const { state: access, hasEnded, watchAgain } = useAccessState();
  const { pathname } = useLocation();
  // The function itself is the effect, so a clean-up that it returns is run by React when the
  // frame goes. The empty list keeps it from starting again with each render.
  useEffect(watchAccounts, []);
  useEffect(watchNativeSources, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: an account may have come, gone or changed with the new state
  useEffect(loadProvidersQuietly, [access]);

  // Only the exact address counts. "/access/resources/x" is a detail page and gets the narrow
  // layout with the common heading.
  const isOverview = pathname === ACCESS_ROUTES.resources;
  // Below the notices comes one of three things: the pages, the loading line while the first
  // snapshot is awaited, or the failure if the stream ended before one came. An unknown address
  // goes to the resources and is replaced in the history, so Back does not run into it again.
  return (
    <div className={isOverview ? 'resources' : 'narrow access'}>
      {isOverview ? <ResourcesHead /> : <AccessHead isInApps={pathname.startsWith(ACCESS_ROUTES.apps)} />}
      <AccountNotices />
      {access && (
        <Routes>
          <Route path="resources" element={<ResourcesList access={access} />} />
          <Route path="resources/:connectionId" element={<ResourceDetail access={access} />} />
          <Route
            path="resources/:connectionId/:appId"
            element={<AppResourceAccess access={access} from="resource" />}
          />
          <Route path="sets/:setKey" element={<ResourceSetPage access={access} />} />
          <Route path="apps" element={<AccessAppsList access={access} />} />
          <Route path="apps/:appId" element={<AccessAppDetail access={access} />} />
          <Route path="apps/:appId/:connectionId" element={<AppResourceAccess access={access} from="app" />} />
          <Route path="*" element={<Navigate to={ACCESS_ROUTES.resources} replace />} />
        </Routes>
      )}
      {!access && !hasEnded && <Loading className="access-state">Loading access…</Loading>}
      {!access && hasEnded && (
        <Failure className="access-state" onRetry={watchAgain}>
          Access could not be read.
        </Failure>
      )}
      <AccountSignInDialog />
    </div>
  );
}

/**
 * The link reads just "Access", so its label tells a screen reader where it leads and still begins
 * with the visible word.
 */
function ResourcesHead() {
  return (
    <header className="view-head">
      <Link className="resources-apps" to={ACCESS_ROUTES.apps} aria-label="Access: App permissions">
        Access
      </Link>
      <h1>Resources</h1>
      <p>Everything your apps can use, and how many apps use each one.</p>
    </header>
  );
}

/**
 * There are only two entries, so whatever is not below the apps address counts as Resources, the
 * pages of sets included. `undefined` leaves `aria-current` out altogether.
 */
function AccessHead({ isInApps }: { isInApps: boolean }) {
  return (
    <>
      <header className="view-head">
        <h1>Access</h1>
        <p>What each app can use, and whether it asks you first.</p>
      </header>
      <nav className="sub-nav" aria-label="Access screen">
        <Link to={ACCESS_ROUTES.resources} aria-current={isInApps ? undefined : 'page'}>
          Resources
        </Link>
        <Link to={ACCESS_ROUTES.apps} aria-current={isInApps ? 'page' : undefined}>
          Apps
        </Link>
      </nav>
    </>
  );
}
