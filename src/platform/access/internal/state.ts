import type { AccessRow, AccessState, ConnectorView } from '../../../shared/access-state.ts';
import type { Connection } from '../../db/index.ts';
import type { AccessRegistry } from './access-registry.ts';
import { isAppScope } from './app-scope.ts';
import type { Connections } from './connections.ts';
import { canSetDefault, commonLevel, levelsOf, levelsOn, manifestDefault } from './levels.ts';
import { type AccessApp, type AccessConnection, type ConnectorManifest, USER } from './model.ts';
import { readLevels, readPolicyVersion } from './store.ts';

/** Many apps have thousands of levels, so what is stored is read once for all of them. */
export function accessState(db: Connection, registry: AccessRegistry, connections: Connections): AccessState {
  const stored = readLevels(db);
  const shown = connections.list();
  const byConnector = Map.groupBy(shown, (it) => it.connectorId);
  const reachable = reachableFrom(shown, (id) => connections.isOwned(id));
  return {
    policyVersion: readPolicyVersion(db),
    connectors: registry
      .connectors()
      .map((connector) => connectorView(connector, byConnector.get(connector.id) ?? [], connections)),
    apps: registry.apps().map((app) => {
      const rows = Map.groupBy(reachable(app), (it) => it.connectorId);
      return {
        id: app.id,
        name: app.name,
        description: app.description,
        connectors: app.connectors.map((connectorId) => ({
          connectorId,
          rows: (rows.get(connectorId) ?? []).flatMap((connection) => row(app, connection) ?? []),
        })),
      };
    }),
  };

  function row(app: AccessApp, connection: AccessConnection): AccessRow | undefined {
    const { id, connectorId, owner } = connection;
    const actions = levelsOn(app, registry.connector(connectorId)!, connection, connections.isOwned(id), stored);
    if (actions.length === 0) return;
    if (!registry.available(app.id)) for (const action of actions) action.level = 'off';
    const isOwner = owner === app.id;
    return {
      connectionId: id,
      owner: isOwner,
      level: isOwner ? 'owner' : commonLevel(actions.map((it) => it.level)),
      actions,
    };
  }
}

/**
 * Of the data of other apps an app reaches only what it names, which with many apps is little of very much. The rest
 * is not even looked at.
 */
function reachableFrom(shown: AccessConnection[], isOwned: (id: string) => boolean) {
  const places = new Map(shown.map((it, place) => [it.id, place]));
  const ofApps = Map.groupBy(places.values(), (place) => {
    const { id, owner } = shown[place]!;
    return isOwned(id) ? owner : USER;
  });
  return (app: AccessApp): AccessConnection[] => {
    if (!app.uses || app.crossAppConnectors) return shown;
    const named = app.uses.flatMap((it) => places.get(it.connection) ?? []);
    const reached = new Set([...(ofApps.get(USER) ?? []), ...(ofApps.get(app.id) ?? []), ...named]);
    return [...reached].sort((a, b) => a - b).map((place) => shown[place]!);
  };
}

function connectorView(
  connector: ConnectorManifest,
  shown: AccessConnection[],
  connections: Pick<Connections, 'isManaged'>,
): ConnectorView {
  const { id, name, description, icon, group, add } = connector;
  return {
    id,
    name,
    description,
    icon,
    group,
    ...(add && { add }),
    canSetDefault: canSetDefault(connector, shown.filter((it) => !isAppScope(it)).length),
    actions: connector.actions.map((action) => ({
      id: action.id,
      label: action.label,
      kind: action.kind,
      levels: [...levelsOf(action)],
      defaultLevel: manifestDefault(action),
    })),
    connections: shown.map((it) => ({
      id: it.id,
      name: it.name,
      owner: it.owner,
      isDefault: it.isDefault,
      builtIn: connections.isManaged(it.id),
      account: it.account ?? null,
      plan: it.plan ?? null,
      authKind: it.authKind ?? null,
    })),
  };
}
