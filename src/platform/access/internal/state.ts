import type { AccessRow, AccessState, ConnectorView } from '../../../shared/access-state.ts';
import type { AccessService } from './access-service.ts';
import { isAppScope, visibleTo } from './app-scope.ts';
import { canSetDefault, commonLevel, declared, levelsOf, manifestDefault } from './levels.ts';
import type { AccessApp, AccessConnection, ConnectorManifest } from './model.ts';

export function accessState(access: AccessService): AccessState {
  const visible = access.connections();
  const byConnector = Map.groupBy(visible, (it) => it.connectorId);
  const connectionsOf = (connectorId: string) => byConnector.get(connectorId) ?? [];
  return {
    policyVersion: access.policyVersion(),
    connectors: access.registry
      .connectors()
      .map((connector) => connectorView(access, connector, connectionsOf(connector.id))),
    apps: access.registry.apps().map((app) => {
      const check = access.checkerFor(app.id, visible);
      return {
        id: app.id,
        name: app.name,
        description: app.description,
        connectors: app.connectors.map((connectorId) => ({
          connectorId,
          rows: rows(access, app, connectorId, connectionsOf(connectorId), check),
        })),
      };
    }),
  };
}

function connectorView(
  access: AccessService,
  connector: ConnectorManifest,
  connections: AccessConnection[],
): ConnectorView {
  const { id, name, description, icon, group, add } = connector;
  return {
    id,
    name,
    description,
    icon,
    group,
    ...(add && { add }),
    canSetDefault: canSetDefault(connector, connections.filter((it) => !isAppScope(it)).length),
    actions: connector.actions.map((action) => ({
      id: action.id,
      label: action.label,
      kind: action.kind,
      levels: [...levelsOf(action)],
      defaultLevel: manifestDefault(action),
    })),
    connections: connections.map((it) => ({
      id: it.id,
      name: it.name,
      owner: it.owner,
      isDefault: it.isDefault,
      builtIn: access.isManaged(it.id),
      account: it.account ?? null,
      plan: it.plan ?? null,
      authKind: it.authKind ?? null,
    })),
  };
}

/** Each level comes from the check of calls, so a row shows exactly what a call would meet. */
function rows(
  access: AccessService,
  app: AccessApp,
  connectorId: string,
  connections: AccessConnection[],
  check: ReturnType<AccessService['checkerFor']>,
): AccessRow[] {
  const connector = access.registry.connector(connectorId);
  if (!connector?.actions.some((action) => declared(app, action.id))) return [];
  return connections
    .filter((connection) => visibleTo(app, connection))
    .map((connection) => {
      const actions = access
        .usableActions(app, connector, connection)
        .map((actionId) => ({ actionId, level: check(connection.id, actionId) }));
      const owner = connection.owner === app.id;
      return {
        connectionId: connection.id,
        owner,
        level: owner ? 'owner' : commonLevel(actions.map((it) => it.level)),
        actions,
      } as const;
    })
    .filter((row) => row.actions.length > 0);
}
