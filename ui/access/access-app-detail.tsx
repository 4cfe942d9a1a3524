/*
 * Shows what one app may use: its own settings first, then its connections in labelled groups,
 * each with a control for its level. The app is found by the id in the address, and the levels are
 * read from the access snapshot handed in. A choice goes back through the `setLevel` that all rows
 * share, so an error from any of them appears once, above the groups.
 */
import { Navigate, useParams } from 'react-router';
import { useStore } from 'zustand';
import type { AccessState, AppView } from '../../src/shared/access-state.ts';
import { Badge } from '../kit/index.ts';
import { AppIcon, ConnectorIcon } from './access-icons.tsx';
import { ACCESS_ROUTES } from './access-routes.ts';
import { AccessBackLink, AccessErrorLine, AccessList, AccessRow, AccessStaticRow } from './access-rows.tsx';
import type { AccessEdit } from './access-state-store.ts';
import { AppAgentsSettings } from './app-agents-settings.tsx';
import { aiConnectionProblem } from './connection-problem.ts';
import {
  type AppRowGroup,
  appRowsByGroup,
  connectionDisplayName,
  connectionLine,
  connectionTitle,
} from './connections.ts';
import { LevelControl } from './level-control.tsx';
import { commonLevels, customSummary, rowActions } from './levels.ts';
import { ProviderStore } from './provider-store.ts';
import { useSetLevel } from './use-set-level.ts';

/** What one app can use. */
export function AccessAppDetail({ access }: { access: AccessState }) {
  const { appId } = useParams();
  const { setLevel, error } = useSetLevel();
  const app = access.apps.find(({ id }) => id === appId);
  // Also reached when a newer snapshot no longer has the app while its page is open. `replace`
  // keeps the dead address out of the history, so Back does not lead to it again.
  if (!app) return <Navigate to={ACCESS_ROUTES.apps} replace />;
  return (
    <>
      <AccessBackLink path={ACCESS_ROUTES.apps} label="Apps" />
      <AccessStaticRow icon={<AppIcon appId={app.id} isLarge />} title={app.name} line={app.description} />
      <AccessErrorLine text={error} />
      <AppAgentsSettings appId={app.id} appName={app.name} />
      {appRowsByGroup(access, app).map(({ label, rows }) => (
        <AccessList key={label} label={label}>
          {rows.map((used) => (
            <UsedResource key={used.connection.id} access={access} app={app} used={used} setLevel={setLevel} />
          ))}
        </AccessList>
      ))}
    </>
  );
}

function UsedResource({
  access,
  app,
  used,
  setLevel,
}: {
  access: AccessState;
  app: AppView;
  used: AppRowGroup['rows'][number];
  setLevel(edit: AccessEdit): void;
}) {
  const { connector, connection, row } = used;
  // This hook has to stay above the early return for owners, since React needs the same hooks in
  // every render.
  const problem = useStore(ProviderStore, ({ providers }) => aiConnectionProblem(providers, connection.id));
  const icon = <ConnectorIcon connector={connector} />;
  const title = connectionTitle(used);
  // An owner's access is fixed, so this row gets neither a level control nor a page of its own.
  if (row.owner) {
    return (
      <AccessRow icon={icon} title={title} line={`Owned by ${app.name}. Always full access.`}>
        <Badge tone="accent">Owner</Badge>
      </AccessRow>
    );
  }
  const actions = rowActions(connector, row);
  // A custom row sums up its differing levels, and that goes before a connection problem: the
  // problem is then neither written nor marked. Without either, the usual line is shown.
  const isCustom = row.level === 'custom';
  // The row leads to a further page only from two actions on; with one, the control here already
  // covers it. The edit names no action, so it is for the connection as a whole.
  return (
    <AccessRow
      icon={icon}
      title={title}
      line={isCustom ? customSummary(row) : (problem ?? connectionLine(access, used))}
      isProblem={!isCustom && problem !== null}
      path={actions.length > 1 ? ACCESS_ROUTES.appConnection(app.id, connection.id) : null}
    >
      {isCustom && <Badge>Custom</Badge>}
      <LevelControl
        label={`${connectionDisplayName(used)} for ${app.name}`}
        levels={commonLevels(actions)}
        value={row.level}
        onChange={(level) => setLevel({ appId: app.id, connectionId: connection.id, level })}
      />
    </AccessRow>
  );
}
