/*
 * Lays out the overview of an app in two columns: its pages and schedules, then what it may use,
 * what it contains and how to manage it. App, schedules and actions come from the parent, whereas
 * `Belongings` watches the access state itself. Facts that depend on a running app are shown as
 * unknown while it is not ready, rather than as 0.
 */
import { AppWindow, ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Link } from 'react-router';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import type { ScheduleView } from '../../src/shared/sdk/contracts/schedules.ts';
import { ACCESS_ROUTES } from '../access/access-routes.ts';
import { appUses } from '../access/connections.ts';
import { setKeyOfConnection } from '../access/resource-groups.ts';
import { useAccessState } from '../access/use-access-state.ts';
import { counted } from '../chat/counted.ts';
import { Badge, Failure } from '../kit/index.ts';
import type { useScheduleActions } from '../schedules/use-schedule-actions.ts';
import { AppSchedules } from './app-schedules.tsx';
import { humanizeViewName } from './app-texts.ts';
import { ManageApp } from './manage-app.tsx';
import { Panel } from './panel.tsx';
import type { AppActions } from './use-app-actions.ts';

/** What an app consists of, what it does by itself, and what it may use. */
export function AppOverview({
  app,
  functions,
  schedules,
  scheduleActions: { runNow, toggle },
  actions,
  onFunctions,
}: {
  app: AppSummary;
  functions: number;
  /** None before they have come. */
  schedules: ScheduleView[] | undefined;
  scheduleActions: Pick<ReturnType<typeof useScheduleActions>, 'runNow' | 'toggle'>;
  actions: AppActions;
  onFunctions(): void;
}) {
  // Pages appear for a ready app alone, while schedules are listed in any state. Schedules that
  // have not come yet count as 0 in the facts but stay undefined for the list, which then does not
  // claim that there are none.
  return (
    <div className="app-columns">
      <div>
        {app.state === 'ready' && <Pages app={app} />}
        <AppSchedules schedules={schedules} onRunNow={runNow} onToggle={toggle} />
      </div>
      <div>
        <Belongings app={app} functions={functions} schedules={schedules?.length ?? 0} onFunctions={onFunctions} />
        <ManageApp app={app} actions={actions} />
      </div>
    </div>
  );
}

function Pages({ app: { id, views } }: { app: AppSummary }) {
  const title = (
    <>
      Pages <span className="muted">· {counted(views.length, 'page')}</span>
    </>
  );
  // The badge goes to position 0, since the first view is also the one that the "Open app" link in
  // the page head leads to.
  return (
    <Panel title={title}>
      {views.length === 0 && <p className="muted">This app has no pages.</p>}
      <div className="view-links">
        {views.map(({ name }, position) => (
          <Link key={name} className="view-link" to={`/apps/${id}/${name}`}>
            <AppWindow />
            <span className="row-text">
              <b className="ellipsis">{humanizeViewName(name)}</b>
              <small className="ellipsis">{name}</small>
            </span>
            {position === 0 && <Badge tone="accent">Start page</Badge>}
            <ChevronRight className="row-more" />
          </Link>
        ))}
      </div>
    </Panel>
  );
}

function Belongings({
  app,
  functions,
  schedules,
  onFunctions,
}: {
  app: AppSummary;
  functions: number;
  schedules: number;
  onFunctions(): void;
}) {
  const { state: access, hasEnded, watchAgain } = useAccessState();
  // Before the access state has come, or where it yields nothing for this app, both lists are
  // empty, so that the rest can render without further checks.
  const { uses, tables } = (access && appUses(access, app.id)) ?? { uses: [], tables: [] };
  const [firstTable] = tables;
  const isKnown = app.state === 'ready'; // an app that is off still has what it keeps
  // The row has one link for all tables, so the set of the first table decides where it leads.
  // Without a table or a set it stays null, and the row shows plain text.
  const tableSet = access && firstTable ? setKeyOfConnection(access, firstTable) : null;
  // An empty list of uses is put into words once the access state is there; before that nothing is
  // claimed. The failure needs both an ended watch and no state: if the watch ends after a state
  // has come, the last one stays visible.
  return (
    <>
      <Panel title="What it can use" link={{ label: 'Change', path: ACCESS_ROUTES.app(app.id) }}>
        <p className="chips">
          {uses.map((title) => (
            <Badge key={title} title={title}>
              {title}
            </Badge>
          ))}
        </p>
        {access && uses.length === 0 && (
          <p className="muted">{isKnown ? 'Nothing outside the app.' : 'Shown while the app is on.'}</p>
        )}
        {!access && hasEnded && <Failure onRetry={watchAgain}>Access could not be read.</Failure>}
      </Panel>
      <Panel title="Inside this app">
        <ul className="fact-rows">
          <AppDetailRow
            label="Functions"
            value={isKnown ? functions : '—'}
            onClick={functions > 0 ? onFunctions : undefined}
          />
          <AppDetailRow label="Schedules" value={schedules} to="/apps/schedules/main" />
          <AppDetailRow
            label="App data"
            value={isKnown ? counted(tables.length, 'table') : '—'}
            to={tableSet === null ? undefined : ACCESS_ROUTES.set(tableSet)}
          />
        </ul>
      </Panel>
    </>
  );
}

/** Leads on where there is something to see. */
function AppDetailRow({
  label,
  value,
  to,
  onClick,
}: {
  label: string;
  value: ReactNode;
  to?: string | undefined;
  onClick?: (() => void) | undefined;
}) {
  // A row with a path becomes a link, one with a handler a button, and one with neither plain text
  // without the arrow. The two are not exclusive here, so a caller must pass at most one of them
  // or the label appears twice. "Functions" passes a handler only above 0.
  return (
    <li className="fact-row">
      {to && <Link to={to}>{label}</Link>}
      {onClick && (
        <button type="button" onClick={onClick}>
          {label}
        </button>
      )}
      {!to && !onClick && <span>{label}</span>}
      <span className="muted">{value}</span>
      {(to || onClick) && <ChevronRight className="row-more" />}
    </li>
  );
}
