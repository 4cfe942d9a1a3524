/*
 * Draws one app of the list as a card with its source, contents, problem and links. The app comes
 * as a summary, while the numbers of functions and schedules are counted by the caller. The badge
 * is left out for a ready app, and the error line appears whenever there is an error, whatever the
 * state.
 */
import { Link } from 'react-router';
import type { AppSummary } from '../../src/shared/platform-contracts/apps.ts';
import { counted } from '../chat/counted.ts';
import { buttonClass } from '../kit/index.ts';
import { AppInitial, AppStateBadge } from './app-marks.tsx';
import { APP_SOURCE_LABELS, appContentsLine, humanizeViewName, shortRevision } from './app-texts.ts';

/** The whole card leads to the app's details; its chips and buttons stay their own. */
export function AppCard({ app, functions, schedules }: { app: AppSummary; functions: number; schedules: number }) {
  const { id, name, source, state, error, revision, views } = app;
  // Undefined for an app without views, which then gets no Open button. With one view that button
  // is the way in; from two on, each view also gets a link of its own, the first one included.
  const [firstView] = views;
  return (
    <li className="card app">
      <header>
        <AppInitial name={name} />
        <div>
          <h2>
            <Link className="ellipsis" title={name} to={`/apps/${id}`}>
              {name}
            </Link>
          </h2>
          <p>{APP_SOURCE_LABELS[source]}</p>
        </div>
        {state !== 'ready' && <AppStateBadge state={state} />}
      </header>
      <p className="small">{appContentsLine(views.length, functions, schedules)}</p>
      {error !== null && <p className="small row-problem">{error}</p>}
      {views.length > 1 && (
        <p className="views">
          {views.map((view) => (
            <Link key={view.name} to={`/apps/${id}/${view.name}`}>
              {humanizeViewName(view.name)}
            </Link>
          ))}
        </p>
      )}
      <footer>
        <span className="version mono">Version {shortRevision(revision)}</span>
        <span className="buttons">
          {functions > 0 && (
            <Link className={buttonClass('secondary', 'sm')} to={`/apps/scripts?app=${encodeURIComponent(id)}`}>
              {counted(functions, 'function')}
            </Link>
          )}
          {firstView && (
            <Link className={buttonClass('primary', 'sm')} to={`/apps/${id}/${firstView.name}`}>
              Open
            </Link>
          )}
        </span>
      </footer>
    </li>
  );
}
