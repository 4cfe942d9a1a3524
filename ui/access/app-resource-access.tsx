/*
 * Shows one app and one resource side by side, with a level for the whole pair and one for each
 * action. Both ids come from the route and are looked up in the access state, which the page
 * itself never changes. A new level goes through `setLevel`, and the controls show it once a new
 * access state is passed in. The page can be reached from the app or from the resource, and that
 * decides where the way back leads.
 */
import { ArrowRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { Navigate, useParams } from 'react-router';
import type { AccessState } from '../../src/shared/access-state.ts';
import { AppIcon, ConnectorIcon } from './access-icons.tsx';
import { ACCESS_ROUTES } from './access-routes.ts';
import { AccessBackLink, AccessErrorLine, AccessList, AccessRow } from './access-rows.tsx';
import { appRow, connectionDisplayName, connectionLine, connectionTitle, findResource } from './connections.ts';
import { LevelControl } from './level-control.tsx';
import { commonLevels, customSummary, levelHint, rowActions } from './levels.ts';
import { useSetLevel } from './use-set-level.ts';

/** What one app can do with one resource, action by action. `from` is where the user came from. */
export function AppResourceAccess({ access, from }: { access: AccessState; from: 'app' | 'resource' }) {
  const { appId = '', connectionId = '' } = useParams();
  const { setLevel, error } = useSetLevel();
  // Built from the ids of the route and not from what was found, because the redirect below needs
  // it even when the app or the resource does not exist.
  const backPath = from === 'app' ? ACCESS_ROUTES.app(appId) : ACCESS_ROUTES.connection(connectionId);
  const app = access.apps.find(({ id }) => id === appId);
  const resource = findResource(access, connectionId);
  const row = app && appRow(app, connectionId);
  // Leaves the page when the app, the resource or the row between them is missing, for example
  // after a disconnect. An app's own data has no levels to choose here, so an owner row leads back
  // too. With `replace` the address does not stay in the history, where going back would only
  // redirect again.
  if (!app || !resource || !row || row.owner) return <Navigate to={backPath} replace />;

  const { connector } = resource;
  // Each action from here is looked up in `row.actions` without a check for a miss, so
  // `rowActions` must return only actions that the row holds.
  const actions = rowActions(connector, row);
  const displayName = connectionDisplayName(resource);
  // The first control sends no action id and so sets the level for the whole pair; the ones in the
  // list name their action. With mixed levels the first row shows `custom` and counts them: ask,
  // allow, allow reads "Custom · 2 allow · 1 ask". It offers what `commonLevels` makes of all
  // actions, while each action offers its own levels.
  return (
    <>
      <AccessBackLink path={backPath} label={from === 'app' ? app.name : displayName} />
      {/* biome-ignore lint/a11y/useSemanticElements: nothing is filled in here */}
      <div className="pair" role="group" aria-label={`${app.name} using ${displayName}`}>
        <PairEnd icon={<AppIcon appId={appId} />} kind="App" name={app.name} line={app.description} />
        <ArrowRight />
        <PairEnd
          icon={<ConnectorIcon connector={connector} />}
          kind="Resource"
          name={connectionTitle(resource)}
          line={connectionLine(access, resource)}
        />
      </div>
      <p className="pair-line">
        What <b>{app.name}</b> can do with <b>{displayName}</b>.
      </p>
      <AccessErrorLine text={error} />
      <ul className="list">
        <AccessRow
          title="All capabilities"
          line={row.level === 'custom' ? `Custom · ${customSummary(row)}` : 'Same level for every capability'}
        >
          <LevelControl
            label="All capabilities"
            levels={commonLevels(actions)}
            value={row.level}
            onChange={(level) => setLevel({ appId, connectionId, level })}
          />
        </AccessRow>
      </ul>
      <AccessList label="Capabilities" headingLevel={2}>
        {actions.map((action) => (
          <AccessRow key={action.id} title={action.label} line={levelHint(action)}>
            <LevelControl
              label={action.label}
              levels={action.levels}
              value={row.actions.find(({ actionId }) => actionId === action.id)!.level}
              onChange={(level) => setLevel({ appId, connectionId, actionId: action.id, level })}
            />
          </AccessRow>
        ))}
      </AccessList>
      <p className="footnote">Ask shows a card in the chat before the action runs. The app cannot skip or answer it.</p>
    </>
  );
}

/**
 * One side of the pair. The name may be cut off with an ellipsis, so the full one is also set as
 * the title.
 */
function PairEnd({ icon, kind, name, line }: { icon: ReactNode; kind: string; name: string; line: string }) {
  return (
    <div className="card pair-end">
      {icon}
      <div className="row-text">
        <span className="eyebrow">{kind}</span>
        <b className="ellipsis" title={name}>
          {name}
        </b>
        <p className="small muted">{line}</p>
      </div>
    </div>
  );
}
