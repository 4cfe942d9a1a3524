/*
 * Lists the apps that can use one connection and lets the user change the level of each.
 * ResourceApps pairs the matching apps with their rows and hands each pair to UsingApp, which
 * draws either a fixed owner row or a row with a level control. The controls share one setLevel,
 * so a failed change shows in the one error line of the list.
 */
import type { AccessState, AppView, AccessRow as Use } from '../../src/shared/access-state.ts';
import { Badge } from '../kit/index.ts';
import { AppIcon } from './access-icons.tsx';
import { ACCESS_ROUTES } from './access-routes.ts';
import { AccessList, AccessRow } from './access-rows.tsx';
import type { AccessEdit } from './access-state-store.ts';
import { appRow, connectionDisplayName, type Resource } from './connections.ts';
import { LevelControl } from './level-control.tsx';
import { commonLevels, customSummary, rowActions } from './levels.ts';
import { useSetLevel } from './use-set-level.ts';

/** The apps that can use a connection, each with its level. */
export function ResourceApps({ access, resource }: { access: AccessState; resource: Resource }) {
  const { setLevel, error } = useSetLevel();
  // Filters and pairs in one pass: an app without a row for this connection yields an empty array
  // and drops out, so UsingApp can count on having a row.
  const users = access.apps.flatMap((app) => {
    const row = appRow(app, resource.connection.id);
    return row ? [{ app, row }] : [];
  });
  if (users.length === 0) return null;
  return (
    <>
      <AccessList label="Apps that can use it" error={error}>
        {users.map(({ app, row }) => (
          <UsingApp key={app.id} app={app} row={row} resource={resource} setLevel={setLevel} />
        ))}
      </AccessList>
      <p className="footnote">Set each app with Off / Ask / Allow, or click an app to set each action.</p>
    </>
  );
}

function UsingApp({
  app,
  row,
  resource,
  setLevel,
}: {
  app: AppView;
  row: Use;
  resource: Resource;
  setLevel(edit: AccessEdit): void;
}) {
  const icon = <AppIcon appId={app.id} />;
  // Returns before the level code, so an owner gets neither a control nor a path to a page of its
  // actions.
  if (row.owner) {
    return (
      <AccessRow icon={icon} title={app.name} line="Owns this table. Always full access.">
        <Badge tone="accent">Owner</Badge>
      </AccessRow>
    );
  }
  const { connectionId } = row;
  // With two or more actions the row opens a page to set them one by one. With a single action the
  // path is null, as the control here already covers it.
  const actions = rowActions(resource.connector, row);
  return (
    <AccessRow
      icon={icon}
      title={app.name}
      line={row.level === 'custom' ? `Custom · ${customSummary(row)}` : app.description}
      path={actions.length > 1 ? ACCESS_ROUTES.connectionApp(connectionId, app.id) : null}
    >
      <LevelControl
        label={`${app.name} access to ${connectionDisplayName(resource)}`}
        levels={commonLevels(actions)}
        value={row.level}
        onChange={(level) => setLevel({ appId: app.id, connectionId, level })}
      />
    </AccessRow>
  );
}
