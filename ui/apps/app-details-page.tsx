/*
 * Shows the details of the app named in the route. The app is looked up in the shared store, so
 * its changes arrive there, while schedules and scripts come through hooks of their own.
 * `InstalledApp` gathers the problems of these sources above the content and switches between an
 * overview and the functions. Removal is asked about here, though its state lives in the actions
 * created one level up.
 */
import { AppWindow, ChevronLeft } from 'lucide-react';
import { useRef, useState } from 'react';
import { Link, useParams } from 'react-router';
import { useStore } from 'zustand';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { ACCESS_ROUTES } from '../access/access-routes.ts';
import { FunctionsLayout } from '../functions/functions-layout.tsx';
import { buttonClass, Failure, Loading, SegmentedControl } from '../kit/index.ts';
import { useScheduleActions } from '../schedules/use-schedule-actions.ts';
import { AppsStore } from '../shell/apps-store.ts';
import '../styles/management.css';
import './app-details.css';
import { AppInitial, AppStateBadge } from './app-marks.tsx';
import { AppOverview } from './app-overview.tsx';
import { APP_SOURCE_LABELS, shortRevision } from './app-texts.ts';
import { RemovalQuestion } from './manage-app.tsx';
import { useScriptTargets } from './script-targets.ts';
import { type AppActions, useAppActions } from './use-app-actions.ts';
import { scheduleCalls, useAppSchedules } from './use-app-schedules.ts';

export function AppDetailsPage() {
  const { appId = '' } = useParams();
  // The key mounts a fresh component for another app, so that the chosen section and the state of
  // the actions do not carry over from the one before.
  return <AppDetails key={appId} appId={appId} />;
}

function AppDetails({ appId }: { appId: string }) {
  const { apps, hasLoaded, error } = useStore(AppsStore);
  const actions = useAppActions(appId);
  const app = apps.find(({ id }) => id === appId);
  // "App not found" waits for the list and for any action under way: an app being removed may
  // leave the list before its action has ended. An error shows here just while no list has loaded;
  // after that the app stays on screen.
  return (
    <div>
      {app && <InstalledApp app={app} actions={actions} />}
      {!app && hasLoaded && !actions.isBusy && <p className="empty">App not found.</p>}
      {!hasLoaded && !error && <Loading>Loading app…</Loading>}
      {!hasLoaded && error && <Failure>{error}</Failure>}
    </div>
  );
}

type Section = 'overview' | 'functions';

function InstalledApp({ app, actions }: { app: AppSummary; actions: AppActions }) {
  const [section, setSection] = useState<Section>('overview');
  const functions = useScriptCount(app.id);
  const { value, hasEnded } = useAppSchedules(app.id);
  // Stays undefined until the schedules have come, which the overview tells apart from an empty
  // list. Removed schedules still arrive and are dropped here.
  const schedules = value?.filter(({ removedAt }) => removedAt === null);
  const scheduleActions = useScheduleActions(scheduleCalls, undefined, () => 'The schedule could not change.');
  const listProblem = hasEnded ? 'Schedules could not load.' : null;
  // The messages serve as React keys below, so equal ones must be merged: if two sources report
  // the same text, it shows once.
  const problems = new Set([actions.error, scheduleActions.error, listProblem, app.error].filter((it) => it !== null));
  const sections = useRef<HTMLDivElement>(null);
  const showFunctions = () => {
    setSection('functions');
    // The control is already on the page when this runs, because the overview offers the way to
    // the functions just when there is at least one, the same condition that renders the control.
    sections.current!.querySelector<HTMLElement>('[value="functions"]')!.focus(); // the row that led there is gone
  };
  // The count of functions is checked again beside the section: if it falls to 0 while the
  // functions are open, the control disappears and the overview returns, rather than leaving the
  // user without a way back.
  return (
    <>
      <Link className={buttonClass('ghost', 'sm', 'all-apps')} to="/apps">
        <ChevronLeft />
        All apps
      </Link>
      <AppHead app={app} />
      {[...problems].map((problem) => (
        <Failure key={problem} className="failure-above">
          {problem}
        </Failure>
      ))}
      {functions > 0 && (
        <SegmentedControl<Section>
          ref={sections}
          name="app-section"
          aria-label="App details section"
          className="section-choice"
          value={section}
          options={[
            { value: 'overview', label: 'Overview' },
            { value: 'functions', label: `Functions ${functions}` },
          ]}
          onChange={setSection}
        />
      )}
      {section === 'functions' && functions > 0 ? (
        <FunctionsLayout appId={app.id} only />
      ) : (
        <AppOverview
          app={app}
          functions={functions}
          schedules={schedules}
          scheduleActions={scheduleActions}
          actions={actions}
          onFunctions={showFunctions}
        />
      )}
      {actions.isAskingToRemove && app.desiredState !== 'removed' && (
        <RemovalQuestion name={app.name} actions={actions} />
      )}
    </>
  );
}

function AppHead({ app: { id, name, state, source, revision, views } }: { app: AppSummary }) {
  const [firstView] = views;
  return (
    <header className="card app-head">
      <AppInitial name={name} size="large" />
      <div className="row-text">
        <div className="app-title">
          <h1 className="ellipsis" title={name}>
            {name}
          </h1>
          <AppStateBadge state={state} />
        </div>
        <p className="small muted">
          {APP_SOURCE_LABELS[source]} · Version <span className="mono">{shortRevision(revision)}</span>
        </p>
      </div>
      <Link className={buttonClass('secondary', 'sm')} to={ACCESS_ROUTES.app(id)}>
        Access settings
      </Link>
      {firstView && (
        <Link className={buttonClass('primary', 'sm')} to={`/apps/${id}/${firstView.name}`}>
          <AppWindow />
          Open app
        </Link>
      )}
    </header>
  );
}

/** 0 until it is known. */
function useScriptCount(appId: string): number {
  const { targets } = useScriptTargets();
  // An app that is missing from the targets also counts as 0, so the section switch stays hidden
  // for it.
  return targets?.find(({ id }) => id === appId)?.scripts.length ?? 0;
}
